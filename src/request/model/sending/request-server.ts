import type { Protocol } from '../../../openapi/operation-protocol'
import { splitUrl } from '../../../openapi/server-url'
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
  if (protocol === 'grpc') return undefined
  if (serverOverrideId !== null) return find(serverOverrideId)
  // An environment of an API is no address of an agent.
  return (protocol === 'a2a' ? undefined : find(activeServerId)) ?? servers.find(isSpecServer)
}

/** The server below whose URL the request's lies; of several the one that says most of it. */
export const serverOf = (url: string, servers: readonly ServerRow[]): ServerRow | undefined =>
  servers
    .filter((server) => relativeRequestPath(url, server.url) !== url)
    .toSorted((one, other) => other.url.length - one.url.length)[0]

/** What stands in a URL before the path of its operation, wherever that is; nothing where it has another path. */
function baseBefore(url: string, template: string): string | undefined {
  const parts = splitUrl(url)
  return template && parts?.path.endsWith(template)
    ? parts.origin + parts.path.slice(0, -template.length)
    : undefined
}

/** The URL on the server that the request opens with. */
export function placeOnServer(
  { protocol, servers, isSaved }: Pick<ServerChoice, 'protocol' | 'servers'> & { isSaved: boolean },
  url: string,
  server: ServerRow,
): string {
  // Where no request has been yet, no environment has led one.
  const current = serverOf(url, isSaved ? servers : servers.filter(isSpecServer))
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

/** The same for a URL of which nobody knows any more how it got where it is. */
export const leadToServer = (
  { protocol, servers }: Pick<ServerChoice, 'protocol' | 'servers'>,
  url: string,
  server: ServerRow,
  template: string,
): string | undefined =>
  moveToServer(protocol, url, server, serverOf(url, servers)?.url ?? baseBefore(url, template))
