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

/** The operation that a request from elsewhere names by its method and its address. */
export function namedOperation(
  document: OpenApiDocument,
  { url, method }: { url: string; method: string },
  servers: readonly ServerRow[],
): EndpointLocation | undefined {
  const server = serverOf(url, servers)
  if (!server && servers.length > 0 && !ownMachine.test(url)) return undefined
  const address = server ? relativeRequestPath(url, server.url) : (splitUrl(url)?.path ?? url)
  const place = {
    path: pathOfDocument(document, address.replace(/[?#].*$/s, '') || '/'),
    method: method.toLowerCase(),
  }
  return findOperation(document, place) && place
}
