import type { TreeMetadata, TreeNode } from '../../base/tree'

export interface IndexedNode<M extends TreeMetadata = TreeMetadata> {
  node: TreeNode<M>
  parentId: string | null
}

/** The nodes of a tree by id; a second node with the same id is not reachable. */
export type NodeIndex<M extends TreeMetadata = TreeMetadata> = Map<string, IndexedNode<M>>

export function indexNodes<M extends TreeMetadata>(roots: TreeNode<M>[]): NodeIndex<M> {
  const index: NodeIndex<M> = new Map()
  const seen = new Set<TreeNode<M>>()
  const stack: IndexedNode<M>[] = roots.map((node) => ({ node, parentId: null })).reverse()
  for (let entry = stack.pop(); entry; entry = stack.pop()) {
    const { node } = entry
    if (seen.has(node) || index.has(node.id)) continue
    seen.add(node)
    index.set(node.id, entry)
    for (const child of node.children?.toReversed() ?? []) stack.push({ node: child, parentId: node.id })
  }
  return index
}

/** The node with its ancestors, from the node up to its root. */
export function lineage<M extends TreeMetadata>(index: NodeIndex<M>, id: string): TreeNode<M>[] {
  const nodes: TreeNode<M>[] = []
  let entry = index.get(id)
  while (entry) {
    nodes.push(entry.node)
    entry = entry.parentId === null ? undefined : index.get(entry.parentId)
  }
  return nodes
}
