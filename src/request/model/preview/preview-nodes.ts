/** As far as the walks below read a node of the preview. */
export interface PreviewNodeShape {
  /** Unique in its tree. */
  id: string
  /** 0 at the root. */
  depth: number
  children?: readonly PreviewNodeShape[]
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

export function childPath(parent: string, key: string | number, isIndex: boolean): string {
  if (!parent) return String(key)
  return isIndex ? `${parent}[${key}]` : `${parent}.${key}`
}

export function childId(parent: string, key: string | number, isIndex: boolean): string {
  const segment = encodeURIComponent(`${isIndex ? 'i' : 'k'}:${key}`)
  return parent ? `${parent}/${segment}` : segment
}

/** Each node before its children. Without recursion: a hostile body is deeper than any call stack. */
function* walk(nodes: readonly PreviewNodeShape[]): Generator<PreviewNodeShape> {
  const waiting = nodes.toReversed()
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    yield node
    if (node.children) for (const child of node.children.toReversed()) waiting.push(child)
  }
}

export function countNodes(nodes: readonly PreviewNodeShape[]): number {
  let count = 0
  for (const _ of walk(nodes)) count++
  return count
}

/** The nodes that can be opened, down to a depth. */
export const expandableIds = (
  nodes: readonly PreviewNodeShape[],
  maxDepth = Number.POSITIVE_INFINITY,
): string[] =>
  [...walk(nodes)].filter(({ depth, children }) => children?.length && depth < maxDepth).map(({ id }) => id)
