import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import axe from 'axe-core'
import { expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { atRest } from './findings'
import { freePort } from './servers/free-port'
import { sharedApp } from './shared-app'

const app = sharedApp('/mock')

const pets = `openapi: 3.1.0
info: { title: Pets, version: '1' }
servers: [{ url: https://api.test/v1/ }]
paths:
  /pets:
    get: { responses: { 200: { description: All, content: { application/json: { schema: { $ref: '#/components/schemas/Pet' } } } } } }
    post: { responses: { 201: { description: Made } } }
components: { schemas: { Pet: { type: object, required: [id], properties: { id: { type: integer } } } } }
`

/** Opens the document from a project of the user's. */
async function openPets(): Promise<string> {
  const project = join(app.home, 'project')
  mkdirSync(project, { recursive: true })
  const path = join(project, 'pets.yaml')
  writeFileSync(path, pets)
  await (await documentStoreOf(app.page)).call('openPaths', [path])
  return project
}
const click = (name: string) => app.page.locator(`::-p-aria([name="${name}"])`).click()
async function type(name: string, text: string) {
  await click(name)
  await app.page.keyboard.type(text)
}
async function problems(): Promise<string[]> {
  await atRest(app.page)
  await app.page.evaluate(axe.source)
  return app.page.evaluate(async () => {
    const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run('.kr-tool-page')
    return violations.map(({ id, nodes }) => `${id}: ${nodes[0]!.html}`)
  })
}
const textsOf = (selector: string) =>
  app.page.$$eval(selector, (all) => all.map((each) => each.textContent ?? ''))

test('a mock answers as the user wishes, and the page tells what it was asked', async () => {
  const project = await openPets()
  const port = await freePort()
  await type('Port', String(port))
  await type('Latency (ms)', '200')
  await click('Simulate failures or custom responses')
  await type('Status code for GET /pets', '503')
  await type('Response body for GET /pets', ' {"a": 1} ')
  expect(await problems()).toEqual([])
  await click('Start mock')
  await app.page.waitForSelector('.kr-mock-routes')
  // It was switched off meanwhile.
  await app.page.waitForSelector('button:focus::-p-text(Start mock)')

  const url = `http://127.0.0.1:${port}/v1`
  const before = performance.now()
  const answer = await fetch(`${url}/pets`)
  expect(performance.now() - before).toBeGreaterThan(195)
  expect([answer.status, answer.headers.get('content-type'), await answer.text()]).toEqual([
    503,
    'application/json',
    '{"a":1}',
  ])
  await fetch(`${url}/nope`)
  await fetch(`${url}/pets`, { method: 'POST', body: '{"password":"hunter2"}' })
  await expect.poll(() => textsOf('.kr-mock-log small')).toEqual(['matched', 'no route', 'matched'])
  expect(await textsOf('.kr-mock-log pre')).toEqual(['{"password":"[redacted]"}'])

  await click('Start mock')
  await expect
    .poll(() => textsOf('.kr-notice'))
    .toEqual([`Port ${port} is already in use. Choose another one.`])
  expect(await problems()).toEqual([])

  const cats = '  /cats: { get: { responses: { 204: { description: None } } } }\n'
  writeFileSync(join(project, 'pets.yaml'), pets.replace('components:', `${cats}components:`))
  await expect.poll(async () => (await fetch(`${url}/cats`)).status).toBe(204)
  await app.page.waitForSelector('.kr-mock-routes ::-p-text(/cats)')
  await click('Stop')
  await app.page.waitForSelector('.kr-mocks:empty')
})

async function connect(transport: Transport): Promise<Client> {
  const client = new Client({ name: 'agent', version: '1' })
  await client.connect(transport)
  return client
}

const scenario = {
  steps: [{ ref: 'GET /pets', request: { assertions: [{ assert: 'status', value: 200 }] } }],
}
/** What a tool needs to be called with. */
const argumentsOf: Record<string, Record<string, unknown>> = {
  get_operation: { ref: 'GET /pets' },
  get_schema: { name: 'Pet' },
  ping_target: { baseUrl: 'http://127.0.0.1:9' },
  run_contract_tests: { baseUrl: 'http://127.0.0.1:9' },
  detect_drift: { baseUrl: 'http://127.0.0.1:9' },
  validate_scenario: { scenario },
  save_scenario: { name: 'a', scenario },
  get_scenario: { name: 'a' },
  delete_scenario: { name: 'a' },
  scan_code_to_openapi: { root: import.meta.dirname },
}

/** Calls every tool as an agent would, those of a mock with a mock that runs. */
async function callAll(client: Client): Promise<void> {
  const { tools } = await client.listTools()
  expect(tools).toHaveLength(27)
  const call = async (name: string, args = argumentsOf[name] ?? {}) => {
    const { isError = false, content } = await client.callTool({ name, arguments: args })
    const [{ text }] = content as [{ text: string }]
    expect(isError, `${name}: ${text}`).toBe(false)
    return text
  }
  const mock = JSON.parse(await call('start_mock_server'))
  const baseUrl = mock.url + mock.basePath
  expect(await call('send_request', { ref: 'GET /pets', baseUrl })).toContain('"verdict":"passed"')
  expect(JSON.parse(await call('run_contract_tests', { baseUrl }))).toMatchObject({ passed: 1, failed: 0 })
  expect(JSON.parse(await call('detect_drift', { baseUrl: mock.url })).drifts).toMatchObject([
    { ref: 'GET /pets', kind: 'missing endpoint' },
  ])
  expect(JSON.parse(await call('get_mock_requests', { mockId: mock.id })).requests).toHaveLength(3)
  expect(JSON.parse(await call('run_scenario', { scenario, baseUrl })).status).toBe('passed')
  const done = ['start_mock_server', 'send_request', 'get_mock_requests', 'run_scenario', 'stop_mock_server']
  // These open the system's browser, and have a test of their own.
  done.push('publish_code_docs', 'get_code_docs_status')
  for (const { name } of tools) if (!done.includes(name)) await call(name)
  await call('stop_mock_server')
  await client.close()
}

test('a coding agent gets its tools as a program of its own and over HTTP', async () => {
  const project = await openPets()
  await app.page.evaluate(() => {
    location.hash = '/mcp'
  })
  await click('Test connection')
  await app.page.locator('::-p-text(27 tools available)').wait()
  expect(await problems()).toEqual([])

  await click('Connect: Project .mcp.json')
  await app.page.locator('::-p-aria([name="Disconnect: Project .mcp.json"])').wait()
  const { mcpServers } = JSON.parse(readFileSync(join(project, '.mcp.json'), 'utf8'))
  await callAll(await connect(new StdioClientTransport(mcpServers['korrindal-dev'])))

  await app.page.locator('::-p-text(Streamable HTTP)').click()
  const port = await freePort()
  await app.page.locator('::-p-aria([name="HTTP port"])').fill(String(port))
  await click('Start server')
  await app.page.locator('.kr-mcp-address').wait()
  expect(await problems()).toEqual([])
  const { status } = await app.page.evaluate(() => window.devmcpApi!.httpStatus())
  const url = new URL(status!.url!)
  const Authorization = `Bearer ${status!.token}`
  await callAll(
    await connect(new StreamableHTTPClientTransport(url, { requestInit: { headers: { Authorization } } })),
  )

  const ask = async (headers: Record<string, string>) =>
    (await fetch(url, { method: 'POST', headers })).status
  expect(await ask({})).toBe(401)
  expect(await ask({ Authorization: 'Bearer x' })).toBe(401)
  expect(await ask({ Authorization, Origin: 'http://evil.test' })).toBe(403)

  // An agent that only starts programs reaches the same server through one that passes on.
  const { snippets } = await app.page.evaluate(
    (server) => window.devmcpApi!.snippets({ transport: 'http', ...server }),
    { url: status!.url!, token: status!.token! },
  )
  const bridge = JSON.parse(snippets!['claude-desktop']).mcpServers['korrindal-dev']
  const bridged = await connect(new StdioClientTransport(bridge))
  expect((await bridged.listTools()).tools).toHaveLength(27)
  await click('Stop server')
  await app.page.waitForSelector('.kr-mcp-address', { hidden: true })
  await expect(bridged.listTools()).rejects.toThrow('Start it in Korrindal')
  await bridged.close()
})
