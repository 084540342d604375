/*
 * Has the host convert a curl command or a Postman export into a document, with the number of
 * requests and any warnings. The caller must name the kind; it isn't derived from the text here.
 */
import type { KeptBeside } from '../../openapi/import/convert-source'
import type { Answer, Opaque } from '../answers'
import { operationsOver } from '../invoker'
import type { Line } from '../line'

export interface ImportRequests {
  'import:convert': (ask: { kind: 'curl' | 'postman'; text: string }) => Answer<{
    document: Opaque
    requestCount: number
    warnings: string[]
    beside: KeptBeside
  }>
}

export function importApi(line: Line) {
  const { invoker } = operationsOver<ImportRequests>(line)
  return {
    convert: invoker('import:convert', (kind: 'curl' | 'postman', text: string) => ({ kind, text })),
  }
}
