/*
 * Lists the HTTP operations of a document whose mocked answer can be overridden: those with a
 * documented response that isn't streamed. An operation without `x-protocol` counts as HTTP.
 */
import { documentedResponse, isStreamedMedia } from '../../openapi/documented-response'
import { formatOperationRef } from '../../openapi/operation-ref'
import { endpointsOf } from '../../openapi/reading/operations'

/** An operation whose answer the user may change for a mock. */
export interface MockableRoute {
  /** "METHOD /path". */
  key: string
  method: string
  path: string
  /** The documented one. */
  status: number
}

export function mockableRoutes(document: unknown): MockableRoute[] {
  return endpointsOf(document).flatMap(({ path, method: name, operation }) => {
    const { 'x-protocol': protocol = 'http' } = operation
    const response = documentedResponse(operation, document)
    if (protocol !== 'http' || !response || isStreamedMedia(response.media)) return []
    const method = name.toUpperCase()
    // The upper-cased `method` goes into both fields, so `get` on `/pets` gives the key `GET
    // /pets`.
    return [{ key: formatOperationRef(method, path), method, path, status: response.status }]
  })
}
