/*
 * Renders nested nodes as a keyboard-operable tree with search, selection, dragging, row menus and
 * windowing of long lists. Nodes pass through the expansion hook, which filters them and says what
 * is open; the result is flattened to rows, and the virtual range picks the slice to build.
 * Handlers sit on the container and find their row from the event. The index is built from the
 * full node list, the row map only from the rows shown, so a lookup has to use the one that fits.
 * Handle calls and key moves leave a request with the focus hook, which fulfils it after the rows
 * have followed.
 */
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { TreeMetadata, TreeNode } from '../../base/tree'
import { classNames } from '../class-names'
import { readingKey } from '../reading-direction'
import { indexNodes, lineage } from './node-index'
import { rowAt } from './row-element'
import { useRowFocus } from './use-row-focus'
import { type RowMenu, useRowMenu } from './use-row-menu'
import { type RowMoves, useRowMoves } from './use-row-moves'
import './tree.css'
import { TreeContextMenu } from './tree-context-menu'
import { defaultTreeLabels, type TreeLabels, withName } from './tree-labels'
import { type TreeRowRenderers, TreeViewRow } from './tree-row'
import { TreeSearchRow } from './tree-search-row'
import { useTreeExpansion } from './use-tree-expansion'
import { useTreeKeys } from './use-tree-keys'
import { useVirtualRows } from './use-virtual-rows'
import { visibleRows } from './visible-rows'

/**
 * What a host can do through `ref`. Changes go through React state: getExpandedIds right after
 * setExpandedIds still answers the old ids until the tree has rendered again.
 */
export interface TreeViewHandle<M extends TreeMetadata = TreeMetadata> {
  expandAll(): void
  collapseAll(): void
  /** Opens the branches down to a depth; 1 opens the roots. */
  expandToDepth(depth: number): void
  getExpandedIds(): string[]
  setExpandedIds(ids: string[]): void
  getSelectedNode(): TreeNode<M> | undefined
  /**
   * Ends a running search and opens the ancestors, but leaves the selection alone. An id that is
   * not in the tree is ignored.
   */
  scrollToNode(id: string): void
  /** Selects and shows the first node, nearest to the roots, that passes the test; it gets the keyboard if `focus` says so. */
  locateNode(test: (node: TreeNode<M>) => boolean, focus?: boolean): TreeNode<M> | undefined
}

export interface TreeViewProps<M extends TreeMetadata = TreeMetadata>
  extends TreeRowRenderers<M>,
    RowMoves<M>,
    RowMenu<M> {
  ref?: Ref<TreeViewHandle<M>>
  onSelect?(node: TreeNode<M>): void
  onExpandedChange?(ids: string[]): void
  /**
   * Read once, when the tree mounts. It wins over defaultExpandDepth, so an empty list opens
   * nothing whatever the depth.
   */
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
  /**
   * Wins over a maxHeight in `style`, which is the fallback.
   */
  maxHeight?: CSSProperties['maxHeight']
  rootRef?: Ref<HTMLDivElement>
  size?: 'xs' | 'sm' | 'md'
  /** "doc" builds every row, so that the page's own search finds them. */
  variant?: 'default' | 'doc' | (string & {})
  showIndentGuides?: boolean
  theme?: string
  virtualized?: boolean | 'auto'
}

/**
 * Pixels. The range, the spacers and the scroll target are multiples of these, so a built row must
 * really be this tall.
 */
const rowHeights = { xs: 24, sm: 28, md: 32 }
const virtualFrom = 500

export function TreeView<M extends TreeMetadata = TreeMetadata>(props: TreeViewProps<M>) {
  const { nodes, variant = 'default', virtualized = 'auto' } = props
  const size = props.size && props.size in rowHeights ? props.size : 'sm'
  const labels = useMemo(() => ({ ...defaultTreeLabels, ...props.labels }), [props.labels])
  const containerId = useId()
  const container = useRef<HTMLDivElement>(null)

  const expansion = useTreeExpansion({ ...props, defaultExpandDepth: props.defaultExpandDepth ?? 1 })
  const { roots, openIds, query, shownQuery } = expansion
  // Taken from `nodes` and not from the filtered roots, so that the handle can still reach a node
  // that the search hides.
  const index = useMemo(() => indexNodes(nodes), [nodes])
  const rows = useMemo(() => visibleRows(roots, (id) => openIds.has(id)), [roots, openIds])
  const rowIndex = useMemo(() => new Map(rows.map((row, at) => [row.node.id, at])), [rows])

  // Windowing relies on the fixed row height, which the content of a `renderNode` need not keep;
  // that and "doc" therefore win even over `true`. With 'auto', 500 rows are still built in full
  // and 501 are not.
  const isVirtual =
    virtualized !== false &&
    variant !== 'doc' &&
    !props.renderNode &&
    (virtualized === true || rows.length > virtualFrom)
  const rowHeight = rowHeights[size]
  // The hook also runs for a tree that is not virtual, since hooks may not depend on a condition;
  // its range is then replaced by the whole list.
  const { viewHeight, measure, ...range } = useVirtualRows(container, rows.length, rowHeight)
  const { start, end } = isVirtual ? range : { start: 0, end: rows.length }

  // What another query finds starts at the top, until one of its rows is asked for.
  useLayoutEffect(() => {
    // Layout effects run in the order they are declared. This one has to stand before useRowFocus,
    // whose effect may scroll to a requested row in the same commit; after it, the reset would
    // undo that scroll.
    container.current!.scrollTop = 0
  }, [shownQuery])

  // While the deferred query lags behind, the rows still belong to the old search. A requested row
  // could be missing from them and the request be dropped, so `isCurrent` makes it wait.
  const { focusedId, showRow, focusRow, focusHandlers } = useRowFocus(container, {
    rowIndex,
    rowHeight,
    start,
    measure,
    isCurrent: query === shownQuery,
  })
  // An id and not a node, so that the selection outlasts a new `nodes` list. If its node is gone,
  // getSelectedNode answers undefined.
  const [selectedId, setSelectedId] = useState<string | null>(null)
  // Who comes by keyboard begins at what is chosen.
  const focusedAt = rowIndex.get(focusedId ?? '') ?? rowIndex.get(selectedId ?? '') ?? -1
  // One built row is in the tab order. With start 40 and end 70, a focused row at 12 is not built,
  // so row 40 takes its place; so it does for -1, where nothing is focused or selected.
  const tabStopAt = focusedAt >= start && focusedAt < end ? focusedAt : start

  // The first entry of the lineage is left out, so that a branch is shown without being opened
  // itself. `open` also empties the query, since the filtered rows may lack the node; showRow only
  // notes the wish until the new rows are there.
  const openWayTo = (id: string) => {
    const ancestors = lineage(index, id).slice(1).reverse()
    expansion.open(ancestors.map((node) => node.id))
    showRow(id)
  }

  // Without a dependency list the handle is renewed with each render, so its calls see the present
  // selection and expansion and not those of an earlier one.
  useImperativeHandle(props.ref, () => ({
    expandAll: expansion.expandAll,
    collapseAll: expansion.collapseAll,
    expandToDepth: expansion.expandToDepth,
    // The stored ids. During a search, which shows its branches open, they can differ from what is
    // on the screen.
    getExpandedIds: () => expansion.expandedIds,
    setExpandedIds: expansion.setExpandedIds,
    getSelectedNode: () => index.get(selectedId ?? '')?.node,
    scrollToNode: (id) => {
      if (index.has(id)) openWayTo(id)
    },
    // Sets the selection without calling onSelect, which is left to `activate`. A miss clears the
    // selection.
    locateNode: (test, focus = false) => {
      const found = findNearestToRoots(nodes, test)
      // What is not in the tree has no mark there.
      setSelectedId(found?.id ?? null)
      if (found) {
        openWayTo(found.id)
        // Has to follow openWayTo: both write the same pending request and the last one stays. The
        // other way round, the row would be shown but not get the keyboard.
        if (focus) focusRow(found.id)
      }
      return found
    },
  }))

  // A branch only opens or closes; a node without children, or with an empty list of them, is
  // selected and reported. The id must be that of a shown row. The host gets the node from its own
  // list and not the one from the filtered roots.
  const activate = (id: string) => {
    if (rows[rowIndex.get(id)!]!.node.children?.length) return expansion.toggle(id)
    setSelectedId(id)
    props.onSelect?.(index.get(id)!.node)
  }

  // What was looked for, and not the branch that holds it.
  const firstFound = expansion.isSearching ? rows.find(({ node }) => !node.children?.length) : undefined
  // Enter in the search field only sets this. If the rows still show "a" when "ab" is typed, the
  // effect waits until the shown query is "ab" too.
  const [opensFirst, setOpensFirst] = useState(false)
  // Fast hands press Enter before the rows have followed what they typed.
  useEffect(() => {
    if (!opensFirst || query !== shownQuery) return
    // Dropped also where nothing was found; otherwise a later query would open its first match
    // without an Enter.
    setOpensFirst(false)
    if (firstFound) activate(firstFound.node.id)
  }, [opensFirst, query, shownQuery])

  const { drag, handlers: dragHandlers, canDrag, moveByKey } = useRowMoves(props, index)
  const { menu, openMenu, closeMenu, hasMenu } = useRowMenu(props, index)

  const onClick = (event: MouseEvent) => {
    const row = rowAt(event)
    if (!row) return
    const more = (event.target as Element).closest('.kre-tree-moreButton')
    // What a host has put into the row answers for itself.
    if (!more && (event.target as Element).closest('button, input')) return
    if (!more) return activate(row.id)
    const box = more.getBoundingClientRect()
    // 4 pixels below the button, in the same viewport coordinates as the clientX and clientY of a
    // right click.
    openMenu(row, box.left, box.bottom + 4)
  }

  const onContextMenu = (event: MouseEvent) => {
    const row = rowAt(event)
    // Without a menu for rows the browser's own one still opens.
    if (!row || !hasMenu) return
    event.preventDefault()
    openMenu(row, event.clientX, event.clientY)
  }

  const destinationOf = useTreeKeys(rows, rowIndex)
  const onKeyDown = (event: KeyboardEvent) => {
    const row = rowAt(event)
    // A key pressed in a control inside the row belongs to that control. Only the row itself
    // counts, or the container where it holds the focus for a row that is not built.
    if (event.target !== (row?.element ?? container.current)) return
    if (row && pressOnRow(event, row)) return event.preventDefault()

    // From the container, the move starts at the remembered row: if row 12 was scrolled away,
    // ArrowDown leads to 13. The -1 stands for no destination and finds no row.
    const to = rows[destinationOf(event, row ? rowIndex.get(row.id)! : focusedAt) ?? -1]
    if (!to) return
    event.preventDefault()
    focusRow(to.node.id)
  }

  /** Whether the row had a use for the key. */
  const pressOnRow = (event: KeyboardEvent, row: { id: string; element: HTMLElement }): boolean => {
    const key = readingKey(event)
    if (key === 'Enter' || key === ' ') {
      activate(row.id)
      return true
    }
    const isBranch = Boolean(rows[rowIndex.get(row.id)!]!.node.children?.length)
    // An open branch uses only ArrowLeft here and a closed one only ArrowRight. The other arrow
    // falls through to useTreeKeys, which goes to the first child or to the parent.
    if (isBranch && key === (openIds.has(row.id) ? 'ArrowLeft' : 'ArrowRight')) {
      event.stopPropagation()
      expansion.toggle(row.id)
      return true
    }
    if (hasMenu && (key === 'ContextMenu' || (key === 'F10' && event.shiftKey))) {
      // A key press has no pointer position, so the menu is placed at the lower edge of the row, a
      // little way in.
      const box = row.element.getBoundingClientRect()
      openMenu(row, box.left + 24, box.bottom)
      return true
    }
    // Counts as used even where the row cannot move, so that the focus does not wander off to the
    // neighbour instead.
    if (props.draggable && event.altKey && (key === 'ArrowUp' || key === 'ArrowDown')) {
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
                  // Goes to the first match without children, else to the first row; with no rows
                  // the focus stays in the field.
                  onLeave() {
                    const first = firstFound ?? rows[0]
                    if (first) focusRow(first.node.id)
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
        {...focusHandlers}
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
              canDrag={canDrag(row.node)}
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
  // A view of 400 with 31 rows of 28 gives 400 - 868 = -468: the block may reach 468 beyond the
  // top, where its last row meets the lower edge, and the same the other way up. A block shorter
  // than the view gets 0.
  const edge = Math.min(0, viewHeight - builtHeight)
  return { position: 'sticky', top: edge, bottom: edge }
}

/** Level by level. */
function findNearestToRoots<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  test: (node: TreeNode<M>) => boolean,
): TreeNode<M> | undefined {
  // For roots a and b with the children a1 and b1, the test sees a, b, a1, b1.
  const nodes = new Set(roots)
  for (const node of nodes) {
    if (test(node)) return node
    // A set is walked in the order of its growth and holds a shared node once.
    for (const child of node.children ?? []) nodes.add(child)
  }
  return undefined
}
