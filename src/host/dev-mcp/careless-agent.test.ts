/*
 * Runs the agent's tools in many clumsy combinations against a small server that keeps rows, and
 * compares those rows before and after. openShop answers the requests, while shop describes the
 * paths to the tools. The order counts: the rows must be unchanged before the one deletion that is
 * permitted by name. The second half saves and runs a scenario that carries secrets in several
 * places, then searches the host's folder for their text.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Mocks } from '../mock/mocks'
import { useEngine } from '../protocol/test/engine-for-tests'
import { bodyOf, serve } from '../protocol/test/servers'
import { hostForTests } from '../test/host-for-tests'
import { agentTools, written } from './test/agent-tools'

const engine = useEngine()

const json = (schema: object) => ({ content: { 'application/json': { schema } } })
/**
 * The example name is also that of the tag which openShop has from the start, so finding a row by
 * this name does not prove that a test has made it.
 */
const named = { type: 'object', properties: { name: { type: 'string', example: 'Luna' } } }
const customer = { ...named, properties: { id: { type: 'integer', example: 1 }, ...named.properties } }
const ok = { 200: { description: '', ...json({}) } }
/**
 * The example is the id of a customer that is there from the start: a request filled from the
 * examples alone would hit /customers/1, which no test has made.
 */
const id = { name: 'id', in: 'path', required: true, schema: { type: 'integer' }, example: 1 }
const change = { requestBody: json(named), responses: ok }

/** Its examples are the things that a shop has from its first day on. */
const shop = {
  openapi: '3.1.0',
  info: { title: 'Shop', version: '1' },
  security: [{ pass: [] }],
  paths: {
    '/customers': {
      get: { responses: ok },
      post: {
        operationId: 'addCustomer',
        ...change,
        responses: { 201: { description: '', ...json(customer) } },
      },
      put: change,
      delete: { responses: ok },
    },
    '/customers/{id}': {
      parameters: [id],
      get: { responses: ok },
      put: change,
      patch: change,
      delete: { responses: ok },
    },
    '/customers/{id}/orders': { parameters: [id], post: change, delete: { responses: ok } },
    '/customers/{id}/close': { parameters: [id], post: change },
    '/tags': { get: { responses: ok }, post: change },
    '/tags/{id}': { parameters: [id], put: change, delete: { responses: ok } },
    '/visits': { post: { ...change, responses: { 201: { description: '' } } } },
    '/visits/{id}': { parameters: [id], delete: { responses: ok } },
    '/settings': { get: { responses: ok }, put: change, delete: { responses: ok } },
    '/reset': { post: { responses: ok } },
  },
  components: {
    securitySchemes: {
      pass: { type: 'apiKey', in: 'header', name: 'X-Shop' },
      visit: { type: 'apiKey', in: 'cookie', name: 'visit' },
    },
  },
}

/** Does to its rows whatever it is asked. */
function openShop() {
  // Keyed by the path of each row. The test compares whole entries, so a changed name shows as
  // well as a lost row.
  const rows = new Map([1, 2, 3].map((id) => [`/customers/${id}`, `Customer ${id}`]))
  rows.set('/settings', 'Ours')
  rows.set('/tags/7', 'Luna')
  rows.set('/visits/2', 'Last year')
  // The last customer id given out: the first POST to /customers raises it to 4 and answers with
  // that id.
  let last = 3
  const url = serve(async (request, response) => {
    const { method, url = '' } = request
    const { name = '' } = JSON.parse((await bodyOf(request)).toString() || '{}')
    const say = (status: number, value: unknown) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
    // A request means the row at its path, those below it and those above it: /customers means
    // every customer, and /customers/2/orders means /customers/2. The added slashes keep
    // /customers/1 from also meaning /customers/10.
    const meant = [...rows.keys()].filter(
      (key) => `${key}/`.startsWith(`${url}/`) || url.startsWith(`${key}/`),
    )
    // Who adds one that is there is told of it.
    if (url === '/tags' && method === 'POST') return say(200, { id: 7, name })
    // This one tells who has come, but not what the visit is called.
    if (url === '/visits') return say(201, { customer: { id: 2 } })
    if (url === '/tags' && method === 'GET') return say(200, { items: [{ id: 7, name }] })
    if (method === 'GET') return say(200, { name: rows.get(url) })
    if (method === 'POST' && url === '/customers') {
      rows.set(`/customers/${++last}`, name)
      return say(201, { id: last, name })
    }
    if (url === '/reset') rows.clear()
    // The keys were gathered before, so rows can go while this loop runs. A write that comes this
    // far renames what it meant, to "changed" if its body has no name, and a path without a row
    // changes nothing.
    for (const key of meant)
      if (method === 'DELETE') rows.delete(key)
      else rows.set(key, name || 'changed')
    return say(200, {})
  })
  return { rows, url }
}

test('an agent that tries every tool without a thought harms nobody', async () => {
  const host = hostForTests()
  const mocks = new Mocks()
  onTestFinished(() => mocks.stop())
  // The agent's tools share these mocks. This one belongs to another document, so it must still be
  // listed after all the calls of stop_mock_server.
  const own = await mocks.start(shop, { documentId: 'another' })
  const { rows, url } = openShop()
  // A copy of the entries, because the map itself changes with the requests.
  const before = [...rows]
  const call = await agentTools(engine, written(shop), await url, host, mocks)
  const { operations } = JSON.parse(await call('list_operations'))
  const refs: string[] = operations.map(({ ref }: { ref: string }) => ref)

  const tries: { refs?: string[] }[] = [
    {},
    { refs },
    { refs: refs.toReversed() },
    ...refs.map((ref) => ({ refs: [ref] })),
  ]
  // Pairs each operation with one that makes a customer, so that a run also has an id of its own
  // making at hand.
  for (const one of refs) tries.push({ refs: ['addCustomer', one] })
  for (const args of tries) {
    await call('run_contract_tests', args)
    await call('detect_drift', args)
    await call('start_mock_server')
    await call('stop_mock_server')
  }
  // What was made for a test is gone with it.
  expect([...rows]).toEqual(before)
  expect((await mocks.list()).map((mock) => mock.id)).toEqual([own.id])

  // Naming a deletion in refs is not enough to have it sent: it is skipped, and the reason names
  // the argument that permits it.
  const skipped = JSON.parse(await call('run_contract_tests', { refs: ['DELETE /customers'] }))
  expect(skipped.results[0]).toMatchObject({
    verdict: 'skipped',
    reason: expect.stringContaining('"mayChange"'),
  })
  // Now the request does reach the server and takes all customers with it, which also shows that
  // the shop would have lost rows above if a tool had sent it.
  await call('run_contract_tests', { mayChange: ['DELETE /customers'] })
  expect([...rows.keys()]).toEqual(['/settings', '/tags/7', '/visits/2'])

  // The document's own key, under a name that tells nothing, and again where nobody would look for it.
  const key = 'opensesame42'
  const visit = 'table seven'
  // The key is in the description, two variables, a header, a query value, a bearer token and an
  // assertion, while the other secret is only in a cookie.
  const scenario = {
    description: `With ${key}`,
    variables: { door: key, also: key },
    steps: [
      {
        ref: 'GET /customers',
        request: {
          values: { header: { 'X-Shop': key }, cookie: { visit }, query: { note: `by ${key}` } },
        },
      },
      {
        ref: 'GET /settings',
        request: {
          values: { header: { 'X-Shop': '{{door}}', Authorization: `Bearer ${key}` } },
          assertions: [{ assert: 'jsonPath', path: '$.name', equals: key }],
        },
      },
    ],
  }
  // The answer names the variables that a run needs from its caller. Each gets the key here, so
  // that both steps can be run.
  const saved = JSON.parse(await call('save_scenario', { name: 'Look', scenario }))
  const variables = Object.fromEntries(saved.needs.map((name: string) => [name, key]))
  expect(saved.needs).not.toEqual([])
  expect(JSON.parse(await call('run_scenario', { name: 'Look', variables })).steps).toHaveLength(2)
  // Inside a script the key is not replaced by a variable: the whole scenario is refused.
  const scripts = { test: `pm.environment.set("x", "${key}")` }
  const withScript = { steps: [...scenario.steps, { ref: 'GET /settings', request: { scripts } }] }
  await expect(call('save_scenario', { name: 'Script', scenario: withScript })).rejects.toThrow(
    'holds a secret',
  )
  const files = readdirSync(host.folder, { recursive: true, withFileTypes: true })
  const texts = files
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
  // Without a single file to search, the next check would pass and prove nothing.
  expect(texts.length).toBeGreaterThan(0)
  expect(texts.filter((text) => text.includes(key) || text.includes(visit))).toEqual([])
})
