import { decodeXmlEntities, readXmlName } from './xml-text'

export interface XmlElement {
  tag: string
  attributes: Map<string, string>
  /** A text stands for itself. */
  children: (XmlElement | string)[]
}

/** Reads XML as far as data needs it. Documents that declare entities are refused: a few lines can stand for gigabytes. */
export function parseXmlDocument(text: string): XmlElement[] {
  const roots: XmlElement[] = []
  const open: XmlElement[] = []
  let at = 0

  const startsWith = (start: string) => text.slice(at, at + start.length).toUpperCase() === start
  const spaces = /\s*/y
  const skipSpaces = () => {
    spaces.lastIndex = at
    spaces.exec(text)
    at = spaces.lastIndex
  }
  /** What stands before the next such end, which is skipped, too. */
  const upTo = (end: string, problem: string): string => {
    const found = text.indexOf(end, at)
    if (found < 0) throw new Error(problem)
    const passed = text.slice(at, found)
    at = found + end.length
    return passed
  }
  const name = (): string => {
    const read = readXmlName(text, at)
    at = read.end
    return read.name
  }

  function readAttributes(): { attributes: Map<string, string>; closesItself: boolean } {
    const attributes = new Map<string, string>()
    for (;;) {
      skipSpaces()
      if (at >= text.length) throw new Error('Malformed XML: unexpected end while parsing attributes')
      const closesItself = startsWith('/>')
      if (closesItself || text[at] === '>') {
        at += closesItself ? 2 : 1
        return { attributes, closesItself }
      }
      const attribute = name()
      skipSpaces()
      if (text[at++] !== '=') throw new Error(`Malformed XML attribute on "${attribute}"`)
      skipSpaces()
      const quote = text[at++]
      if (quote !== '"' && quote !== "'") throw new Error(`Malformed XML attribute value on "${attribute}"`)
      const value = upTo(quote, `Unterminated XML attribute value on "${attribute}"`)
      attributes.set(attribute, decodeXmlEntities(value))
    }
  }

  function readTag() {
    at++
    const tag = name()
    const { attributes, closesItself } = readAttributes()
    const element: XmlElement = { tag, attributes, children: [] }
    const siblings = open.at(-1)?.children ?? roots
    siblings.push(element)
    if (!closesItself) open.push(element)
  }

  function readClosingTag() {
    at += 2
    const tag = name()
    skipSpaces()
    if (text[at++] !== '>') throw new Error('Malformed XML closing tag')
    const element = open.pop()
    if (!element) throw new Error(`Malformed XML: unexpected closing tag </${tag}>`)
    if (element.tag !== tag) {
      throw new Error(`Malformed XML: closing tag mismatch, expected </${element.tag}> but got </${tag}>`)
    }
  }

  function addText(content: string) {
    const parent = open.at(-1)
    if (parent) {
      if (content) parent.children.push(content)
    } else if (content.trim()) throw new Error('Malformed XML: text outside root element')
  }

  while (at < text.length) {
    if (text[at] !== '<') {
      const next = text.indexOf('<', at)
      const end = next < 0 ? text.length : next
      addText(decodeXmlEntities(text.slice(at, end)))
      at = end
    } else if (startsWith('<!--')) {
      at += 4
      upTo('-->', 'Malformed XML: unclosed comment')
    } else if (startsWith('<![CDATA[')) {
      at += 9
      addText(upTo(']]>', 'Malformed XML: unclosed CDATA'))
    } else if (startsWith('<?')) upTo('?>', 'Malformed XML: unclosed processing instruction')
    else if (startsWith('<!DOCTYPE')) {
      throw new Error('DOCTYPE declarations are not supported for security reasons')
    } else if (startsWith('<!ENTITY')) throw new Error('ENTITY declarations are not supported')
    else if (startsWith('<!')) throw new Error('Unsupported XML declaration')
    else if (startsWith('</')) readClosingTag()
    else readTag()
  }
  const unclosed = open.at(-1)
  if (unclosed) throw new Error(`Malformed XML: unclosed tag <${unclosed.tag}>`)
  if (roots.length === 0) throw new Error('No XML elements found')
  return roots
}
