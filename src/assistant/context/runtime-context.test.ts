// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest'
import type { RunningMock } from '../../bridge/services/mock'
import { useDatabaseConnectionStore } from '../../datamodel/connections/database-connection-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Variable } from '../../request/model/variables'
import { buildDatabaseContext } from './database-context'
import { buildRuntimeContext, joinSections } from './runtime-context'
import { devMcpContextSection, environmentContextSection, mockContextSection } from './runtime-sections'
import { normalizeDocumentPath } from './same-document'

const mock = (documentId: string, more: Partial<RunningMock> = {}): RunningMock => ({
  id: 'm',
  url: 'http://127.0.0.1:4010',
  basePath: '/v1',
  documentId,
  documentName: `Doc ${documentId}`,
  routes: [{ method: 'get', path: '/pets', status: 200 }],
  requestCount: 0,
  ...more,
})
const active = { id: 'a', path: '/specs/pets.yaml', name: 'Pets' }
const variable = (name: string, value: string, more: Partial<Variable> = {}): Variable => ({
  id: name,
  name,
  value,
  scope: 'globals',
  enabled: true,
  ...more,
})

beforeEach(() => {
  Object.assign(window, { mockApi: undefined, devmcpApi: undefined })
  useVariablesStore.setState(useVariablesStore.getInitialState())
  useDatabaseConnectionStore.setState(useDatabaseConnectionStore.getInitialState())
})

test('without anything that has an address there is nothing to tell', async () => {
  expect(await buildRuntimeContext({})).toBeUndefined()
})

test('a model reads of a database only what its user lets it see', async () => {
  const ensureAiContext = async () => 'CREATE TABLE pets'
  useDatabaseConnectionStore.setState({ status: 'connected', ensureAiContext })
  const told = async (aiContextEnabled: boolean) => {
    useDatabaseConnectionStore.setState({ aiContextEnabled })
    return buildDatabaseContext('a', {})
  }
  expect([await told(false), await told(true)]).toEqual([undefined, 'CREATE TABLE pets'])
})

test('a model learns every address, and no secret', async () => {
  const list = async () => ({ success: true, mocks: [mock('a')] })
  const httpStatus = async () => ({ success: false, error: 'Gone' })
  Object.assign(window, { mockApi: { list }, devmcpApi: { httpStatus } })
  useVariablesStore.setState({
    servers: [
      { id: 's', name: 'Staging', url: 'https://ana:hunter22@staging.example.com/?api_key=9f8e7d6c5b4a' },
      { id: 'mock:b', name: 'Mock', url: 'http://127.0.0.1:4999' },
    ],
    activeServerId: 's',
    variables: [
      variable('region', 'eu'),
      variable('apiToken', 'zebra-crossing-7'),
      variable('pin', 'tulip-garden-8', { secret: true }),
      variable('old', 'gone', { enabled: false }),
    ],
  })
  const profile = {
    id: 'd',
    name: 'Main',
    dialect: 'mysql' as const,
    host: 'db.example.com',
    user: 'root',
    database: 'shop',
  }
  useDatabaseConnectionStore.setState({ profiles: [profile], activeProfileId: 'd', status: 'connected' })
  const servers = [{ url: 'https://api.example.com/tulip-garden-8', description: 'Live' }, { url: ' ' }]

  const block = (await buildRuntimeContext({ servers }, active))!
  for (const line of [
    'Servers declared in the OpenAPI document:\n- https://api.example.com/[redacted] (Live)\n\n',
    'staging.example.com',
    '- {{region}} = eu\n- {{apiToken}} = [redacted]\n- {{pin}} = [redacted]\n\n',
    '- Status for THIS document ("Pets"): RUNNING\n  - http://127.0.0.1:4010 base path /v1\n    GET /pets\n\n',
    '- Connected mysql database "shop" at db.example.com:3306. Read-only access;',
  ]) {
    expect(block).toContain(line)
  }
  expect(block).not.toMatch(/hunter22|9f8e7d|zebra|tulip|root|Embedded MCP|gone|4999/)
})

test('mocks of other documents are named, but not where they run', () => {
  const others = Array.from({ length: 7 }, (_, index) => mock(`b${index}`))
  const section = mockContextSection(others, active)
  expect(section.split('\n')).toEqual([
    expect.stringMatching(/^- Status for THIS document: NOT RUNNING\./),
    ...[0, 1, 2].map((index) =>
      expect.stringContaining(`another document: "Doc b${index}". Its address is hidden`),
    ),
    '- … 4 more mocks running for other documents.',
  ])
  expect(section).not.toMatch(/4010|pets/)
  const routes = Array.from({ length: 10 }, () => ({ method: 'get', path: '/', status: 200 }))
  expect(
    mockContextSection([mock('a', { routes, basePath: '' })])
      .split('\n')
      .slice(8),
  ).toEqual(['  GET /', '  … 2 more routes'])
})

test.each([
  [{ running: false }, active, /^- Status for THIS document: NOT RUNNING\. No MCP/],
  [
    { running: true, url: 'http://x/mcp' },
    active,
    /^- Status: RUNNING \(document unconfirmed\)\. Do not share/,
  ],
  [
    { running: true, url: 'http://x/mcp', specPath: '/specs/pets.yaml' },
    active,
    /RUNNING\n {2}- http:\/\/x\/mcp$/,
  ],
  [
    { running: true, url: 'http://x/mcp', specPath: 'C:\\b.yaml' },
    active,
    /NOT RUNNING\.\n.*\(b\.yaml\)\. Its address is hidden/,
  ],
  [{ running: true, url: 'http://x/mcp' }, undefined, /^- Embedded MCP Streamable HTTP: http:\/\/x\/mcp$/],
  [{ running: false }, undefined, /^$/],
])('the MCP server as %j', (status, document, expected) => {
  expect(devMcpContextSection(status, document)).toMatch(expected)
})

test('only so many environments and characters go out', () => {
  const servers = Array.from({ length: 12 }, (_, id) => ({
    id: `${id}`,
    name: '',
    url: id === 1 ? '' : `http://${id}`,
  }))
  const lines = environmentContextSection({
    servers,
    activeServerId: '2',
    variables: [variable(' a ', 'x'.repeat(250))],
  }).split('\n')
  expect([lines.length, lines[1], lines.at(-1)]).toEqual([
    11,
    '- http://2 -> http://2 [active]',
    `- {{a}} = ${'x'.repeat(200)}…`,
  ])
})

test('sections are cut to the room that is left', () => {
  const lengths = (...bodies: number[]) =>
    joinSections(bodies.map((length, index) => [`${index}`, 'x'.repeat(length)]))
      .split('\n\n')
      .map((text) => text.length)
  expect(lengths(1500, 1200, 1200, 1200, 1200)).toEqual([1203, 1203, 1203, 385])
  expect(lengths(1200, 1200, 1200, 300, 90)).toEqual([1203, 1203, 1203, 303])
})

test.each([
  ['file:///Users/ana/My%20Specs/Pets.yaml/', 'MacIntel', '/users/ana/my specs/pets.yaml'],
  ['file:///C:/Specs/pets.yaml', 'Win32', 'c:/specs/pets.yaml'],
  ['C:\\Specs\\pets.yaml', 'Win32', 'c:/specs/pets.yaml'],
  ['/Specs/Pets.yaml', 'Linux x86_64', '/Specs/Pets.yaml'],
  ['file://%', 'Linux', '%'],
  [undefined, 'Linux', ''],
])('%s on %s is %s', (path, platform, expected) => {
  expect(normalizeDocumentPath(path, platform)).toBe(expected)
})
