import {
  Background,
  Controls,
  type Edge,
  MarkerType,
  MiniMap,
  Position,
  ReactFlow,
  useNodesState,
  useReactFlow,
  useViewportStore,
} from '@xyflow/react'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type ErDiagramEdge, ErLine } from './er-line'
import { type ErDiagramNode, ErTableCard } from './er-table-card'
import type { ErEdge, ErLayoutNode, ErTableStatus, ErViewModel } from './er-view-model'
import { useIsFar } from './use-is-far'
import '@xyflow/react/dist/style.css'
import './er-canvas.css'

const nodeTypes = { table: ErTableCard }
const edgeTypes = { routed: ErLine }
/** The buttons stand on the left; beside the last cards lines may run. */
const padding = { left: '56px', right: '40px', top: '16px', bottom: '16px' } as const
const fitting = { padding, includeHiddenNodes: true } as const
/** On the way out the cards come a few at a time. */
const slowFitting = { ...fitting, duration: 200 }

interface ErCanvasProps {
  viewModel: ErViewModel
  /** The key of a table. */
  selected?: string
  /** Absent where there is nothing to do with a table. */
  onSelect?: (table: string | undefined) => void
  onOpenEntity?: (entityId: string) => void
}

export function ErCanvas({ viewModel, selected, onSelect, onOpenEntity }: ErCanvasProps) {
  const { t } = useTranslation()
  const { fitView } = useReactFlow()
  const [nodes, setNodes, onNodesChange] = useNodesState(viewModel.nodes.map(diagramNode))
  const ids = idsOf(viewModel)
  const drawn = useGradually(Math.max(viewModel.nodes.length, viewModel.edges.length), ids)
  const near = useMemo(() => nearTables(viewModel, selected), [viewModel, selected])
  const shownNodes = useMemo(
    () =>
      nodes.map((node, index) => {
        if (index >= drawn) return { ...node, hidden: true }
        if (!near) return node
        return {
          ...node,
          selected: node.id === selected,
          className: near.has(node.id) ? 'kr-er-near' : undefined,
        }
      }),
    [nodes, drawn, near, selected],
  )
  const moved = movedCards(viewModel, nodes)
  const edges = useMemo(
    () =>
      viewModel.edges
        .slice(0, drawn)
        .map((edge) =>
          diagramEdge(edge, [edge.parent, edge.child].includes(selected ?? ''), moved.split('\n')),
        ),
    [viewModel, drawn, selected, moved],
  )
  const [shown, setShown] = useState(viewModel)
  if (shown !== viewModel) {
    setShown(viewModel)
    setNodes(viewModel.nodes.map(diagramNode))
  }

  // The same tables keep the user's view of them.
  const fittedIds = useRef(ids)
  useEffect(() => {
    if (ids === fittedIds.current) return
    fittedIds.current = ids
    const frame = requestAnimationFrame(() => void fitView(slowFitting))
    return () => cancelAnimationFrame(frame)
  }, [ids, fitView])

  const labels = useMemo(
    () => ({
      'controls.zoomIn.ariaLabel': t('qualityReview.zoomIn'),
      'controls.zoomOut.ariaLabel': t('qualityReview.zoomOut'),
      'controls.fitView.ariaLabel': t('qualityReview.fitGraph'),
    }),
    [t],
  )

  // Everything stays in view, however large the pane becomes, until the user has looked for a view of their own.
  const hasOwnView = useRef(false)
  const keepView = () => {
    hasOwnView.current = true
  }
  const size = useViewportStore(({ width, height }) => `${width} × ${height}`)
  useEffect(() => {
    if (!hasOwnView.current) void fitView(fitting)
  }, [size, fitView])

  return (
    <Frame hasChoice={near !== undefined}>
      <ReactFlow
        nodes={shownNodes}
        edges={edges}
        nodeTypes={nodeTypes}
        edgeTypes={edgeTypes}
        onNodesChange={onNodesChange}
        onNodeClick={(_, { id }) => onSelect?.(id)}
        onPaneClick={() => onSelect?.(undefined)}
        onMoveStart={(event) => event && keepView()}
        onNodeDoubleClick={(_, { data }) => data.entityId && onOpenEntity?.(data.entityId)}
        // A live database may bring hundreds of tables.
        onlyRenderVisibleElements
        minZoom={0.2}
        fitView
        fitViewOptions={fitting}
        nodesConnectable={false}
        elementsSelectable={false}
        // The steps beside the diagram lead to every table without hundreds of stops.
        nodesFocusable={false}
        edgesFocusable={false}
        deleteKeyCode={null}
        proOptions={{ hideAttribution: true }}
        ariaLabelConfig={labels}
      >
        <Background gap={20} size={1.5} />
        <Controls
          showInteractive={false}
          fitViewOptions={slowFitting}
          onZoomIn={keepView}
          onZoomOut={keepView}
        />
        <WhereAmI viewModel={viewModel} />
      </ReactFlow>
    </Frame>
  )
}

const cardsAtOnce = 40

/** How many cards and arrows to draw so far: hundreds in one go would hold up the page. */
function useGradually(total: number, ids: string): number {
  const [last, setLast] = useState({ ids, count: cardsAtOnce })
  const count = last.ids === ids ? last.count : cardsAtOnce
  useEffect(() => {
    // Those of a smaller diagram count too: the larger one may come back.
    if (count >= total && last.ids === ids) return
    const frame = requestAnimationFrame(() => setLast({ ids, count: count + cardsAtOnce }))
    return () => cancelAnimationFrame(frame)
  }, [count, total, ids, last])
  return count
}

/** A map for those who see only a part; it would lie over the tables of the whole. */
function WhereAmI({ viewModel: { nodes } }: { viewModel: ErViewModel }) {
  const right = Math.max(...nodes.map(({ position, width }) => position.x + width))
  const bottom = Math.max(...nodes.map(({ position, height }) => position.y + height))
  const seesAll = useViewportStore(
    ({ transform: [x, y, zoom], width, height }) =>
      x >= 0 && y >= 0 && x + right * zoom <= width && y + bottom * zoom <= height,
  )
  if (seesAll) return null
  return (
    <MiniMap
      width={150}
      height={100}
      pannable
      zoomable
      nodeColor={({ data }: ErDiagramNode) => statusColors[data.status]}
    />
  )
}

/** Knows how far away the user is without drawing the diagram anew. */
function Frame({ hasChoice, children }: { hasChoice: boolean; children: ReactNode }) {
  const isFar = useIsFar()
  return (
    <div className="kr-er-diagram" data-far={isFar || undefined} data-choice={hasChoice || undefined}>
      {children}
    </div>
  )
}

const statusColors: Record<ErTableStatus, string> = {
  missing: 'var(--color-info)',
  drift: 'var(--color-warning)',
  matched: 'var(--color-success)',
  extra: 'var(--color-text-tertiary)',
}

const idsOf = ({ nodes }: ErViewModel): string =>
  nodes
    .map(({ id }) => id)
    .sort()
    .join('\n')

/** Size and ends of arrows are told here, so that no card has to be drawn for them. */
const diagramNode = (node: ErLayoutNode): ErDiagramNode => ({
  ...node,
  type: 'table',
  measured: { width: node.width, height: node.height },
  handles: [
    { type: 'target', position: Position.Left, x: 0, y: node.height / 2 },
    { type: 'source', position: Position.Right, x: node.width, y: node.height / 2 },
  ],
})

/** The chosen table and those that it is joined to. */
function nearTables({ nodes, edges }: ErViewModel, selected: string | undefined): Set<string> | undefined {
  if (!nodes.some(({ id }) => id === selected)) return
  const own = edges.filter(({ parent, child }) => parent === selected || child === selected)
  return new Set([selected!, ...own.flatMap(({ parent, child }) => [parent, child])])
}

/** Those that the user has drawn elsewhere: no way around the others leads there. */
function movedCards(viewModel: ErViewModel, nodes: readonly ErDiagramNode[]): string {
  const places = new Map(viewModel.nodes.map(({ id, position }) => [id, position]))
  const isMoved = ({ id, position: { x, y } }: ErDiagramNode) => {
    const place = places.get(id)
    return place && (place.x !== x || place.y !== y)
  }
  return nodes
    .filter(isMoved)
    .map(({ id }) => id)
    .join('\n')
}

function diagramEdge(
  { id, parent, child, childColumn, enforced, points, isEndHidden }: ErEdge,
  isOwn: boolean,
  moved: readonly string[],
): ErDiagramEdge | Edge {
  const color = enforced ? 'var(--color-success)' : 'var(--color-text-tertiary)'
  const isRouted = !moved.includes(parent) && !moved.includes(child)
  return {
    id,
    source: parent,
    target: child,
    ariaLabel: `${parent} → ${child}`,
    ...(isRouted ? { type: 'routed', data: { points } } : { type: 'smoothstep' }),
    // Else the line ends at its name.
    label: isOwn && isEndHidden ? childColumn : undefined,
    className: isOwn ? 'kr-er-own' : undefined,
    zIndex: isOwn ? 1 : 0,
    style: { stroke: color, strokeDasharray: enforced ? undefined : '5 4' },
    markerEnd: { type: MarkerType.ArrowClosed, width: 16, height: 16, color },
  }
}
