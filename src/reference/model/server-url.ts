import { isRecord } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { followLocalRef } from './local-reference'
import type { ReferenceOperation } from './operations'

/** The URL with its variables at their defaults; one without a default stays in braces. */
export function expandServerUrl(url: string, variables: unknown): string {
  if (!isRecord(variables)) return url
  return url.replace(/\{([^}]+)\}/g, (placeholder, name: string) => {
    const value = ownMember(ownMember(variables, name), 'default')
    return typeof value === 'string' ? value : placeholder
  })
}

/** The URLs of a `servers` list. */
export const serverUrls = (servers: unknown): string[] =>
  (Array.isArray(servers) ? servers : []).flatMap((server) =>
    isRecord(server) && typeof server.url === 'string' ? [expandServerUrl(server.url, server.variables)] : [],
  )

/** Where the operation is called when not at the document's servers. */
export function ownServerUrl(
  document: OpenApiDocument,
  { raw, path }: ReferenceOperation,
): string | undefined {
  const pathItem = followLocalRef(document, document.paths?.[path])
  return serverUrls(raw.servers ?? ownMember(pathItem, 'servers'))[0]
}
