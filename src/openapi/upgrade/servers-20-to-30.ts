import type { JsonObject } from '../../base/record'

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
