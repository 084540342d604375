import { isRecord, type JsonObject } from '../../base/record'
import type { OpenApiDocument, Server } from '../document'

/**
 * The servers that host, base path and schemes of a 2.0 document describe. Without schemes the document's own address
 * would decide; a file has none, so https does. None when the document leaves everything to where it is served.
 */
export function serversOf({ host, basePath }: JsonObject, schemes: unknown): JsonObject[] | undefined {
  const path = typeof basePath === 'string' ? basePath.replace(/\/$/, '') : ''
  if (typeof host !== 'string') return path ? [{ url: path }] : undefined
  const named = Array.isArray(schemes) && schemes.length > 0 ? schemes : ['https']
  return named.map((scheme) => ({ url: `${scheme}://${host}${path}` }))
}

/** The servers of a document of any version. */
export function documentServers(document: OpenApiDocument): Server[] {
  if (document.swagger) return serversOf(document, document.schemes) ?? []
  return Array.isArray(document.servers) ? document.servers.filter(isRecord) : []
}
