/*
 * Draws one row of the tree from plain props and keeps no state of its own. A context object made
 * from those props goes to the host's renderers, which can replace the icon or label, add a suffix
 * or wrap the whole row; without them the default icon and a label with the search words marked
 * are drawn. The row attaches no event handlers, and carries its node's id in a data attribute by
 * which an event can be traced back to it.
 */
import { memo, type ReactNode } from 'react'
import type { TreeMetadata, TreeNode } from '../../base/tree'
import { methodBadge } from '../../openapi/method'
import {
  Box,
  ChevronRight,
  Ellipsis,
  Folder,
  FolderOpen,
  GripVertical,
  type Icon,
  List,
  Webhook,
} from '../icons'
import type { DropPosition } from './drop-rules'
import { type TreeLabels, withName } from './tree-labels'
import type { TreeRow } from './visible-rows'

export interface TreeRowContext<M extends TreeMetadata = TreeMetadata> {
  node: TreeNode<M>
  /**
   * 0 for a root; aria-level counts from 1 and so adds one.
   */
  depth: number
  isExpanded: boolean
  isSelected: boolean
  isBranch: boolean
  isLeaf: boolean
  isDragging: boolean
  isDragOver: boolean
  /**
   * Null unless a drag is over this very row.
   */
  dragOverPosition: DropPosition | null
}

/** Method syntax on purpose: a host's renderer may ask for its own kind of metadata. */
export interface TreeRowRenderers<M extends TreeMetadata = TreeMetadata> {
  renderNode?(context: TreeRowContext<M>, row: ReactNode): ReactNode
  renderIcon?(context: TreeRowContext<M>): ReactNode
  renderLabel?(context: TreeRowContext<M>): ReactNode
  renderSuffix?(context: TreeRowContext<M>): ReactNode
}

/**
 * memo compares these props one by one by identity, so a labels object or renderer made anew on
 * each render makes the row redraw every time.
 */
interface TreeRowProps extends TreeRow, TreeRowRenderers {
  isExpanded: boolean
  isSelected: boolean
  /**
   * Gives the row tabindex 0. With -1 it can still be focused from code but is not reached by Tab.
   */
  isTabStop: boolean
  isDragging: boolean
  dragOverPosition: DropPosition | null
  query: string
  showIndentGuides: boolean
  /** Undefined where the tree has no dragging at all. */
  canDrag?: boolean
  hasMenu: boolean
  isMenuOpen: boolean
  labels: TreeLabels
}

const indent = 12
/** Deeper rows stand no further in, so that their names keep some room. */
const deepestIndent = 20
/**
 * Depth 0 gives 4 pixels and depth 3 gives 40; from depth 20 on it stays at 244.
 */
const inset = (depth: number) => indent * Math.min(depth, deepestIndent) + 4

/** The tree handles all events of its rows, so a row redraws only when it looks different. */
export const TreeViewRow = memo(function TreeViewRow(props: TreeRowProps) {
  const { node, depth, isExpanded, isSelected, isDragging, dragOverPosition, labels } = props
  const metadata = node.metadata ?? {}
  // An empty list of children makes a leaf, with no arrow and no aria-expanded.
  const isBranch = Boolean(node.children?.length)
  const context: TreeRowContext = {
    node,
    depth,
    isExpanded,
    isSelected,
    isBranch,
    isLeaf: !isBranch,
    isDragging,
    isDragOver: dragOverPosition !== null,
    dragOverPosition,
  }

  // The guides start at depth 2: depth 3 draws two of them, at 23 and 35 pixels. At depth 0 the
  // length is -1, which Array.from takes as 0.
  const row = (
    <div
      role="treeitem"
      data-node-id={node.id}
      tabIndex={props.isTabStop ? 0 : -1}
      aria-label={metadata.method ? `${methodBadge(metadata.method)} ${node.name}` : node.name}
      aria-expanded={isBranch ? isExpanded : undefined}
      aria-selected={isSelected}
      aria-level={depth + 1}
      aria-posinset={props.positionInSet}
      aria-setsize={props.setSize}
      aria-grabbed={props.canDrag ? isDragging : undefined}
      className={classNames(
        'nodeRow',
        isBranch ? 'branchControl' : 'leafItem',
        isSelected && 'nodeRowSelected',
        isDragging && 'nodeDragging',
        dragOverPosition && dropIndicators[dragOverPosition],
        metadata.kind && `kind-${metadata.kind}`,
      )}
      style={{ paddingInlineStart: inset(depth) }}
    >
      {props.showIndentGuides &&
        Array.from({ length: Math.min(depth - 1, deepestIndent) }, (_, guide) => (
          <span
            key={guide}
            className="kre-tree-indentGuide"
            style={{ insetInlineStart: indent * (guide + 1) + 11 }}
          />
        ))}
      {props.canDrag && (
        <span
          className="kre-tree-dragHandle"
          draggable
          title={labels.dragToReorder}
          role="img"
          aria-label={labels.dragToReorder}
          style={{ insetInlineStart: inset(depth) }}
        >
          <GripVertical />
        </span>
      )}
      {isBranch ? (
        <span className="kre-tree-expandIcon" data-expanded={isExpanded || undefined}>
          <ChevronRight className="kr-directional" />
        </span>
      ) : (
        <span className="kre-tree-expandIconPlaceholder" />
      )}
      {props.renderIcon ? props.renderIcon(context) : <NodeIcon {...context} />}
      {props.renderLabel ? (
        props.renderLabel(context)
      ) : (
        <span
          className={classNames(
            'nodeLabel',
            isBranch && 'nodeLabelBranch',
            metadata.deprecated && 'deprecatedLabel',
          )}
          title={node.name}
        >
          <Highlighted text={node.name} query={props.query} />
        </span>
      )}
      {metadata.required && <span className="kre-tree-requiredDot" title={labels.required} />}
      {props.hasMenu && (
        <button
          type="button"
          tabIndex={-1}
          className={classNames('moreButton', props.isMenuOpen && 'moreButtonActive')}
          title={labels.moreActions}
          aria-label={withName(labels.moreActionsFor, node.name)}
          aria-haspopup="menu"
          aria-expanded={props.isMenuOpen}
        >
          <Ellipsis />
        </button>
      )}
      {/* Last: it must not move away when the button beside it comes. */}
      {props.renderSuffix && <span className="kre-tree-nodeSuffix">{props.renderSuffix(context)}</span>}
    </div>
  )
  // A renderer that leaves the given row out has to set the treeitem role and data-node-id itself,
  // or events in it can't be matched to a node.
  return props.renderNode ? props.renderNode(context, row) : row
})

/**
 * satisfies makes a new drop position a type error until it has a class here.
 */
const dropIndicators = {
  before: 'dropIndicatorBefore',
  after: 'dropIndicatorAfter',
  child: 'dropIndicatorChild',
} satisfies Record<DropPosition, string>

/**
 * Unlike the shared helper of the same name, this one puts kre-tree- before each name, so names
 * with another prefix are written out directly. False, null and empty entries drop out.
 */
const classNames = (...names: (string | false | null | undefined)[]) =>
  names
    .filter(Boolean)
    .map((name) => `kre-tree-${name}`)
    .join(' ')

function NodeIcon({ node, isBranch, isExpanded }: TreeRowContext) {
  const Icon = iconOf(node.metadata ?? {}, isBranch, isExpanded)
  return (
    Icon && (
      <span className="kre-tree-nodeIcon">
        <Icon />
      </span>
    )
  )
}

function iconOf(metadata: TreeMetadata, isBranch: boolean, isExpanded: boolean): Icon | null {
  // A method takes precedence over any kind: such a node has no icon.
  if (metadata.method) return null
  switch (metadata.kind) {
    case 'section':
      if (metadata.section === 'components') return Box
      if (metadata.section === 'webhooks') return Webhook
      // Other sections go on to the folder icons below, as do nodes of a kind not listed here.
      break
    case 'schema':
    case 'component':
    case 'object':
      return Box
    case 'array':
    case 'items':
      return List
  }
  // A leaf of no listed kind has no icon, while the kinds above keep theirs with or without
  // children.
  if (!isBranch) return null
  return isExpanded ? FolderOpen : Folder
}

/** A search looks for each of its words. */
function Highlighted({ text, query }: { text: string; query: string }): ReactNode {
  const name = text.toLowerCase()
  // Empty words are dropped because they would be found at 0 with length 0, and the marking below
  // would never move on.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const places = words.map((word) => ({ start: name.indexOf(word), length: word.length }))
  // The earliest match wins, and the longest among those at the same place: 'pet pets' marks all
  // of 'pets' in 'list pets'.
  const [first] = places
    .filter(({ start }) => start >= 0)
    .sort((a, b) => a.start - b.start || b.length - a.length)
  // Ends the recursion, and also covers an empty query.
  if (!first) return text
  // The rest after the match is searched again for all words. For 'pet li' in 'list pets', 'li' is
  // marked first, then 'pet' in 'st pets', and the last 's' stays plain.
  const end = first.start + first.length
  return (
    <>
      {text.slice(0, first.start)}
      <mark className="kre-tree-highlight">{text.slice(first.start, end)}</mark>
      <Highlighted text={text.slice(end)} query={query} />
    </>
  )
}
