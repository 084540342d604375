import { visit } from 'jsonc-parser'
import { notationOf } from './editor-mode'
import { locate } from './locate'
import type { Position, TextRange } from './text-range'
import { analyzeYamlLine, indentationOf } from './yaml/line-rules'

export interface FindKeyRequest {
  text: string
  mode: 'json' | 'yaml'
  path: string[]
}

/** Where the key or list item at a path stands, or else the last key on the way to it. */
export function findNearestKey({ text, mode, path }: FindKeyRequest): TextRange | null {
  const [exact] = locate({ text, paths: [path] })
  if (exact) return exact
  for (let length = path.length; length > 0; length--) {
    const range = findKey(text, notationOf(text, mode), path.slice(0, length))
    if (range) return range
  }
  return null
}

/** Where the key at a path of keys stands. Reads no further than that, and needs no model of the whole text. */
export const findKey = (text: string, notation: 'json' | 'yaml', path: string[]): TextRange | undefined =>
  path.length === 0 ? undefined : notation === 'json' ? findJsonKey(text, path) : findYamlKey(text, path)

const onLine = ({ line, column }: Position, length: number): TextRange => ({
  line,
  column,
  endLine: line,
  endColumn: column + length,
})

function findJsonKey(text: string, path: string[]): TextRange | undefined {
  /** How many objects and lists are open, and how many keys of the path are found. */
  let depth = 0
  let matched = 0
  let range: TextRange | undefined
  const open = () => void depth++
  const close = () => void depth--
  try {
    visit(text, {
      onObjectBegin: open,
      onArrayBegin: open,
      onObjectEnd: close,
      onArrayEnd: close,
      onObjectProperty(key, _offset, length, line, character) {
        // Back beside a key that was found, the rest of the path is not in it.
        if (depth <= matched) throw new Error('missing')
        if (depth > matched + 1 || key !== path[matched]) return
        if (++matched < path.length) return
        range = onLine({ line: line + 1, column: character + 1 }, length)
        throw new Error('found')
      },
    })
  } catch {
    // The only way to end a visit early; so do thousands of brackets within each other.
  }
  return range
}

function findYamlKey(text: string, path: string[]): TextRange | undefined {
  let matched = 0
  /** Where the keys stand that may match; told by the first of them. */
  let column: number | undefined
  let outer = -1
  let line = 0
  for (const { 0: raw } of text.matchAll(/[^\r\n]*(?:\r\n|\r|\n|$)/g)) {
    line++
    const indent = indentationOf(raw)
    if (column !== undefined && indent > column) continue
    if (/^[#\r\n]?$/.test(raw[indent] ?? '')) continue
    if (indent <= outer) return undefined
    column ??= indent
    const { key, contentIndent } = analyzeYamlLine(raw)
    if (key !== path[matched] || contentIndent !== column) continue
    if (++matched === path.length) return onLine({ line, column: column + 1 }, path[matched - 1]!.length)
    outer = column
    column = undefined
  }
  return undefined
}
