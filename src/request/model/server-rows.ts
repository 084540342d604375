import { isRecord } from '../../base/record'
import { parseSpecCached } from '../../openapi/parse-spec'
import { resolveServerUrl } from '../../openapi/server-url'
import { documentServers } from '../../openapi/upgrade/servers-20-to-30'
import { typedBaseUrl } from './request-url'
import type { EnvironmentProfile } from './variables'

/** A base URL that a request may use. */
export interface ServerRow {
  id: string
  name: string
  url: string
}

/** What a server is called whose author has not described it, by its place in the list. */
export type NameByPlace = (place: number) => string

/** A `servers` list as rows. Ids count every entry; one whose URL can't be filled in from defaults is left out. */
export function serverRows(
  servers: unknown,
  idPrefix: 'doc-server-' | 'spec-server-',
  nameByPlace: NameByPlace = (place) => `Server ${place}`,
): ServerRow[] {
  if (!Array.isArray(servers)) return []
  return servers.flatMap((server: unknown, index) => {
    if (!isRecord(server) || typeof server.url !== 'string') return []
    try {
      const name = typeof server.description === 'string' && server.description
      return [{ id: idPrefix + index, name: name || nameByPlace(index + 1), url: resolveServerUrl(server) }]
    } catch {
      return []
    }
  })
}

/** An environment's address as requests use it: "localhost:3000" speaks HTTP. Undefined while it is none yet. */
export function environmentUrl(typed: string): string | undefined {
  try {
    return typedBaseUrl(typed)
  } catch {
    return undefined
  }
}

/** The environment that leads to a mock server of a document, which may have several. */
export const mockEnvironmentId = (documentId: string, place = 1): string =>
  place === 1 ? `mock:${documentId}` : `mock:${documentId}#${place}`

export const isMockEnvironmentOf = (documentId: string, id: string): boolean =>
  id.replace(/#\d+$/, '') === mockEnvironmentId(documentId)

interface Environments {
  servers: EnvironmentProfile[]
  /** Empty for none. */
  activeServerId: string
}

/**
 * What a document's requests can choose from, and have chosen. Another document's mock server knows none of them, and an
 * environment that its user has sent them back from leads only others.
 */
export function environmentsFor(documentId: string, { servers, activeServerId }: Environments): Environments {
  const serves = (id: string) => isMockEnvironmentOf(documentId, id) || !id.startsWith(mockEnvironmentId(''))
  const active = servers.find(({ id }) => id === activeServerId)
  const leads = serves(activeServerId) && active?.chosenFor?.[documentId] !== null
  return { servers: servers.filter(({ id }) => serves(id)), activeServerId: leads ? activeServerId : '' }
}

/** The user's environments that requests may go to. */
export const environmentRows = (environments: readonly ServerRow[]): ServerRow[] =>
  environments.flatMap((environment) => {
    const url = environmentUrl(environment.url)
    return url ? [{ ...environment, url }] : []
  })

/** Whether the row is one that an operation's document brings along, and none of the user's own. */
export const isSpecServer = ({ id }: ServerRow): boolean => id.startsWith('spec-server-')

/** The servers of a document's text, as the environment panel lists them. */
export function documentServerRows(documentText: string): ServerRow[] {
  try {
    const document = parseSpecCached(documentText)
    return isRecord(document) ? serverRows(documentServers(document), 'doc-server-') : []
  } catch {
    return []
  }
}
