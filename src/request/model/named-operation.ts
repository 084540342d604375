import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { pathOfDocument } from '../../openapi/path-of-document'
import { findOperation } from '../../openapi/reading/operations'
import { splitUrl } from '../../openapi/server-url'
import { relativeRequestPath } from './request-url'
import { serverOf } from './sending/request-server'
import type { ServerRow } from './server-rows'

/** On one's own machine any port may be the API. */
const ownMachine = /^https?:\/\/(?:localhost|127(?:\.\d+){3}|\[::1\])(?=[:/?#]|$)/i

/** What stands before the paths of an API where its document doesn't say so. */
const usualBase = /^(?:\/(?:api|rest|v\d+(?:\.\d+)*))+(?=\/|$)/i

/** The operation that a request from elsewhere names by its method and its address. */
export function namedOperation(
  document: OpenApiDocument,
  { url, method }: { url: string; method: string },
  servers: readonly ServerRow[],
): EndpointLocation | undefined {
  const server = serverOf(url, servers)
  if (!server && servers.length > 0 && !ownMachine.test(url)) return undefined
  const { origin = '', path = url } = splitUrl(url) ?? {}
  // A copy on one's own machine lies where the document's server does, or somewhere else.
  const paths = server
    ? [relativeRequestPath(url, server.url)]
    : [
        path,
        ...servers.map((other) =>
          relativeRequestPath(origin + path, origin + (splitUrl(other.url)?.path ?? '')),
        ),
        path.replace(usualBase, ''),
      ]
  return paths
    .map((each) => ({
      path: pathOfDocument(document, each.replace(/[?#].*$/s, '') || '/'),
      method: method.toLowerCase(),
    }))
    .find((place) => findOperation(document, place))
}
