/*
 * Turns a move by pointer or by key into calls to the host. Both ways share the rules and
 * applyDrop, so a key move is reported just as a drop is. No state of the tree changes here: a
 * move shows once the host passes new `nodes`.
 */
import type { TreeMetadata, TreeMove, TreeNode } from '../../base/tree'
import {
  canDragNode,
  canDropNode,
  type DropPosition,
  type DropResult,
  type DropRules,
  dropNode,
  type MovePatch,
} from './drop-rules'
import type { NodeIndex } from './node-index'
import { useRowDrag } from './use-row-drag'

export interface RowMoves<M extends TreeMetadata> {
  nodes: TreeNode<M>[]
  draggable?: boolean
  /** A metadata member; nodes stay within the branch that has the same value of it. */
  dragGroupKey?: string
  onReorder?(move: TreeMove<M>): void
  onMove?(nodes: TreeNode<M>[], moved: TreeNode<M>, parentId: string | null): void
  canDrag?(node: TreeNode<M>): boolean
  canDrop?(dragged: TreeNode<M>, target: TreeNode<M>, position: DropPosition): boolean
  onPatch?(patch: MovePatch[], change: { node: TreeNode<M>; type: 'reorder' }): void
}

/** Lets rows change places, by pointer and by key. */
export function useRowMoves<M extends TreeMetadata>(props: RowMoves<M>, index: NodeIndex<M>) {
  const { nodes, draggable = false, dragGroupKey, canDrag, canDrop } = props
  const rules: DropRules<M> = { nodes, index, draggable, dragGroupKey, canDrag, canDrop }

  const applyDrop = (result: DropResult<M> | null) => {
    if (result?.kind === 'move') props.onMove?.(result.nodes, result.moved, result.parentId)
    // A null result, which means no move, ends here too.
    if (result?.kind !== 'reorder') return
    props.onReorder?.(result.move)
    if (result.patch.length > 0) props.onPatch?.(result.patch, { node: result.move.moved, type: 'reorder' })
  }

  return {
    ...useRowDrag(rules, applyDrop),
    canDrag: (node: TreeNode<M>) => canDragNode(rules, node),
    /** What dragging does with the pointer: one place up or down among the siblings. */
    moveByKey(id: string, step: 1 | -1) {
      const { node, parentId } = index.get(id)!
      // The full list of siblings and not the shown rows, so a step also counts siblings that a
      // search hides.
      const siblings = parentId === null ? nodes : index.get(parentId)!.node.children!
      // Among a, b, c, a step of 1 from b finds c, and b goes after it. From c it looks at place
      // 3, finds nothing and leaves the order as it is.
      const neighbour = siblings[siblings.indexOf(node) + step]
      const position = step > 0 ? 'after' : 'before'
      if (neighbour && canDropNode(rules, id, neighbour.id, position)) {
        applyDrop(dropNode(rules, id, neighbour.id, position))
      }
    },
  }
}
