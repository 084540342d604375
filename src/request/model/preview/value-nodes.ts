import { WrittenNumber } from './json-text'
import { childId, childPath, markCut, type PreviewLimits, type PreviewNode, takeNode } from './preview-nodes'
import { clipText, jsonKind, scalarText } from './preview-text'

interface Frame {
  node: PreviewNode
  value: object
  entered: boolean
}

/** What JSON or YAML holds, as a tree. Where there is too much of it, the last entries of each list stay. */
export function valueNodes(value: unknown, label: string, limits: PreviewLimits): PreviewNode {
  takeNode(limits)
  const root = nodeOf(value, { id: childId('', label, false), label, path: label, depth: 0 }, limits)
  const stack = frameOf(root, value)
  for (let frame = stack.at(-1); frame; frame = stack.at(-1)) {
    const { node, value, entered } = frame
    if (entered) {
      limits.active.delete(value)
      stack.pop()
    } else if (node.depth >= limits.maxDepth) {
      limits.truncatedByDepth = true
      markCut(node, 'depth')
      stack.pop()
    } else if (limits.active.has(value)) {
      Object.assign(node, { kind: 'string', value: '[Circular]' })
      stack.pop()
    } else {
      limits.active.add(value)
      frame.entered = true
      stack.push(...childrenOf(node, value, limits))
    }
  }
  return root
}

/** Adds the children; answers those that have children of their own, the first one last. */
function childrenOf(node: PreviewNode, value: object, limits: PreviewLimits): Frame[] {
  const isList = Array.isArray(value)
  const children: PreviewNode[] = []
  const frames: Frame[] = []
  for (const [key, member] of Object.entries(value).reverse()) {
    if (!takeNode(limits)) break
    const place = {
      id: childId(node.id, key, isList),
      label: key,
      path: childPath(node.path, key, isList),
      depth: node.depth + 1,
    }
    const child = nodeOf(member, place, limits)
    children.push(child)
    frames.push(...frameOf(child, member))
  }
  const isCut = children.length < Object.keys(value).length
  if (children.length > 0) node.children = children.reverse()
  if (isCut) markCut(node, 'nodes')
  return frames
}

const isContainer = ({ kind }: PreviewNode): boolean => kind === 'object' || kind === 'array'

const frameOf = (node: PreviewNode, value: unknown): Frame[] =>
  isContainer(node) ? [{ node, value: value as object, entered: false }] : []

function nodeOf(
  value: unknown,
  place: Pick<PreviewNode, 'id' | 'label' | 'path' | 'depth'>,
  { maxScalarLength }: PreviewLimits,
): PreviewNode {
  const isNumber = value instanceof WrittenNumber
  const kind = isNumber ? 'number' : jsonKind(value)
  const text = isNumber ? value.source : kind === 'object' || kind === 'array' ? '' : scalarText(value)
  return { ...place, kind, value: clipText(text, maxScalarLength) }
}
