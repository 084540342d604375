import { asGivenInCode } from '../../openapi/secrets/stand-in'
import { withoutSecrets } from '../../openapi/secrets/without-secrets'
import { splitLines } from './lines'
import type { FileChange } from './records'

/** Source code as others may read it. Each line keeps its number, and a committed secret says that it is one. */
export const openSource = (source: string): string => withoutSecrets(source, [], asGivenInCode)

const linesOf = new WeakMap<FileChange, { before: string[]; after: string[] }>()

/** Of a file before and after its change; both are read once. */
export function openLinesOf(change: FileChange): { before: string[]; after: string[] } {
  let lines = linesOf.get(change)
  if (!lines) {
    lines = { before: splitLines(openSource(change.before)), after: splitLines(openSource(change.after)) }
    linesOf.set(change, lines)
  }
  return lines
}
