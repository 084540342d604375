import { isRecord } from '../../base/record'
import { documentedResponse, isStreamedMedia } from '../../openapi/documented-response'
import { formatOperationRef } from '../../openapi/operation-ref'
import { listOperations } from '../../openapi/path-item'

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
  const paths = isRecord(document) && isRecord(document.paths) ? document.paths : {}
  return Object.entries(paths).flatMap(([path, item]) =>
    path.startsWith('/')
      ? listOperations(item).flatMap(([name, operation]) => {
          const { 'x-protocol': protocol = 'http' } = operation
          const response = documentedResponse(operation, document)
          if (protocol !== 'http' || !response || isStreamedMedia(response.media)) return []
          const method = name.toUpperCase()
          return [{ key: formatOperationRef(method, path), method, path, status: response.status }]
        })
      : [],
  )
}
