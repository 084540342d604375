import { isStandardMethod } from '../../openapi/path-item'
import { analyzeYamlLine } from './yaml/line-rules'
import type { LineSource } from './yaml/smart-enter'

/** No operation is longer. */
const farthest = 20_000

/** The operation that a line of a document belongs to. JSON tells it as well, if each member has its line. */
export function operationAt(lines: LineSource, line: number): { path: string; method: string } | undefined {
  let limit = Number.POSITIVE_INFINITY
  let method: string | undefined
  for (let above = line; above > 0 && above > line - farthest && limit > 0; above--) {
    const { text, key, contentIndent } = analyzeYamlLine(lines.getLineContent(above))
    if (text === '' || contentIndent >= limit) continue
    limit = contentIndent
    if (key?.startsWith('/')) return method === undefined ? undefined : { path: key, method }
    method = isStandardMethod(key) ? key : undefined
  }
  return undefined
}
