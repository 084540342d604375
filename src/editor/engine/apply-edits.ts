import type { TextEdit } from './text-range'

/** The edits must be in order and apart from each other. */
export function applyEdits(text: string, edits: TextEdit[]): string {
  const parts: string[] = []
  let end = 0
  for (const { offset, length, content } of edits) {
    parts.push(text.slice(end, offset), content)
    end = offset + length
  }
  return parts.join('') + text.slice(end)
}
