import { publicSource } from '../../openapi/secrets/public-source'
import { splitLines } from './lines'
import type { FileChange } from './records'

const linesOf = new WeakMap<FileChange, { before: string[]; after: string[] }>()

/** Of a file before and after its change; both are read once. */
export function openLinesOf(change: FileChange): { before: string[]; after: string[] } {
  let lines = linesOf.get(change)
  if (!lines) {
    lines = {
      before: splitLines(publicSource(change.before, change.path)),
      after: splitLines(publicSource(change.after, change.path)),
    }
    linesOf.set(change, lines)
  }
  return lines
}
