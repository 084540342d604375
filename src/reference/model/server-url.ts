import { listOf, recordOf, textOf } from '../../base/record'
import type { OpenApiDocument, Server } from '../../openapi/document'
import { findOperation, ownServers } from '../../openapi/reading/operations'
import { serverAddress, serversOf } from '../../openapi/reading/servers'
import type { ReferenceOperation } from './operations'

const mostUrls = 50

/** The address for every value that its variables may have, that of their defaults first. */
function addressesOf(document: OpenApiDocument, server: Server): string[] {
  let all: Record<string, string>[] = [{}]
  for (const [name, variable] of Object.entries(recordOf(server.variables))) {
    const { enum: values, default: usual } = recordOf(variable)
    const others = listOf(values).filter((value) => value !== usual)
    all = all.flatMap((each) => [each, ...others.map((value) => ({ ...each, [name]: textOf(value) }))])
  }
  return [...new Set(all.slice(0, mostUrls).map((values) => serverAddress(document, server, values)))]
}

/** The addresses at which the API can be called. */
export const serverUrls = (document: OpenApiDocument): string[] =>
  serversOf(document).flatMap(({ server }) => addressesOf(document, server))

/** Where the operation is called when not at the document's servers. */
export function ownServerUrl(document: OpenApiDocument, operation: ReferenceOperation): string | undefined {
  const found = findOperation(document, operation)
  return found && ownServers(found) && serversOf(document, found)[0]?.url
}
