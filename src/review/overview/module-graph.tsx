/*
 * Draws the modules of a project and the imports between them as a graph. `Graph` has the map of
 * modules made and placed, narrowed by `aroundModule` when one is selected, and turns it into
 * nodes and edges, which React Flow draws through `ModuleBox` and `ImportLine`. The selection
 * belongs to the parent: boxes and the empty ground report to `onSelect`, and the new `selected`
 * leads to a new layout.
 */
import {
  Background,
  BaseEdge,
  Controls,
  type Edge,
  type EdgeProps,
  getBezierPath,
  Handle,
  MarkerType,
  type Node,
  type NodeProps,
  Position,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
} from '@xyflow/react'
import { useEffect, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { ImportGraph } from '../model/records'
import {
  aroundModule,
  type ModuleEdge,
  type ModuleNode,
  moduleMap,
  moduleSize,
  placeModules,
} from './module-layout'
import '@xyflow/react/dist/style.css'
import './module-graph.css'

interface ModuleGraphProps {
  paths: readonly string[]
  graph: ImportGraph
  /** Empty for none. */
  selected: string
  onSelect: (module: string) => void
}

/**
 * The callback travels in the data because React Flow renders the boxes itself and hands them
 * nothing else of ours.
 */
type BoxNode = Node<ModuleNode & { isSelected: boolean; onSelect: (module: string) => void }, 'module'>
/** Whether a module is chosen, and it is one of this import's. */
type ImportEdge = Edge<ModuleEdge & { isChosen: boolean; isNear: boolean }, 'imports'>

/**
 * React Flow expects these maps to stay the same objects between renders, so they are kept outside
 * the component.
 */
const nodeTypes = { module: ModuleBox }
const edgeTypes = { imports: ImportLine }
const fitting = { padding: '6%', maxZoom: 1.25 } as const

/** Which part of a project needs which. */
export const ModuleGraph = (props: ModuleGraphProps) => (
  <ReactFlowProvider>
    <Graph {...props} />
  </ReactFlowProvider>
)

function Graph({ paths, graph, selected, onSelect }: ModuleGraphProps) {
  const { t } = useTranslation()
  // Works only below a `ReactFlowProvider`, which is why `ModuleGraph` wraps this component in
  // one.
  const { fitView } = useReactFlow()
  const all = useMemo(() => moduleMap(paths, graph), [paths, graph])
  const { nodes, edges } = useMemo(() => {
    // A selection that is not on the map, such as a module that has since gone, shows the whole
    // map instead of nothing.
    const shown = all.nodes.some(({ id }) => id === selected) ? aroundModule(all, selected) : all
    const places = placeModules(shown, selected)
    return {
      nodes: shown.nodes.map(
        (node): BoxNode => ({
          id: node.id,
          type: 'module',
          position: places.get(node.id)!,
          ...moduleSize,
          data: { ...node, isSelected: node.id === selected, onSelect },
        }),
      ),
      edges: shown.edges.map((edge): ImportEdge => {
        // `isChosen` is the same for all edges of a layout, as it asks whether the selected module
        // has a place in it. `isNear` differs from edge to edge: it holds where the selected
        // module is one of the two ends.
        const { source, target, count } = edge
        // As JSON, the pair stays unambiguous. Joined by a dash, "a-b" with "c" and "a" with "b-c"
        // would get the same id.
        return {
          id: JSON.stringify([source, target]),
          type: 'imports',
          source,
          target,
          data: {
            ...edge,
            isChosen: places.has(selected),
            isNear: source === selected || target === selected,
          },
          ariaLabel: `${source} → ${target} · ${t('qualityReview.dependencyCount', { count })}`,
          markerEnd: { type: MarkerType.ArrowClosed, color: 'var(--color-text-tertiary)' },
        }
      }),
    }
  }, [all, selected, onSelect, t])

  // The `fitView` prop fits the graph only at the start, so another selection or map has to be
  // fitted here. The wait for a frame lets the new nodes arrive first, and the cleanup drops a
  // request that is already outdated.
  useEffect(() => {
    const frame = requestAnimationFrame(() => void fitView(fitting))
    return () => cancelAnimationFrame(frame)
  }, [selected, all, fitView])

  const labels = useMemo(
    () => ({
      'controls.zoomIn.ariaLabel': t('qualityReview.zoomIn'),
      'controls.zoomOut.ariaLabel': t('qualityReview.zoomOut'),
      'controls.fitView.ariaLabel': t('qualityReview.fitGraph'),
    }),
    [t],
  )
  // React Flow's own dragging, focus and selection are off, since choosing a module goes through
  // the buttons inside the boxes.
  return (
    <section className="kr-module-graph" dir="ltr" aria-label={t('qualityReview.projectStructure')}>
      <ReactFlow
        {...{ nodes, edges, nodeTypes, edgeTypes }}
        onPaneClick={() => onSelect('')}
        minZoom={0.15}
        maxZoom={2}
        fitView
        fitViewOptions={fitting}
        // The page goes on scrolling where the graph lies under the pointer.
        preventScrolling={false}
        zoomOnScroll={false}
        nodesDraggable={false}
        nodesConnectable={false}
        nodesFocusable={false}
        edgesFocusable={false}
        elementsSelectable={false}
        deleteKeyCode={null}
        proOptions={{ hideAttribution: true }}
        ariaLabelConfig={labels}
      >
        <Background gap={24} size={1.5} />
        <Controls showInteractive={false} fitViewOptions={fitting} />
      </ReactFlow>
    </section>
  )
}

function ModuleBox({ data }: NodeProps<BoxNode>) {
  const { t } = useTranslation()
  const { id, count, incoming, outgoing, isSelected, onSelect } = data
  return (
    <>
      <Handle type="target" position={Position.Left} isConnectable={false} />
      <button
        type="button"
        className="kr-module-box nopan"
        aria-pressed={isSelected}
        title={id}
        onClick={(event) => {
          // Keeps the press within the box, as a click on the ground around it gives the choice
          // up.
          event.stopPropagation()
          onSelect(isSelected ? '' : id)
        }}
      >
        <strong>{id}</strong>
        <span>{t('qualityReview.fileCount', { count })}</span>
        <span>
          ← {incoming} · → {outgoing}
        </span>
      </button>
      <Handle type="source" position={Position.Right} isConnectable={false} />
    </>
  )
}

function ImportLine(props: EdgeProps<ImportEdge>) {
  const { count, isNear, isChosen } = props.data!
  const { sourceX, targetX, markerEnd } = props
  // The curve is for a layout around a chosen module and for lines that run forward. Backward
  // lines, and all lines of the whole map, take the path of `aboveBoxes`.
  const [path, labelX, labelY] = isChosen && targetX > sourceX ? getBezierPath(props) : aboveBoxes(props)
  // The width grows with the logarithm of the count: 1 import gives 1.5, 7 give 2.5, and from 63
  // on it stays at 4.
  return (
    <BaseEdge
      {...{ path, labelX, labelY, markerEnd }}
      label={isNear ? count : undefined}
      style={{
        strokeWidth: Math.min(4, 1 + Math.log2(count + 1) / 2),
        opacity: isNear ? 0.8 : 0.23,
      }}
    />
  )
}

/** Through the lane over the upper of its boxes, so that it crosses none. */
function aboveBoxes({ sourceX, sourceY, targetX, targetY }: EdgeProps): [string, number, number] {
  // In one row and less than 50 apart, no other box lies between the two, so a straight line will
  // do.
  const isNextDoor = Math.abs(sourceY - targetY) < 1 && targetX > sourceX && targetX - sourceX < 50
  const middle = (sourceX + targetX) / 2
  if (isNextDoor) return [`M ${sourceX} ${sourceY} H ${targetX}`, middle, sourceY]
  // The ends lie at half the height of a box, so half a height up is its top edge, and 18 more
  // clears it. With ends at 100 and 300 and a height of 60, the lane runs at 52.
  const lane = Math.min(sourceY, targetY) - moduleSize.height / 2 - 18
  // Leaves the source by 12 to the right and comes down 12 before the target, so it enters from
  // the left even if the target lies further back.
  const path = `M ${sourceX} ${sourceY} h 12 V ${lane} H ${targetX - 12} V ${targetY} H ${targetX}`
  return [path, middle, lane]
}
