import type { Entries, Entry } from './entry'
import { keyName } from './key-name'

const TAB = 9
const LINE_FEED = 10
const RETURN = 13
const SPACE = 32
const QUOTE = 34
const HASH = 35
const APOSTROPHE = 39
const COMMA = 44
const COLON = 58
const OPEN_LIST = 91
const BACKSLASH = 92
const CLOSE_LIST = 93
const OPEN_MAP = 123
const CLOSE_MAP = 125

const isBlank = (char: number): boolean =>
  char === SPACE || char === LINE_FEED || char === RETURN || char === TAB

/** The next character that is neither blank nor in a comment, or `end`. */
export function skipBlanks(text: string, pos: number, end: number): number {
  for (; pos < end; pos++) {
    const char = text.charCodeAt(pos)
    if (char === HASH) pos = lineEnd(text, pos) - 1
    else if (!isBlank(char)) return pos
  }
  return end
}

/** The offset of the next line feed, or the end of the text. */
export function lineEnd(text: string, pos: number): number {
  const end = text.indexOf('\n', pos)
  return end === -1 ? text.length : end
}

/** What may stand before a key or value without being part of it. */
const properties = /\?(?=\s)|[&!][^\s,[\]{}]*/y

/** After the quote or bracket that closes the one at `pos`. */
export function closingEnd(text: string, pos: number): number {
  const first = text.charCodeAt(pos)
  if (first === QUOTE) {
    for (;;) {
      pos = text.indexOf('"', pos + 1)
      if (pos === -1) return text.length
      let first = pos
      while (text.charCodeAt(first - 1) === BACKSLASH) first--
      if ((pos - first) % 2 === 0) return pos + 1
    }
  }
  if (first === APOSTROPHE) {
    do pos = text.indexOf("'", pos + 1) + 1
    while (pos > 0 && text.charCodeAt(pos) === APOSTROPHE)
    return pos || text.length
  }
  let depth = 0
  // A quote opens a string only where a value may begin: not in {note: it's}.
  let fresh = true
  while (pos < text.length) {
    const char = text.charCodeAt(pos)
    switch (char) {
      case SPACE:
      case LINE_FEED:
      case RETURN:
      case TAB:
        break
      case QUOTE:
      case APOSTROPHE:
        if (fresh) pos = closingEnd(text, pos) - 1
        fresh = false
        break
      case HASH:
        if (isBlank(text.charCodeAt(pos - 1))) pos = lineEnd(text, pos)
        break
      case OPEN_MAP:
      case OPEN_LIST:
        depth++
        fresh = true
        break
      case CLOSE_MAP:
      case CLOSE_LIST:
        if (--depth === 0) return pos + 1
        fresh = false
        break
      case COMMA:
      case COLON:
        fresh = true
        break
      default:
        // {? "a name" : !!str "a value"}
        properties.lastIndex = pos
        if (fresh && properties.test(text)) pos = properties.lastIndex - 1
        else fresh = false
    }
    pos++
  }
  return pos
}

/**
 * The same for a bracket of a JSON text, without reading all that lies between: in a text laid out in lines, it closes
 * on the next line that is indented like its own. Nothing when the lines that follow don't bear that out.
 */
function closingLineEnd(text: string, pos: number): number | undefined {
  if (!/^\r?\n/.test(text.slice(pos + 1, pos + 3))) return undefined
  const margin = /[ \t]*/y
  margin.lastIndex = text.lastIndexOf('\n', pos) + 1
  const indent = margin.exec(text)![0]
  const close = text.indexOf(`\n${indent}${text[pos] === '{' ? '}' : ']'}`, pos)
  const after = /(,?)\r?\n([ \t]*)["{}[\]]/y
  after.lastIndex = close + indent.length + 2
  const [, comma, next] = (close > 0 && after.exec(text)) || []
  const fits = comma ? next === indent : next !== undefined && next.length < indent.length
  return fits ? close + indent.length + 2 : undefined
}

/** After the last character of the key or value that begins at `start` inside brackets. */
function nodeEnd(text: string, start: number, isKey: boolean, trustsLines = false): number {
  const hasProperties = /[&!?]/.test(text.charAt(start))
  let end = start
  let closed = false
  for (let pos = start; pos < text.length; ) {
    const char = text.charCodeAt(pos)
    if (char === COMMA || char === CLOSE_MAP || char === CLOSE_LIST) break
    if (isBlank(char)) {
      pos = skipBlanks(text, pos, text.length)
      continue
    }
    // {a:1} holds one plain "a:1", {"a":1} a member.
    if (isKey && char === COLON && (closed || /[\s,[\]{}]/.test(text.charAt(pos + 1)))) break
    const opens = pos === start || (hasProperties && isBlank(text.charCodeAt(pos - 1)))
    closed = char === OPEN_MAP || char === OPEN_LIST || (opens && (char === QUOTE || char === APOSTROPHE))
    if (closed) {
      const bracket = char === OPEN_MAP || char === OPEN_LIST
      pos = (trustsLines && bracket && closingLineEnd(text, pos)) || closingEnd(text, pos)
    } else pos++
    end = pos
  }
  return end
}

/**
 * The entries of the brackets that open at `open`. Nothing when a member has no value of its own, as in {a}.
 *
 * @param trustsLines for JSON: much faster, but a text with misleading indentation gives wrong entries
 */
export function readFlow(text: string, open: number, trustsLines: boolean): Entries | undefined {
  const kind = text.charCodeAt(open) === OPEN_MAP ? 'map' : 'list'
  const entries: Entry[] = []
  for (let pos = open + 1; ; ) {
    const start = skipBlanks(text, pos, text.length)
    if (start === text.length) return undefined
    const char = text.charCodeAt(start)
    if (char === CLOSE_MAP || char === CLOSE_LIST) return { kind, entries }
    if (char === COMMA) {
      pos = start + 1
      continue
    }
    const entry: Entry = { start, value: start, end: start }
    if (kind === 'map') {
      const keyEnd = nodeEnd(text, start, true)
      const colon = skipBlanks(text, keyEnd, text.length)
      if (text.charCodeAt(colon) !== COLON) return undefined
      entry.key = keyName(text.slice(start, keyEnd).replace(/^\?\s+/, ''))
      entry.value = colon + 1
    }
    const content = skipBlanks(text, entry.value, text.length)
    entry.end = Math.max(entry.value, nodeEnd(text, content, false, trustsLines))
    if (entry.end === content) entry.end = entry.value
    entries.push(entry)
    pos = entry.end
  }
}
