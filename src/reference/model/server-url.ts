import { isRecord } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { findOperation, ownServers } from '../../openapi/operations-of'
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
export function ownServerUrl(document: OpenApiDocument, operation: ReferenceOperation): string | undefined {
  const found = findOperation(document, operation)
  return found && serverUrls(ownServers(found))[0]
}
