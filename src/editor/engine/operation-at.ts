import { isStandardMethod } from '../../openapi/path-item'
import { analyzeYamlLine } from './yaml/line-rules'
import type { LineSource } from './yaml/smart-enter'

/** No operation is longer. */
const farthest = 20_000

/** The keys that lead to a line, the innermost first. JSON tells them as well, if each member has its line. */
export function* keysAbove(lines: LineSource, line: number): Generator<string | undefined> {
  let limit = Number.POSITIVE_INFINITY
  for (let above = line; above > 0 && above > line - farthest && limit > 0; above--) {
    const { text, key, contentIndent } = analyzeYamlLine(lines.getLineContent(above))
    if (text === '' || contentIndent >= limit) continue
    limit = contentIndent
    yield key
  }
}

/** The operation that a line of a document belongs to. */
export function operationAt(lines: LineSource, line: number): { path: string; method: string } | undefined {
  let method: string | undefined
  for (const key of keysAbove(lines, line)) {
    if (key?.startsWith('/')) return method === undefined ? undefined : { path: key, method }
    method = isStandardMethod(key) ? key : undefined
  }
  return undefined
}
