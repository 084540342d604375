// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { RunningMock } from '../../bridge/services/mock'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { environmentsFor } from '../../request/model/server-rows'
import { addMockEnvironment, chooseMockEnvironment, followMock, mockedDocument } from './mock-environment'
import { startMockServer } from './start-mock-server'

/**
 * The port doubles as the id, and url and basePath together make the address.
 */
const mock = (port: number, documentId = 'pets'): RunningMock => ({
  id: `${port}`,
  url: `http://127.0.0.1:${port}`,
  basePath: '/v1',
  documentId,
  documentName: documentId,
  routes: [],
  requestCount: 0,
})
const environments = () => useVariablesStore.getState().servers.map(({ name, url }) => [name, url])

test('each mock server has its own environment, which follows it when it starts anew, and no other', () => {
  const [first, second, third] = [mock(1), mock(2), mock(3)]
  chooseMockEnvironment(first)
  // The one environment of pets leads to the first mock, which still runs, so there is none to
  // take over and the list stays as it was.
  followMock(second, [first, second])
  expect(environments()).toEqual([['Mock · pets', 'http://127.0.0.1:1/v1']])
  addMockEnvironment(second)
  addMockEnvironment(mock(9, 'shop'))
  // The first ends, and starts again elsewhere.
  followMock(third, [second, third])
  // Only port 1 led to no running mock, so its entry now has port 3 and keeps its id and name.
  // Shop counts its own places from 1.
  expect(environments()).toEqual([
    ['Mock · pets', 'http://127.0.0.1:3/v1'],
    ['Mock · pets 2', 'http://127.0.0.1:2/v1'],
    ['Mock · shop', 'http://127.0.0.1:9/v1'],
  ])
  // One is taken out by hand: the next has its place and nobody else's.
  const { servers, setServers } = useVariablesStore.getState()
  // Place 1 of pets goes and place 2 stays. The third mock must get 1 again: counting the one left
  // and adding one would give 2, an id already in use.
  setServers(servers.slice(1))
  addMockEnvironment(third)
  const ids = useVariablesStore.getState().servers.map(({ id }) => id)
  expect(new Set(ids).size).toBe(3)
  const offered = environmentsFor('pets', useVariablesStore.getState())
  // The choice made at the beginning holds for pets alone; among the environments offered to shop
  // there is no such id, which gives an empty one.
  expect([offered.servers.length, offered.activeServerId]).toEqual([2, 'mock:pets'])
  expect(environmentsFor('shop', useVariablesStore.getState()).activeServerId).toBe('')
})

test.each([
  ['', 'mock:shop'],
  ['servers: [{ url: https://shop.example }]\n', ''],
])('a mock server gets the requests of a document that names no other: %j', async (servers, chosen) => {
  // The store outlives each row, and a choice left by the first would spoil the second.
  useVariablesStore.setState({ servers: [], activeServerId: '' })
  const value = `openapi: 3.1.0\n${servers}paths: {}\n`
  const document = { ...useDocumentStore.getState().documents[0]!, id: 'shop', name: 'shop', value }
  useDocumentStore.setState({ documents: [document], activeId: 'shop' })
  const started = mock(5, 'shop')
  const api = {
    start: async () => ({ success: true, mock: started }),
    list: async () => ({ mocks: [started] }),
  }
  vi.stubGlobal('mockApi', api)
  await startMockServer('shop', {})
  expect(useVariablesStore.getState().activeServerId).toBe(chosen)
})

test('an address is known by all of its port', () => {
  const shop = { id: 'shop', name: 'Shop', value: '', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop] })
  addMockEnvironment({ ...mock(4000, 'shop'), basePath: '' })
  // Cut at the query and closed with a slash, the first ends in :4000/, just as the environment's
  // own url does once it is closed the same way. The last has :40001/ there and does not match.
  const addresses = ['http://127.0.0.1:4000?a=1', 'http://127.0.0.1:4000/pets', 'http://127.0.0.1:40001/pets']
  expect(addresses.map(mockedDocument)).toEqual(['shop', 'shop', undefined])
})
