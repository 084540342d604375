import type { OpenApiDocument } from '../document'

/** Where a server is whose address stands in a variable that nobody has explained. */
export const standInAddress = 'http://localhost'

/** The document with the addresses that have become known since, each by the name of its variable. */
export function withKnownAddresses(
  document: OpenApiDocument,
  addressOf: (name: string) => string | undefined,
): OpenApiDocument {
  if (!Array.isArray(document.servers)) return document
  const servers = document.servers.map((server) => {
    const name = /^\{([^{}]+)\}$/.exec(server.url ?? '')?.[1]
    const variable = name === undefined ? undefined : server.variables?.[name]
    const address = variable?.default === standInAddress ? addressOf(name!) : undefined
    return address
      ? { ...server, variables: { ...server.variables, [name!]: { ...variable, default: address } } }
      : server
  })
  return { ...document, servers }
}
