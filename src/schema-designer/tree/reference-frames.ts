import type { SchemaTreeNode } from '../model/flatten-schema-tree'

/** For each row its place in the frame around an unfolded reference, if there is one. */
export function framesOf(nodes: readonly SchemaTreeNode[]): ('first' | 'inner' | 'last' | undefined)[] {
  let head: SchemaTreeNode | undefined
  const heads = nodes.map((node) => {
    const isInside = head && node.depth > head.depth && node.refSegment !== 'none'
    if (!isInside) head = node.refName === undefined ? undefined : node
    return head
  })
  return heads.map((own, index) => {
    const isFirst = own !== heads[index - 1]
    const isLast = own !== heads[index + 1]
    if (!own || (isFirst && isLast)) return undefined
    if (isFirst) return 'first'
    return isLast ? 'last' : 'inner'
  })
}
