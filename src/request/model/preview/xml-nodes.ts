import { childId, markCut, type PreviewLimits, type PreviewNode, takeNode } from './preview-nodes'
import { clipText } from './preview-text'
import type { XmlElement } from './xml-document'

interface Frame {
  node: PreviewNode
  element: XmlElement
  /** Of the element's children. */
  next: number
  texts: number
  /** How often each tag has occurred. */
  tags: Map<string, number>
}

export function xmlNodes(elements: readonly XmlElement[], limits: PreviewLimits): PreviewNode[] {
  const roots: PreviewNode[] = []
  for (const [index, element] of elements.entries()) {
    if (!takeNode(limits)) break
    const { tag } = element
    const path = elements.length > 1 ? `${tag}[${index}]` : tag
    const root = elementNode(tag, childId('', `${tag}:${index}`, false), path, 0)
    roots.push(root)
    addContent(root, element, limits)
  }
  return roots
}

const elementNode = (label: string, id: string, path: string, depth: number): PreviewNode => ({
  id,
  label,
  path,
  kind: 'element',
  value: '',
  depth,
})

function addContent(root: PreviewNode, rootElement: XmlElement, limits: PreviewLimits): void {
  const stack = enter(root, rootElement, limits)
  for (let frame = stack.at(-1); frame; frame = stack.at(-1)) {
    const { node, element } = frame
    const child = element.children[frame.next++]
    if (limits.truncatedByNodes) {
      markCut(node, 'nodes')
      stack.pop()
    } else if (child === undefined) stack.pop()
    else if (!takeNode(limits)) {
      // Every element that is still open learns of it, one after the other.
    } else if (typeof child === 'string') addText(frame, child, limits)
    else {
      const ordinal = frame.tags.get(child.tag) ?? 0
      frame.tags.set(child.tag, ordinal + 1)
      const added = elementNode(
        child.tag,
        childId(node.id, `${child.tag}:${ordinal}`, false),
        `${node.path}.${child.tag}[${ordinal}]`,
        node.depth + 1,
      )
      addChild(node, added)
      stack.push(...enter(added, child, limits))
    }
  }
}

function enter(node: PreviewNode, element: XmlElement, limits: PreviewLimits): Frame[] {
  if (node.depth >= limits.maxDepth) {
    limits.truncatedByDepth = true
    markCut(node, 'depth')
    return []
  }
  for (const [name, value] of element.attributes) {
    if (!takeNode(limits)) break
    addChild(node, {
      id: childId(node.id, `@${name}`, false),
      label: `@${name}`,
      path: `${node.path}.@${name}`,
      kind: 'attribute',
      value: clipText(value, limits.maxScalarLength),
      depth: node.depth + 1,
    })
  }
  return [{ node, element, next: 0, texts: 0, tags: new Map() }]
}

function addText(frame: Frame, text: string, { maxScalarLength }: PreviewLimits): void {
  const { node } = frame
  const value = clipText(text, maxScalarLength)
  if (!value.trim()) return
  const place = frame.texts++
  addChild(node, {
    id: childId(node.id, `#text:${place}`, false),
    label: '#text',
    path: `${node.path}.#text[${place}]`,
    kind: 'text',
    value,
    depth: node.depth + 1,
  })
}

function addChild(node: PreviewNode, child: PreviewNode): void {
  node.children ??= []
  node.children.push(child)
}
