import { isRecord, recordOf } from '../../base/record'
import type { OpenApiDocument, Server } from '../document'
import { wholeAddress } from '../reading/servers'

/** Relative to where the document was found; without any it is served by whoever serves the document. */
export function withWholeServers(document: OpenApiDocument, address: string): OpenApiDocument {
  const whole = (servers: unknown) =>
    (Array.isArray(servers) ? servers.filter(isRecord) : []).map(
      (server: Server): Server => ({ ...server, url: wholeAddress(server.url ?? '', address) }),
    )
  const within = (holder: unknown): unknown => {
    if (!isRecord(holder)) return holder
    const members = Object.entries(holder).map(([key, member]) => [
      key,
      // Of a path, or of one of its operations.
      key === 'servers'
        ? whole(member)
        : isRecord(member) && Array.isArray(member.servers)
          ? within(member)
          : member,
    ])
    return Object.fromEntries(members)
  }
  const paths = Object.entries(recordOf(document.paths)).map(([path, item]) => [path, within(item)])
  const own = whole(document.servers)
  return {
    ...document,
    servers: own.length > 0 ? own : [{ url: new URL(address).origin }],
    ...(document.paths && { paths: Object.fromEntries(paths) }),
  }
}
