import { textOf } from '../../base/record'
import type { KnownServer } from '../../openapi/reading/servers'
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

/** Servers as rows. Ids count every entry of the document; one whose address has a gap is left out. */
export const serverRows = (
  servers: readonly KnownServer[],
  idPrefix: 'doc-server-' | 'spec-server-',
  nameByPlace: NameByPlace = (place) => `Server ${place}`,
): ServerRow[] =>
  servers
    .filter(({ url }) => !/\{[^{}]+\}/.test(url))
    .map(({ url, place, server: { description } }) => ({
      id: idPrefix + place,
      name: textOf(description) || nameByPlace(place + 1),
      url,
    }))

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
export const isSpecServer = ({ id }: Pick<ServerRow, 'id'>): boolean => id.startsWith('spec-server-')
