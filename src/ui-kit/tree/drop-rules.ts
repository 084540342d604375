/*
 * Decides whether and where a tree node may be dropped, and works out what the drop changes. While
 * a node is dragged, the pointer's height gives a list of wanted positions, and the first one that
 * passes the permission check wins. The drop itself is then computed from the same nodes and
 * index: a new order among the same siblings, with a JSON Patch where one fits, or a move to
 * another parent. That last step leaves permission to the check before it. The index must be built
 * from the very nodes it is used with, since siblings are found by identity.
 */
import {
  moveTreeNode,
  reparentTreeNode,
  type TreeMetadata,
  type TreeMove,
  type TreeNode,
} from '../../base/tree'
import { lineage, type NodeIndex } from './node-index'

export type DropPosition = 'before' | 'after' | 'child'

/** A JSON Patch move whose places are lists of path segments. */
export interface MovePatch {
  op: 'move'
  from: (string | number)[]
  path: (string | number)[]
}

export interface DropRules<M extends TreeMetadata = TreeMetadata> {
  nodes: TreeNode<M>[]
  index: NodeIndex<M>
  draggable: boolean
  dragGroupKey?: string
  canDrag?(node: TreeNode<M>): boolean
  canDrop?(dragged: TreeNode<M>, target: TreeNode<M>, position: DropPosition): boolean
}

export type DropResult<M extends TreeMetadata = TreeMetadata> =
  | { kind: 'reorder'; move: TreeMove<M>; patch: MovePatch[] }
  | { kind: 'move'; nodes: TreeNode<M>[]; moved: TreeNode<M>; parentId: string | null }

/**
 * Sections stay put whatever the host says; its canDrag is not even asked about them.
 */
export const canDragNode = <M extends TreeMetadata>(
  { draggable, canDrag }: Pick<DropRules<M>, 'draggable' | 'canDrag'>,
  node: TreeNode<M>,
): boolean => draggable && node.metadata?.kind !== 'section' && (!canDrag || canDrag(node))

export function canDropNode<M extends TreeMetadata>(
  rules: DropRules<M>,
  draggedId: string,
  targetId: string,
  position: DropPosition,
): boolean {
  const dragged = rules.index.get(draggedId)?.node
  // The path starts with the target itself, so one look through it refuses both a drop of a node
  // on itself and a drop into its own subtree.
  const targetPath = lineage(rules.index, targetId)
  const target = targetPath[0]
  if (!dragged || !target || targetPath.includes(dragged) || !canDragNode(rules, dragged)) return false
  const key = rules.dragGroupKey
  if (key !== undefined) {
    const from = groupOf(lineage(rules.index, draggedId), key)
    const to = groupOf(targetPath, key)
    // Only two known and different groups refuse a drop; a node without a group may go anywhere,
    // and others may go to it.
    if (from !== undefined && to !== undefined && from !== to) return false
  }
  return !rules.canDrop || rules.canDrop(dragged, target, position)
}

/**
 * The nearest node that has the key decides, even over a different value further up. A key that is
 * present but undefined also ends the search, and then counts as no group.
 */
const groupOf = (path: TreeNode[], key: string): unknown =>
  path.find((node) => node.metadata && Object.hasOwn(node.metadata, key))?.metadata?.[key]

/** Where a drop lands for a pointer at `ratio` of the row's height (0 top, 1 bottom). */
export function dropPositionAt<M extends TreeMetadata>(
  rules: DropRules<M>,
  draggedId: string,
  targetId: string,
  ratio: number,
): DropPosition | null {
  const dragged = rules.index.get(draggedId)?.node
  const target = rules.index.get(targetId)?.node
  if (!dragged || !target) return null
  // A leaf takes children only where the host says so.
  const takesChildren = Boolean(target.children?.length) || Boolean(rules.canDrop?.(dragged, target, 'child'))
  // Positions in order of preference. At 0.1 a refused 'before' falls back to 'child' and then to
  // 'after'; at 0.4 only 'child' and 'before' are tried, so a drop never jumps to the far edge
  // from the middle.
  const wanted: DropPosition[] =
    ratio < 0.25
      ? ['before', 'child', 'after']
      : ratio > 0.75
        ? ['after', 'child', 'before']
        : ['child', ratio < 0.5 ? 'before' : 'after']
  return (
    wanted.find(
      (position) =>
        (position !== 'child' || takesChildren) && canDropNode(rules, draggedId, targetId, position),
    ) ?? null
  )
}

/** What a drop changes; null when it changes nothing. */
export function dropNode<M extends TreeMetadata>(
  { nodes, index }: DropRules<M>,
  draggedId: string,
  targetId: string,
  position: DropPosition,
): DropResult<M> | null {
  const dragged = index.get(draggedId)
  const target = index.get(targetId)
  if (!dragged || !target) return null
  const moved = dragged.node

  const reparent = (parentId: string | null, at?: number): DropResult<M> | null => {
    const result = reparentTreeNode(nodes, draggedId, parentId, at)
    return result && { kind: 'move', nodes: result, moved, parentId }
  }
  if (position === 'child') return reparent(targetId)

  const { parentId } = target
  const siblings = parentId === null ? nodes : (index.get(parentId)?.node.children ?? [])
  // Counted while the dragged node is still in the list.
  const at = siblings.indexOf(target.node) + (position === 'after' ? 1 : 0)
  if (dragged.parentId !== parentId) return reparent(parentId, at)

  // The move counts places without the dragged node, so one that stood before the target shifts it
  // by one: tag0 after tag2 gives 3 here and 2 for the move. Tag2 before tag0 stays at 0.
  const move = moveTreeNode(nodes, draggedId, siblings.indexOf(moved) < at ? at - 1 : at)
  if (!move || move.fromIndex === move.toIndex) return null
  return { kind: 'reorder', move, patch: reorderPatch(siblings, move) }
}

/** The same reorder in the document, when the siblings are exactly the items of one JSON array. */
function reorderPatch(siblings: TreeNode[], { moved, fromIndex, toIndex }: TreeMove): MovePatch[] {
  // For a node at ['tags', 2] this is ['tags'].
  const array = jsonPathOf(moved)?.slice(0, -1)
  const inOrder =
    array &&
    siblings.every((sibling, position) => {
      const path = jsonPathOf(sibling)
      // Index and place are compared strictly, so a gap, another order or an index written as a
      // string all lead to no patch. The siblings are still in the order from before the move.
      return (
        path?.length === array.length + 1 &&
        path.at(-1) === position &&
        array.every((segment, at) => segment === path[at])
      )
    })
  // A JSON Patch move removes first and then inserts, which is how toIndex is counted too.
  return inOrder ? [{ op: 'move', from: [...array, fromIndex], path: [...array, toIndex] }] : []
}

function jsonPathOf({ metadata }: TreeNode): (string | number)[] | null {
  const path: unknown = metadata?.jsonPath
  // Metadata can hold anything, so only strings and whole numbers from 0 up pass as segments. An
  // empty path has no last segment to compare and is refused as well.
  const isSegment = (segment: unknown) =>
    typeof segment === 'string' || (Number.isInteger(segment) && (segment as number) >= 0)
  return Array.isArray(path) && path.length > 0 && path.every(isSegment) ? path : null
}
