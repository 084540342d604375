import type { RunningMock } from '../../bridge/services/mock'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { i18n } from '../../locales/i18n'
import { mockEnvironmentId } from '../../request/model/server-rows'

const environmentId = ({ documentId }: RunningMock) => mockEnvironmentId(documentId)
export const mockAddress = ({ url, basePath }: RunningMock): string => url + basePath

export const hasMockEnvironment = (mock: RunningMock, servers: readonly { id: string }[]): boolean =>
  servers.some(({ id }) => id === environmentId(mock))

/** One environment for the mock server of a document, however often that starts anew. */
export function addMockEnvironment(mock: RunningMock): void {
  const { servers, setServers } = useVariablesStore.getState()
  if (hasMockEnvironment(mock, servers)) return
  const name = i18n.t('mockServer.environmentName', { name: mock.documentName })
  setServers([...servers, { id: environmentId(mock), name, url: mockAddress(mock) }])
}

/** A mock server that starts again often has another port. */
export function followMock(mock: RunningMock): void {
  const { servers, setServers } = useVariablesStore.getState()
  const url = mockAddress(mock)
  if (!servers.some((server) => server.id === environmentId(mock) && server.url !== url)) return
  setServers(servers.map((server) => (server.id === environmentId(mock) ? { ...server, url } : server)))
}

/** From now on requests go to this mock server, unless they say otherwise. */
export function chooseMockEnvironment(mock: RunningMock): void {
  addMockEnvironment(mock)
  followMock(mock)
  useVariablesStore.getState().setActiveServerId(environmentId(mock))
}

/** The document whose mock server should answer at an address. */
export function mockedDocument(address: string): string | undefined {
  const { servers } = useVariablesStore.getState()
  const leadsTo = new Set(servers.flatMap(({ id, url }) => (url && address.startsWith(url) ? id : [])))
  return useDocumentStore.getState().documents.find(({ id }) => leadsTo.has(mockEnvironmentId(id)))?.id
}
