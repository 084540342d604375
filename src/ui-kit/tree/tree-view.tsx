import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
  useCallback,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { TreeMetadata, TreeMove, TreeNode } from '../../base/tree'
import { classNames } from '../class-names'
import { readingKey } from '../reading-direction'
import {
  canDragNode,
  canDropNode,
  type DropPosition,
  type DropResult,
  type DropRules,
  dropNode,
  type MovePatch,
} from './drop-rules'
import { indexNodes, lineage } from './node-index'
import { rowAt } from './row-element'
import './tree.css'
import { type OpenTreeMenu, TreeContextMenu, type TreeMenuItem } from './tree-context-menu'
import { defaultTreeLabels, type TreeLabels, withName } from './tree-labels'
import { type TreeRowRenderers, TreeViewRow } from './tree-row'
import { TreeSearchRow } from './tree-search-row'
import { useRowDrag } from './use-row-drag'
import { useTreeExpansion } from './use-tree-expansion'
import { useTreeKeys } from './use-tree-keys'
import { useVirtualRows } from './use-virtual-rows'
import { visibleRows } from './visible-rows'

export interface TreeViewHandle<M extends TreeMetadata = TreeMetadata> {
  expandAll(): void
  collapseAll(): void
  /** Opens the branches down to a depth; 1 opens the roots. */
  expandToDepth(depth: number): void
  getExpandedIds(): string[]
  setExpandedIds(ids: string[]): void
  getSelectedNode(): TreeNode<M> | undefined
  scrollToNode(id: string): void
  /** Selects and shows the first node, nearest to the roots, that passes the test. */
  locateNode(test: (node: TreeNode<M>) => boolean): TreeNode<M> | undefined
}

export interface TreeViewProps<M extends TreeMetadata = TreeMetadata> extends TreeRowRenderers<M> {
  ref?: Ref<TreeViewHandle<M>>
  nodes: TreeNode<M>[]
  onSelect?(node: TreeNode<M>): void
  onExpandedChange?(ids: string[]): void
  defaultExpandedIds?: string[]
  /** 2 opens the root branches, 1 none. */
  defaultExpandDepth?: number
  searchable?: boolean
  searchPlaceholder?: string
  labels?: Partial<TreeLabels>
  showExpandAll?: boolean
  showRefresh?: boolean
  onRefresh?(): void
  toolbar?: ReactNode
  searchRowExtra?: ReactNode
  className?: string
  style?: CSSProperties
  maxHeight?: CSSProperties['maxHeight']
  rootRef?: Ref<HTMLDivElement>
  size?: 'xs' | 'sm' | 'md'
  /** "doc" builds every row, so that the page's own search finds them. */
  variant?: 'default' | 'doc' | (string & {})
  showIndentGuides?: boolean
  draggable?: boolean
  /** A metadata member; nodes stay within the branch that has the same value of it. */
  dragGroupKey?: string
  onReorder?(move: TreeMove<M>): void
  onMove?(nodes: TreeNode<M>[], moved: TreeNode<M>, parentId: string | null): void
  canDrag?(node: TreeNode<M>): boolean
  canDrop?(dragged: TreeNode<M>, target: TreeNode<M>, position: DropPosition): boolean
  contextMenuItems?(node: TreeNode<M>): TreeMenuItem<M>[]
  onContextMenuOpen?(place: { node: TreeNode<M>; x: number; y: number }): void
  onPatch?(patch: MovePatch[], change: { node: TreeNode<M>; type: 'reorder' }): void
  theme?: string
  virtualized?: boolean | 'auto'
}

const rowHeights = { xs: 24, sm: 28, md: 32 }
const virtualFrom = 500

export function TreeView<M extends TreeMetadata = TreeMetadata>(props: TreeViewProps<M>) {
  const { nodes, variant = 'default', virtualized = 'auto', draggable = false } = props
  const size = props.size && props.size in rowHeights ? props.size : 'sm'
  const labels = useMemo(() => ({ ...defaultTreeLabels, ...props.labels }), [props.labels])
  const containerId = useId()
  const container = useRef<HTMLDivElement>(null)

  const expansion = useTreeExpansion({ ...props, defaultExpandDepth: props.defaultExpandDepth ?? 1 })
  const { roots, openIds, query, shownQuery } = expansion
  const index = useMemo(() => indexNodes(nodes), [nodes])
  const rows = useMemo(() => visibleRows(roots, (id) => openIds.has(id)), [roots, openIds])
  const rowIndex = useMemo(() => new Map(rows.map((row, at) => [row.node.id, at])), [rows])

  const isVirtual =
    virtualized !== false &&
    variant !== 'doc' &&
    !props.renderNode &&
    (virtualized === true || rows.length > virtualFrom)
  const rowHeight = rowHeights[size]
  const { viewHeight, measure, ...range } = useVirtualRows(container, rows.length, rowHeight)
  const { start, end } = isVirtual ? range : { start: 0, end: rows.length }

  const [selectedId, setSelectedId] = useState<string | null>(null)
  const [focusedId, setFocusedId] = useState<string | null>(null)
  // Who comes by keyboard begins at what is chosen.
  const focusedAt = rowIndex.get(focusedId ?? '') ?? rowIndex.get(selectedId ?? '') ?? -1
  const tabStopAt = focusedAt >= start && focusedAt < end ? focusedAt : start

  // What another query finds starts at the top.
  useLayoutEffect(() => {
    container.current!.scrollTop = 0
  }, [shownQuery])

  const [reveal, setReveal] = useState<{ id: string; focus: boolean } | null>(null)
  // A row that is not built yet is scrolled to first; this runs again once `start` has followed.
  useLayoutEffect(() => {
    if (!reveal || query !== shownQuery) return
    const at = rowIndex.get(reveal.id)
    if (at !== undefined) {
      const row = rowElement(container.current!, reveal.id)
      if (!row) {
        container.current!.scrollTop = at * rowHeight
        return measure()
      }
      if (reveal.focus) row.focus({ preventScroll: true })
      row.scrollIntoView({ block: 'nearest' })
    }
    setReveal(null)
  }, [reveal, query, shownQuery, rowIndex, rowHeight, start, measure])

  // The row with the focus may leave the page, scrolled away or deleted: the tree keeps the focus for it.
  const hasFocus = useRef(false)
  useLayoutEffect(() => {
    if (hasFocus.current && !container.current!.contains(document.activeElement)) {
      container.current!.focus({ preventScroll: true })
    }
  })

  const openWayTo = (id: string) => {
    const ancestors = lineage(index, id).slice(1).reverse()
    expansion.open(ancestors.map((node) => node.id))
    setReveal({ id, focus: false })
  }

  useImperativeHandle(props.ref, () => ({
    expandAll: expansion.expandAll,
    collapseAll: expansion.collapseAll,
    expandToDepth: expansion.expandToDepth,
    getExpandedIds: () => expansion.expandedIds,
    setExpandedIds: expansion.setExpandedIds,
    getSelectedNode: () => index.get(selectedId ?? '')?.node,
    scrollToNode: (id) => {
      if (index.has(id)) openWayTo(id)
    },
    locateNode: (test) => {
      const found = findNearestToRoots(nodes, test)
      if (found) {
        setSelectedId(found.id)
        openWayTo(found.id)
      }
      return found
    },
  }))

  const activate = (id: string) => {
    if (rows[rowIndex.get(id)!]!.node.children?.length) return expansion.toggle(id)
    setSelectedId(id)
    props.onSelect?.(index.get(id)!.node)
  }

  // What was looked for, and not the branch that holds it.
  const firstFound = expansion.isSearching ? rows.find(({ node }) => !node.children?.length) : undefined
  const [opensFirst, setOpensFirst] = useState(false)
  // Fast hands press Enter before the rows have followed what they typed.
  useEffect(() => {
    if (!opensFirst || query !== shownQuery) return
    setOpensFirst(false)
    if (firstFound) activate(firstFound.node.id)
  }, [opensFirst, query, shownQuery])

  const rules: DropRules<M> = {
    nodes,
    index,
    draggable,
    dragGroupKey: props.dragGroupKey,
    canDrag: props.canDrag,
    canDrop: props.canDrop,
  }
  const applyDrop = (result: DropResult<M> | null) => {
    if (result?.kind === 'move') props.onMove?.(result.nodes, result.moved, result.parentId)
    if (result?.kind !== 'reorder') return
    props.onReorder?.(result.move)
    if (result.patch.length > 0) props.onPatch?.(result.patch, { node: result.move.moved, type: 'reorder' })
  }
  const { drag, handlers: dragHandlers } = useRowDrag(rules, applyDrop)

  /** What dragging does with the pointer: one place up or down among the siblings. */
  const moveByKey = (id: string, step: 1 | -1) => {
    const { node, parentId } = index.get(id)!
    const siblings = parentId === null ? nodes : index.get(parentId)!.node.children!
    const neighbour = siblings[siblings.indexOf(node) + step]
    const position = step > 0 ? 'after' : 'before'
    if (neighbour && canDropNode(rules, id, neighbour.id, position)) {
      applyDrop(dropNode(rules, id, neighbour.id, position))
    }
  }

  const [menu, setMenu] = useState<OpenTreeMenu | null>(null)
  const closeMenu = useCallback(() => setMenu(null), [])
  const hasMenu = Boolean(props.contextMenuItems || props.onContextMenuOpen)
  const openMenu = (row: { id: string; element: HTMLElement }, x: number, y: number) => {
    const { node } = index.get(row.id)!
    if (!props.contextMenuItems) return props.onContextMenuOpen?.({ node, x, y })
    const items = props.contextMenuItems(node)
    if (items.length > 0) setMenu({ node, items, x, y, row: row.element })
  }

  const onClick = (event: MouseEvent) => {
    const row = rowAt(event)
    if (!row) return
    const more = (event.target as Element).closest('.kre-tree-moreButton')
    // What a host has put into the row answers for itself.
    if (!more && (event.target as Element).closest('button, input')) return
    if (!more) return activate(row.id)
    const box = more.getBoundingClientRect()
    openMenu(row, box.left, box.bottom + 4)
  }

  const onContextMenu = (event: MouseEvent) => {
    const row = rowAt(event)
    if (!row || !hasMenu) return
    event.preventDefault()
    openMenu(row, event.clientX, event.clientY)
  }

  const destinationOf = useTreeKeys(rows, rowIndex)
  const onKeyDown = (event: KeyboardEvent) => {
    const row = rowAt(event)
    if (event.target !== (row?.element ?? container.current)) return
    if (row && pressOnRow(event, row)) return event.preventDefault()

    const to = rows[destinationOf(event, row ? rowIndex.get(row.id)! : focusedAt) ?? -1]
    if (!to) return
    event.preventDefault()
    setFocusedId(to.node.id)
    setReveal({ id: to.node.id, focus: true })
  }

  /** Whether the row had a use for the key. */
  const pressOnRow = (event: KeyboardEvent, row: { id: string; element: HTMLElement }): boolean => {
    const key = readingKey(event)
    if (key === 'Enter' || key === ' ') {
      activate(row.id)
      return true
    }
    const isBranch = Boolean(rows[rowIndex.get(row.id)!]!.node.children?.length)
    if (isBranch && key === (openIds.has(row.id) ? 'ArrowLeft' : 'ArrowRight')) {
      event.stopPropagation()
      expansion.toggle(row.id)
      return true
    }
    if (hasMenu && (key === 'ContextMenu' || (key === 'F10' && event.shiftKey))) {
      const box = row.element.getBoundingClientRect()
      openMenu(row, box.left + 24, box.bottom)
      return true
    }
    if (draggable && event.altKey && (key === 'ArrowUp' || key === 'ArrowDown')) {
      moveByKey(row.id, key === 'ArrowUp' ? -1 : 1)
      return true
    }
    return false
  }

  const { searchable, showExpandAll, showRefresh, searchRowExtra } = props
  return (
    <div
      ref={props.rootRef}
      className={classNames(
        'kre-tree-root',
        variant === 'default' ? undefined : `kre-tree-variant-${variant}`,
        props.className,
      )}
      style={{ ...props.style, maxHeight: props.maxHeight ?? props.style?.maxHeight }}
      data-size={size}
      data-theme={props.theme}
    >
      {props.toolbar && <div className="kre-tree-toolbar">{props.toolbar}</div>}
      {(searchable || showExpandAll || showRefresh || searchRowExtra) && (
        <TreeSearchRow
          labels={labels}
          controls={containerId}
          extra={searchRowExtra}
          search={
            searchable
              ? {
                  query,
                  placeholder: props.searchPlaceholder ?? labels.search,
                  onChange: expansion.setQuery,
                  onLeave() {
                    const first = firstFound ?? rows[0]
                    if (first) setReveal({ id: first.node.id, focus: true })
                  },
                  onEnter: () => setOpensFirst(true),
                }
              : undefined
          }
          expandAll={
            showExpandAll
              ? {
                  isAllExpanded: expansion.isAllExpanded,
                  onToggle: expansion.isAllExpanded ? expansion.collapseAll : expansion.expandAll,
                }
              : undefined
          }
          onRefresh={showRefresh ? () => props.onRefresh?.() : undefined}
        />
      )}
      {rows.length === 0 && (
        <div className="kre-tree-emptyState">{expansion.isSearching ? labels.noResults : labels.noItems}</div>
      )}
      <div
        ref={container}
        id={containerId}
        role="tree"
        tabIndex={-1}
        aria-label={labels.treeNavigation}
        className="kre-tree-treeContainer"
        data-virtualized={isVirtual || undefined}
        onScroll={isVirtual ? measure : undefined}
        onClick={onClick}
        onContextMenu={onContextMenu}
        onKeyDown={onKeyDown}
        onFocus={(event) => {
          hasFocus.current = true
          const row = rowAt(event)
          if (row) setFocusedId(row.id)
        }}
        onBlur={() => {
          hasFocus.current = false
        }}
        {...dragHandlers}
      >
        {isVirtual && <div style={{ height: start * rowHeight }} />}
        <div
          className="kre-tree-rows"
          style={isVirtual ? stayInView(viewHeight, (end - start) * rowHeight) : undefined}
        >
          {rows.slice(start, end).map((row, at) => (
            <TreeViewRow
              key={row.node.id}
              {...row}
              isExpanded={openIds.has(row.node.id)}
              isSelected={row.node.id === selectedId}
              isTabStop={start + at === tabStopAt}
              isDragging={row.node.id === drag.draggedId}
              dragOverPosition={row.node.id === drag.dragOverId ? drag.dragOverPosition : null}
              query={shownQuery}
              showIndentGuides={props.showIndentGuides ?? true}
              canDrag={canDragNode(rules, row.node)}
              hasMenu={hasMenu}
              isMenuOpen={row.node.id === menu?.node.id}
              labels={labels}
              renderNode={props.renderNode}
              renderIcon={props.renderIcon}
              renderLabel={props.renderLabel}
              renderSuffix={props.renderSuffix}
            />
          ))}
        </div>
        {isVirtual && <div style={{ height: (rows.length - end) * rowHeight }} />}
      </div>
      {menu && (
        <TreeContextMenu
          {...menu}
          label={withName(labels.contextMenuFor, menu.node.name)}
          confirmLabel={labels.confirmAction}
          onClose={closeMenu}
        />
      )}
    </div>
  )
}

/**
 * Scrolling runs ahead of the page's own code. The built rows then stop at the edge of the view instead of leaving
 * it, so that it shows rows and never a blank.
 */
function stayInView(viewHeight: number, builtHeight: number): CSSProperties {
  const edge = Math.min(0, viewHeight - builtHeight)
  return { position: 'sticky', top: edge, bottom: edge }
}

const rowElement = (container: HTMLElement, id: string) =>
  container.querySelector<HTMLElement>(`[role="treeitem"][data-node-id="${CSS.escape(id)}"]`)

/** Level by level. */
function findNearestToRoots<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  test: (node: TreeNode<M>) => boolean,
): TreeNode<M> | undefined {
  const nodes = new Set(roots)
  for (const node of nodes) {
    if (test(node)) return node
    // A set is walked in the order of its growth and holds a shared node once.
    for (const child of node.children ?? []) nodes.add(child)
  }
  return undefined
}
