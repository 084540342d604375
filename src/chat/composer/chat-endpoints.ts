/*
 * Reduces the operations that endpointsOf finds in a document to method, path and summary, which
 * may be missing, keeping their order.
 */
import type { OpenApiDocument } from '../../openapi/document'
import { endpointsOf } from '../../openapi/reading/operations'

/** An operation that a message can be about. */
export interface ChatEndpoint {
  method: string
  path: string
  summary?: string
}

export const chatEndpoints = (document: OpenApiDocument | null): ChatEndpoint[] =>
  endpointsOf(document).map(({ method, path, operation: { summary } }) => ({ method, path, summary }))
