/*
 * Flattens the open part of a tree, depth first, into rows in the order of display. It keeps its
 * own stack, so a deep tree does not use up the call stack.
 */
import type { TreeMetadata, TreeNode } from '../../base/tree'

export interface TreeRow<M extends TreeMetadata = TreeMetadata> {
  node: TreeNode<M>
  /** 0 for roots. */
  depth: number
  parentId: string | null
  /** Counted from 1 among the siblings that are shown. */
  positionInSet: number
  setSize: number
}

/** The rows that a tree shows, top to bottom. */
export function visibleRows<M extends TreeMetadata>(
  roots: TreeNode<M>[],
  isExpanded: (id: string) => boolean,
): TreeRow<M>[] {
  const rows: TreeRow<M>[] = []
  const listed = new Set<string>()
  const stack: TreeRow<M>[] = []
  const push = (nodes: TreeNode<M>[], depth: number, parentId: string | null) => {
    // Backwards, because the stack hands out the last one first: a and b are pushed as b, a.
    for (let index = nodes.length - 1; index >= 0; index--) {
      stack.push({ node: nodes[index]!, depth, parentId, positionInSet: index + 1, setSize: nodes.length })
    }
  }
  push(roots, 0, null)
  for (let row = stack.pop(); row; row = stack.pop()) {
    const { node, depth } = row
    // Rows are looked up by id, so a repeated one gets no second row; this also ends a cycle.
    if (listed.has(node.id)) continue
    listed.add(node.id)
    rows.push(row)
    if (node.children && isExpanded(node.id)) push(node.children, depth + 1, node.id)
  }
  return rows
}
