import type { RunningMock } from '../../bridge/services/mock'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { i18n } from '../../locales/i18n'
import { guessedServer, serversOf } from '../../openapi/reading/servers'
import { isMockEnvironmentOf, mockEnvironmentId } from '../../request/model/server-rows'
import type { EnvironmentProfile } from '../../request/model/variables'

export const mockAddress = ({ url, basePath }: RunningMock): string => url + basePath

const environmentsOf = (documentId: string) =>
  useVariablesStore.getState().servers.filter(({ id }) => isMockEnvironmentOf(documentId, id))

const environmentOf = (mock: RunningMock, servers: readonly EnvironmentProfile[]) =>
  servers.find(({ id, url }) => isMockEnvironmentOf(mock.documentId, id) && url === mockAddress(mock))

export const hasMockEnvironment = (mock: RunningMock, servers: readonly EnvironmentProfile[]): boolean =>
  environmentOf(mock, servers) !== undefined

/** Each mock server has one of its own. */
export function addMockEnvironment(mock: RunningMock): void {
  const { servers, setServers } = useVariablesStore.getState()
  if (hasMockEnvironment(mock, servers)) return
  const taken = environmentsOf(mock.documentId).map(({ id }) => id)
  let place = 1
  while (taken.includes(mockEnvironmentId(mock.documentId, place))) place++
  const name = i18n.t('mockServer.environmentName', { name: mock.documentName })
  setServers([
    ...servers,
    {
      id: mockEnvironmentId(mock.documentId, place),
      name: place === 1 ? name : `${name} ${place}`,
      url: mockAddress(mock),
    },
  ])
}

/** A mock server that starts again often has another port: it takes over what leads to none that runs. */
export function followMock(mock: RunningMock, running: readonly RunningMock[]): void {
  const { servers, setServers } = useVariablesStore.getState()
  const alive = new Set(running.map(mockAddress))
  const left = environmentsOf(mock.documentId).find(({ url }) => !alive.has(url))
  if (!left || hasMockEnvironment(mock, servers)) return
  const url = mockAddress(mock)
  setServers(servers.map((server) => (server.id === left.id ? { ...server, url } : server)))
}

/** From now on requests go to this mock server, unless they say otherwise. */
export function chooseMockEnvironment(mock: RunningMock): void {
  addMockEnvironment(mock)
  const { servers, setActiveServerId } = useVariablesStore.getState()
  setActiveServerId(environmentOf(mock, servers)!.id)
}

/** The open document, if it names no server and the address is our guess. */
export function documentWithoutServer(address: string): string | undefined {
  const { whole, documentId } = getActiveSpec()
  const isOurGuess =
    address.startsWith(`${guessedServer}/`) && whole && serversOf(whole).every(({ isGuessed }) => isGuessed)
  return (isOurGuess && documentId) || undefined
}

/** The document whose mock server should answer at an address. */
export function mockedDocument(address: string): string | undefined {
  const { servers } = useVariablesStore.getState()
  // Port 4000 is not the beginning of port 40001.
  const place = `${address.replace(/[?#].*/s, '')}/`
  const leading = servers.filter(({ url }) => url && place.startsWith(url.replace(/\/?$/, '/')))
  return useDocumentStore
    .getState()
    .documents.find((document) => leading.some(({ id }) => isMockEnvironmentOf(document.id, id)))?.id
}
