import type { Protocol } from '../../../openapi/operation-protocol'
import { isAbsoluteUrl, rebaseRequestUrl, relativeRequestPath } from '../request-url'
import { isSpecServer, type ServerRow } from '../server-rows'

export interface ServerChoice {
  protocol: Protocol
  /** The environment's, then the document's. */
  servers: readonly ServerRow[]
  /** Of the environment. */
  activeServerId: string
  /** Null follows the environment. */
  serverOverrideId: string | null
}

/** The server that a request goes to: its own choice, else the environment's, else the document's first. */
export function chooseServer(choice: ServerChoice): ServerRow | undefined {
  const { protocol, servers, activeServerId, serverOverrideId } = choice
  const find = (wanted: string) => servers.find(({ id }) => id === wanted)
  if (serverOverrideId !== null) return protocol === 'grpc' ? undefined : find(serverOverrideId)
  // Their addresses are their own.
  if (protocol === 'grpc' || protocol === 'a2a') return undefined
  return find(activeServerId) ?? servers.find(isSpecServer)
}

/** The server below whose URL the request's lies. */
export const serverOf = (url: string, servers: readonly ServerRow[]): ServerRow | undefined =>
  servers.find((server) => relativeRequestPath(url, server.url) !== url)

/** The URL on the server that the request opens with. */
export function placeOnServer(
  { protocol, servers, isSaved }: Pick<ServerChoice, 'protocol' | 'servers'> & { isSaved: boolean },
  url: string,
  server: ServerRow,
): string {
  const current = serverOf(url, servers)
  // An address elsewhere is the user's own, or the document says that the endpoint has one.
  if (isAbsoluteUrl(url) && !current && (isSaved || isSpecServer(server))) return url
  return moveToServer(protocol, url, server, current?.url) ?? url
}

/** The URL after the server has changed; undefined when the server's own is no base yet: somebody is typing it. */
export function moveToServer(
  protocol: Protocol,
  url: string,
  server: ServerRow,
  previousUrl = '',
): string | undefined {
  try {
    return rebaseRequestUrl(protocol, url, server.url, previousUrl)
  } catch {
    return undefined
  }
}
