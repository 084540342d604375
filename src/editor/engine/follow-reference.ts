import { fragmentKeys } from '../../openapi/json-pointer'
import { type EditorMode, notationOf } from './editor-mode'
import { findKey } from './find-key'
import { TextLines } from './text-lines'
import type { Position, TextRange } from './text-range'

export interface FollowRequest {
  text: string
  mode: EditorMode
  cursor: Position
}

export interface ReferencePlaces {
  reference: TextRange
  /** Where it leads within its document. */
  target?: TextRange
  /** Another file, as it is written, with the place in it. */
  outer?: string
}

const reference = /(\$ref["']?\s*:\s*["']?)([^"'\s,}]+)/g

/** Where the reference at the cursor leads. */
export function followReference({ text, mode, cursor }: FollowRequest): ReferencePlaces | null {
  if (mode === 'javascript') return null
  const lines = new TextLines(text)
  const start = lines.offsetAt({ line: cursor.line, column: 1 })
  const [line = ''] = /.*/.exec(text.slice(start, start + 10_000)) ?? []
  for (const { 0: whole, 1: key = '', 2: address = '', index } of line.matchAll(reference)) {
    const column = index + key.length + 1
    const endColumn = index + whole.length + 1
    // Also from its name, and from behind the quote, where the cursor stands once it is written.
    if (cursor.column <= index || cursor.column > endColumn + 1) continue
    const range = { line: cursor.line, column, endLine: cursor.line, endColumn }
    if (!address.startsWith('#')) return { reference: range, outer: address }
    const target = findKey(text, notationOf(text, mode), fragmentKeys(address.slice(1)))
    return target ? { reference: range, target } : null
  }
  return null
}
