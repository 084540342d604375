import { isRecord, listOf, recordOf, textOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { findOperation, ownServers } from '../../openapi/reading/operations'
import type { ReferenceOperation } from './operations'

/** The URL with its variables at their defaults; one without a default stays in braces. */
export function expandServerUrl(url: string, variables: unknown): string {
  if (!isRecord(variables)) return url
  return url.replace(/\{([^}]+)\}/g, (placeholder, name: string) => {
    const value = ownMember(ownMember(variables, name), 'default')
    return typeof value === 'string' ? value : placeholder
  })
}

const mostUrls = 50

/** The URL for every value that its variables may have, that of their defaults first. */
function allServerUrls(url: string, variables: unknown): string[] {
  const choices = Object.entries(recordOf(variables)).filter(([name]) => url.includes(`{${name}}`))
  let urls = [recordOf(variables)]
  for (const [name, variable] of choices) {
    const { enum: values, default: usual } = recordOf(variable)
    const others = listOf(values).filter((value) => value !== usual)
    urls = urls.flatMap((each) => [
      each,
      ...others.map((value) => ({ ...each, [name]: { default: textOf(value) } })),
    ])
  }
  return urls.slice(0, mostUrls).map((each) => expandServerUrl(url, each))
}

/** The URLs of a `servers` list. */
export const serverUrls = (servers: unknown): string[] =>
  (Array.isArray(servers) ? servers : []).flatMap((server) =>
    isRecord(server) && typeof server.url === 'string' ? allServerUrls(server.url, server.variables) : [],
  )

/** Where the operation is called when not at the document's servers. */
export function ownServerUrl(document: OpenApiDocument, operation: ReferenceOperation): string | undefined {
  const found = findOperation(document, operation)
  return found && serverUrls(ownServers(found))[0]
}
