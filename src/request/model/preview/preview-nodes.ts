import { pointerTo } from '../../../openapi/json-pointer'
import type { previewKinds } from '../response-texts'
import { WrittenNumber } from './json-text'
import { jsonKind, scalarText } from './preview-text'
import type { XmlElement } from './xml-document'

/** One thing in a document. What it holds is read when somebody looks or searches there. */
export interface PreviewNode {
  up: PreviewNode | undefined
  /** 0 at the root. */
  depth: number
  /** A key, the place in a list, a tag, "@" and an attribute, "#text", or "..." where the tree ends. */
  label: string
  /** Unique among its neighbours. */
  key: string
  /** What it adds to the path of its parent. */
  step: string
  kind: keyof typeof previewKinds
  /** Of a scalar, as it was received. */
  value: string
  /** Absent where there is nothing to open. */
  content: object | undefined
  /** Once somebody has asked for those of its children. */
  id: string | undefined
  path: string | undefined
}

/** There may be millions: all have the same members in the same order, and nothing is copied. */
const nodeAt = (
  up: PreviewNode | undefined,
  label: string,
  key: string,
  step: string,
  kind: PreviewNode['kind'],
  value: string,
  content?: object,
): PreviewNode => ({
  up,
  depth: up ? up.depth + 1 : 0,
  label,
  key,
  step,
  kind,
  value,
  content,
  id: undefined,
  path: undefined,
})

/** Nobody reads further to the right than this, and a hostile body has no end. */
const deepest = 200

export function childrenOf(node: PreviewNode): PreviewNode[] {
  const { content, kind, depth } = node
  if (!content) return []
  if (depth >= deepest) return [endMark(node, 'Max depth reached')]
  if (kind === 'element') return partsOf(node, content as XmlElement)
  if (Array.isArray(content)) {
    return content.map((item, place) => valueNode(item, String(place), `[${place}]`, node))
  }
  return membersOf(content).map(([name, member]) => valueNode(member, name, `.${name}`, node))
}

const membersOf = (content: object): [string, unknown][] =>
  content instanceof Map ? [...content] : Object.entries(content)

export const endMark = (up: PreviewNode, reason: string): PreviewNode =>
  nodeAt(up, '...', '...', '.…', 'truncated', `[${reason}]`)

/** What JSON or YAML holds. */
export function valueNode(value: unknown, label: string, step = label, up?: PreviewNode): PreviewNode {
  if (value instanceof WrittenNumber) return nodeAt(up, label, label, step, 'number', value.source)
  const kind = jsonKind(value)
  if (kind !== 'object' && kind !== 'array') {
    return nodeAt(up, label, label, step, kind, scalarText(value))
  }
  const content = value as object
  // YAML can lead back to where it came from.
  if (holdsItself(content, up)) return nodeAt(up, label, label, step, 'string', '[Circular]')
  return nodeAt(up, label, label, step, kind, '', isEmpty(content) ? undefined : content)
}

function holdsItself(content: object, up?: PreviewNode): boolean {
  for (let above = up; above; above = above.up) if (above.content === content) return true
  return false
}

function isEmpty(content: object): boolean {
  if (Array.isArray(content)) return content.length === 0
  if (content instanceof Map) return content.size === 0
  for (const _ in content) return false
  return true
}

export function elementNode(element: XmlElement, key: string, step: string, up?: PreviewNode): PreviewNode {
  const holdsMore = element.attributes.size > 0 || element.children.some(isSeen)
  return nodeAt(up, element.tag, key, step, 'element', '', holdsMore ? element : undefined)
}

/** White space between elements only lays them out. */
const isSeen = (child: XmlElement | string): boolean => typeof child !== 'string' || child.trim() !== ''

function partsOf(up: PreviewNode, { attributes, children }: XmlElement): PreviewNode[] {
  const counts = new Map<string, number>()
  /** Which of the same name this is. */
  const ordinalOf = (name: string): number => {
    const ordinal = counts.get(name) ?? 0
    counts.set(name, ordinal + 1)
    return ordinal
  }
  return [
    ...[...attributes].map(([name, value]) => {
      const label = `@${name}`
      return nodeAt(up, label, label, `.${label}`, 'attribute', value)
    }),
    ...children.filter(isSeen).map((child) => {
      const label = typeof child === 'string' ? '#text' : child.tag
      const ordinal = ordinalOf(label)
      const [key, step] = [`${label}:${ordinal}`, `.${label}[${ordinal}]`]
      return typeof child === 'string'
        ? nodeAt(up, label, key, step, 'text', child)
        : elementNode(child, key, step, up)
    }),
  ]
}

/** Unique in its tree, and the same in that of the next answer: a JSON Pointer from the top. */
export function idOf(node: PreviewNode): string {
  const { up, key } = node
  if (up) up.id ??= idOf(up)
  return (up?.id ?? '') + pointerTo([key])
}

/** For people: "root.pets[0].name". */
export function pathOf({ up, step }: PreviewNode): string {
  if (up) up.path ??= pathOf(up)
  return (up?.path ?? '') + step
}

/** How much a branch holds, in what its reader would count. */
export function contentsOf(node: PreviewNode): [counted: PreviewCount, count: number][] {
  const { kind, content } = node
  if (!content) return []
  if (Array.isArray(content)) return [['items', content.length]]
  if (kind !== 'element')
    return [['keys', content instanceof Map ? content.size : Object.keys(content).length]]
  const { attributes, children } = content as XmlElement
  const seen = children.filter(isSeen)
  const texts = seen.filter((child) => typeof child === 'string').length
  const counts: [PreviewCount, number][] = [
    ['attributes', attributes.size],
    ['children', seen.length - texts],
    ['texts', texts],
  ]
  return counts.filter(([, count]) => count > 0)
}

export type PreviewCount = 'items' | 'keys' | 'attributes' | 'children' | 'texts'
