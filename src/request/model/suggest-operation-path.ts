import type { OpenApiDocument } from '../../openapi/document'
import { pathOfDocument } from '../../openapi/path-of-document'
import { isKey } from '../../openapi/secrets/made-up'
import { splitUrl } from '../../openapi/server-url'
import { relativeRequestPath } from './request-url'
import type { ScratchRequest } from './scratch-request'

/**
 * The path to propose when a quick request joins its document, and the server that goes with it.
 *
 * @param serverUrl the server that the request's session uses
 * @param document whose paths it may lead on from
 */
export function suggestOperationPath(
  { protocol, suggestedPath, request }: Pick<ScratchRequest, 'protocol' | 'suggestedPath' | 'request'>,
  serverUrl?: string,
  document: OpenApiDocument = {},
): { path: string; serverUrl?: string } {
  const { url } = request
  const isHttp = protocol === 'http' || protocol === 'sse'
  const [, below] = /^\s*\{\{\s*baseUrl\s*\}\}(\/[^?#]*)/.exec(url) ?? []
  if (isHttp && below) return { path: pathOfDocument(document, below) }
  const parts = protocol !== 'grpc' && URL.canParse(url) ? splitUrl(url) : undefined
  if (!parts || (serverUrl && !URL.canParse(serverUrl))) return { path: suggestedPath || '/new-request' }

  const relative = relativeRequestPath(url, serverUrl)
  const isOnServer = serverUrl !== undefined && relative !== url
  const written = isOnServer ? relative.replace(/[?#].*$/s, '') : parts.path
  // A path has parameters where a URL has variables.
  const path = written.replace(/\{(\{[^{}]+\})\}/g, '$1')
  // These have their address elsewhere, where a variable can stand for what lets its user in.
  if (!isHttp) return { path: path.replace(/\/([^/]+)/g, (part, word) => (isKey(word) ? '' : part)) || '/' }
  return {
    path: pathOfDocument(document, path),
    serverUrl: isOnServer ? serverUrl.replace(/\/$/, '') : new URL(url).origin,
  }
}
