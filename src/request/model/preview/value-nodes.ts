/*
 * Builds a tree of preview nodes from a parsed value, within limits on nodes, depth and length of
 * text. A loop over a stack of frames takes the place of recursion: the top frame is entered, its
 * children are added, and those with children of their own are pushed in turn. The limits object
 * is shared by all steps and changed on the way, as it holds the objects that are now open and
 * notes whether depth cut anything.
 */
import { WrittenNumber } from './json-text'
import { childId, childPath, markCut, type PreviewLimits, type PreviewNode, takeNode } from './preview-nodes'
import { clipText, jsonKind, scalarText } from './preview-text'

/**
 * The value stays beside its node because the node has only text, while the children and the check
 * for circles need the object itself.
 */
interface Frame {
  node: PreviewNode
  value: object
  entered: boolean
}

/** What JSON or YAML holds, as a tree. Where there is too much of it, the last entries of each list stay. */
export function valueNodes(value: unknown, label: string, limits: PreviewLimits): PreviewNode {
  // The root is counted too, but the answer is not looked at: there is a root even when no more
  // nodes are allowed.
  takeNode(limits)
  const root = nodeOf(value, { id: childId('', label, false), label, path: label, depth: 0 }, limits)
  const stack: Frame[] = []
  if (isContainer(root)) stack.push({ node: root, value: value as object, entered: false })
  for (let frame = stack.at(-1); frame; frame = stack.at(-1)) {
    const { node, value, entered } = frame
    // A frame comes to the top twice, and the second time all below it is done. Its value is then
    // released, so an object that stands in two neighbouring places is shown twice and not taken
    // for a circle.
    if (entered) {
      limits.active.delete(value)
      stack.pop()
    } else if (node.depth >= limits.maxDepth) {
      limits.truncatedByDepth = true
      markCut(node, 'depth')
      stack.pop()
    } else if (limits.active.has(value)) {
      // The object is still open further up, so entering it again would never end. The node
      // becomes a plain string without children.
      Object.assign(node, { kind: 'string', value: '[Circular]' })
      stack.pop()
    } else {
      limits.active.add(value)
      frame.entered = true
      addChildren(node, value, limits, stack)
    }
  }
  return root
}

/** Those that have children of their own go onto the stack, the first one last. */
function addChildren(node: PreviewNode, value: object, limits: PreviewLimits, stack: Frame[]): void {
  const isList = Array.isArray(value)
  const entries = Object.entries(value)
  const children: PreviewNode[] = []
  // Goes from the last entry to the first, so when the nodes run out it is the early ones that are
  // missing: with room for three of five, the third to the fifth stay.
  for (const [key, member] of entries.toReversed()) {
    if (!takeNode(limits)) break
    const place = {
      id: childId(node.id, key, isList),
      label: key,
      path: childPath(node.path, key, isList),
      depth: node.depth + 1,
    }
    const child = nodeOf(member, place, limits)
    children.push(child)
    if (isContainer(child)) stack.push({ node: child, value: member as object, entered: false })
  }
  // Puts the children back into the order of the value.
  if (children.length > 0) node.children = children.reverse()
  if (children.length < entries.length) markCut(node, 'nodes')
}

const isContainer = ({ kind }: PreviewNode): boolean => kind === 'object' || kind === 'array'

function nodeOf(
  value: unknown,
  place: Pick<PreviewNode, 'id' | 'label' | 'path' | 'depth'>,
  { maxScalarLength }: PreviewLimits,
): PreviewNode {
  // This has to be asked before jsonKind, as a WrittenNumber is an object and not a number to
  // JavaScript. Its source is shown, so the number keeps its spelling.
  const isNumber = value instanceof WrittenNumber
  const kind = isNumber ? 'number' : jsonKind(value)
  // Lists and objects get an empty text, since their children say what they hold.
  const text = isNumber ? value.source : kind === 'object' || kind === 'array' ? '' : scalarText(value)
  return { ...place, kind, value: clipText(text, maxScalarLength) }
}
