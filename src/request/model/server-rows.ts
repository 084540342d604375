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

/** The chosen environment, unless the document's user has sent its requests back from there: then it leads only others. */
export const environmentInUse = (documentId: string, { servers, activeServerId }: Environments): string =>
  servers.find(({ id }) => id === activeServerId)?.chosenFor?.[documentId] === null ? '' : activeServerId

/** What a document's requests can choose from, and have chosen: another document's mock server knows none of them. */
export function environmentsFor(documentId: string, known: Environments): Environments {
  const serves = (id: string) => isMockEnvironmentOf(documentId, id) || !id.startsWith(mockEnvironmentId(''))
  const inUse = environmentInUse(documentId, known)
  return {
    servers: known.servers.filter(({ id }) => serves(id)),
    activeServerId: serves(inUse) ? inUse : '',
  }
}

/** The user's environments that requests may go to. */
export const environmentRows = (environments: readonly ServerRow[]): ServerRow[] =>
  environments.flatMap((environment) => {
    const url = environmentUrl(environment.url)
    return url ? [{ ...environment, url }] : []
  })

/** Whether the row is one that an operation's document brings along, and none of the user's own. */
export const isSpecServer = ({ id }: Pick<ServerRow, 'id'>): boolean => id.startsWith('spec-server-')
