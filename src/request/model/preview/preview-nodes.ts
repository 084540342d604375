import type { previewKinds } from '../response-texts'

/** Where a node stands in its tree. */
interface PlacedNode {
  /** Unique in its tree. */
  id: string
  /** 0 at the root. */
  depth: number
  children?: readonly PlacedNode[]
}

export interface PreviewNode extends PlacedNode {
  /** A key, the place in a list, a tag, "@" and an attribute, "#text", or "..." where a limit has cut the tree. */
  label: string
  /** For people: "pets[0].name". */
  path: string
  kind: keyof typeof previewKinds
  /** Of a scalar, cut when it is long. */
  value: string
  children?: PreviewNode[]
}

/** How much of a body a preview takes in, and whether that was all of it. */
export interface PreviewLimits {
  maxDepth: number
  maxNodes: number
  maxScalarLength: number
  nodeCount: number
  truncatedByDepth: boolean
  truncatedByNodes: boolean
  /** The objects between the root and the value being read: one that is met again holds itself. */
  active: WeakSet<object>
}

export const previewLimits = ({
  maxDepth = Number.POSITIVE_INFINITY,
  maxNodes = Number.POSITIVE_INFINITY,
  maxScalarLength = 400,
}: Partial<Pick<PreviewLimits, 'maxDepth' | 'maxNodes' | 'maxScalarLength'>> = {}): PreviewLimits => ({
  maxDepth: Math.max(0, maxDepth),
  maxNodes: Math.max(1, maxNodes),
  maxScalarLength: Math.max(0, maxScalarLength),
  nodeCount: 0,
  truncatedByDepth: false,
  truncatedByNodes: false,
  active: new WeakSet(),
})

/** Asked before each new node. */
export function takeNode(limits: PreviewLimits): boolean {
  if (limits.nodeCount >= limits.maxNodes) {
    limits.truncatedByNodes = true
    return false
  }
  limits.nodeCount++
  return true
}

/** Tells in the tree that there would be more of it. */
export function markCut(node: PreviewNode, reason: 'depth' | 'nodes'): void {
  const id = `${node.id}/${reason}`
  node.children ??= []
  if (node.children.some((child) => child.id === id)) return
  const [path, value] =
    reason === 'depth' ? ['__maxDepth', '[Max depth reached]'] : ['__maxNodes', '[Node limit reached]']
  const place = { id, path: `${node.path}.${path}`, depth: node.depth + 1 }
  node.children.push({ ...place, label: '...', kind: 'truncated', value })
}

export function childPath(parent: string, key: string | number, isIndex: boolean): string {
  if (!parent) return String(key)
  return isIndex ? `${parent}[${key}]` : `${parent}.${key}`
}

export function childId(parent: string, key: string | number, isIndex: boolean): string {
  const segment = encodeURIComponent(`${isIndex ? 'i' : 'k'}:${key}`)
  return parent ? `${parent}/${segment}` : segment
}

/** Each node before its children. Without recursion: a hostile body is deeper than any call stack. */
export function* nodesBeforeChildren<Node extends PlacedNode>(nodes: readonly Node[]): Generator<Node> {
  const waiting = nodes.toReversed()
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    yield node
    if (node.children) for (const child of node.children.toReversed()) waiting.push(child as Node)
  }
}

export function countNodes(nodes: readonly PlacedNode[]): number {
  let count = 0
  for (const _ of nodesBeforeChildren(nodes)) count++
  return count
}

/** The nodes that can be opened, down to a depth. */
export const expandableIds = (nodes: readonly PlacedNode[], maxDepth = Number.POSITIVE_INFINITY): string[] =>
  [...nodesBeforeChildren(nodes)]
    .filter(({ depth, children }) => children?.length && depth < maxDepth)
    .map(({ id }) => id)
