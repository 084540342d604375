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
  target: TextRange
}

const reference = /(\$ref["']?\s*:\s*["']?)#([^"'\s,}]*)/g

/** Where the reference at the cursor leads within its document. */
export function followReference({ text, mode, cursor }: FollowRequest): ReferencePlaces | null {
  if (mode === 'javascript') return null
  const lines = new TextLines(text)
  const start = lines.offsetAt({ line: cursor.line, column: 1 })
  const [line = ''] = /.*/.exec(text.slice(start, start + 10_000)) ?? []
  for (const { 0: whole, 1: key = '', 2: fragment = '', index } of line.matchAll(reference)) {
    const column = index + key.length + 1
    const endColumn = index + whole.length + 1
    // Also from its name, and from behind the quote, where the cursor stands once it is written.
    if (cursor.column <= index || cursor.column > endColumn + 1) continue
    const target = findKey(text, notationOf(text, mode), fragmentKeys(fragment))
    return target
      ? { reference: { line: cursor.line, column, endLine: cursor.line, endColumn }, target }
      : null
  }
  return null
}
