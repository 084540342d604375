/*
 * Calls the agent's tools by name, as an agent would, mostly against small local servers whose
 * answers each test decides. The tests write a document to disk, open it with `agentTools` and
 * read the answers as JSON or plain text. They cover contract tests, paging through a very large
 * document, mock servers and the hiding of secrets. Several tests depend on the order of their
 * calls, since a later call continues with the `next`, the id or the log of an earlier one.
 */
import { writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect, test, vi } from 'vitest'
import { useEngine } from '../../protocol/test/engine-for-tests'
import { serve } from '../../protocol/test/servers'
import { agentTools, written } from '../test/agent-tools'

const engine = useEngine()

/**
 * Refers to itself through `children`, so a check has to follow the reference again at each level.
 * The limits on `name`, `kind` and further members are each broken by a row below.
 */
const tree = {
  type: 'object',
  required: ['name'],
  properties: {
    name: { type: 'string', maxLength: 3 },
    kind: { enum: ['leaf', 'twig'] },
    secret: { type: 'string', writeOnly: true },
    children: { type: 'array', items: { $ref: '#/components/schemas/Tree' } },
  },
  additionalProperties: false,
}
const json = { 'Content-Type': 'application/json' }
/**
 * Puts the leaf two levels down, so its problems are reported at `/children/0/children/0`. The
 * levels above it keep to the schema, which leaves the leaf as the only breach.
 */
const deep = (leaf: unknown) => JSON.stringify({ name: 'a', children: [{ name: 'b', children: [leaf] }] })

// Each row is one answer of the server with a single breach, and a piece of the message that has
// to name it. In the last row the header is read as a list: 7 is an integer, "many" is not.
test.each<[breach: string, status: number, headers: Record<string, string>, body: string, problem: string]>([
  [
    'a member that is missing far down',
    200,
    json,
    deep({}),
    "/children/0/children/0 must have required property 'name'",
  ],
  ['a value of the wrong type', 200, json, deep({ name: 5 }), '/children/0/children/0/name must be string'],
  [
    'a value that is none of those allowed',
    200,
    json,
    deep({ name: 'a', kind: 'x' }),
    'allowed values: leaf, twig',
  ],
  ['a member too many', 200, json, deep({ name: 'a', age: 1 }), 'must NOT have additional properties: age'],
  ['a text too long', 200, json, deep({ name: 'long' }), 'must NOT have more than 3 characters'],
  ['another status', 201, json, deep({ name: 'a' }), '201 is none of: 200, 404'],
  [
    'another kind of body',
    200,
    { 'Content-Type': 'text/html' },
    '<p>',
    'text/html is none of: application/json',
  ],
  ['no body', 200, json, '', 'An empty body is none of: application/json'],
  ['no JSON', 200, json, '{', 'JSON'],
  ['a header that is missing', 404, {}, '', 'There is no header X-Reason'],
  ['a header of the wrong type', 404, { 'X-Reason': '7, many' }, '', 'X-Reason: '],
])('a breach of the contract is found: %s', async (_, status, headers, body, problem) => {
  // The same answer goes to whatever is asked, so the outcome depends on the row alone.
  const baseUrl = await serve((_, response) => void response.writeHead(status, headers).end(body))
  const content = { 'application/json': { schema: { $ref: '#/components/schemas/Tree' } } }
  const reason = {
    headers: { 'X-Reason': { required: true, schema: { type: 'array', items: { type: 'integer' } } } },
  }
  const responses = { 200: { description: 'ok', content }, 404: { description: 'gone', ...reason } }
  // Nobody has asked to send the second.
  const paths = { '/trees': { get: { responses }, post: { responses } } }
  const document = { paths, components: { schemas: { Tree: tree } } }
  const call = await agentTools(engine, written({ openapi: '3.1.0', ...document }), baseUrl)
  const report = JSON.parse(await call('run_contract_tests'))
  // Exactly one failure, though the document has two operations: the `post` must be neither sent
  // nor counted as refused.
  expect(report).toMatchObject({ passed: 0, failed: 1, refused: 0 })
  expect(report.results[0].problems.join('\n')).toContain(problem)
  // The same breach has to show up as one drift, again without the `post`.
  expect(JSON.parse(await call('detect_drift')).drifts).toHaveLength(1)
})

// In the first row the schema refers to something that does not exist, in the second the body is
// XML. Both answers have a documented status and type, so only the schema is left unchecked.
test.each([
  ['application/json', { $ref: '#/components/schemas/Nowhere' }, '#/components/schemas/Nowhere'],
  ['application/xml', { type: 'object', required: ['id'] }, 'application/xml'],
])('what nobody can check has not passed: %s', async (type, schema, unchecked) => {
  const baseUrl = await serve(({ headers }, response) => {
    // JSON has to come first in the Accept header even where the document names only XML.
    expect(headers.accept).toMatch(/^application\/json/)
    response.setHeader('Content-Type', type).end(type.endsWith('xml') ? '<a/>' : '{}')
  })
  const responses = { 200: { description: 'ok', content: { [type]: { schema } } } }
  const document = { openapi: '3.1.0', paths: { '/a': { get: { operationId: 'readA', responses } } } }
  const call = await agentTools(engine, written(document), baseUrl)
  // Such an answer counts neither as passed nor as failed, and the result says what could not be
  // checked. The operation is asked for by its id but reported by its ref.
  expect(JSON.parse(await call('run_contract_tests', { refs: ['readA'] }))).toMatchObject({
    passed: 0,
    unchecked: 1,
    results: [{ ref: 'GET /a', verdict: 'unchecked', unchecked: [unchecked] }],
  })
})

test('a run ends in time with what it found, and goes on from there', async () => {
  const shop = { name: 'X-Shop', in: 'header', required: true, example: 'of the document' }
  const ok = { parameters: [shop], responses: { 200: { description: 'ok' }, 401: { description: 'Who?' } } }
  // The `delete` gives the run a way to remove what the `post` has made: the Location `/things/9`
  // fits the path `/things/{id}`.
  const things = {
    '/things': { post: { responses: { 201: { description: 'made' } } } },
    '/things/{id}': {
      delete: { parameters: [{ name: 'id', in: 'path', required: true }], responses: ok.responses },
    },
  }
  const paths = {
    ...things,
    ...Object.fromEntries([1, 2, 3, 4, 5, 6, 7].map((at) => [`/${at}`, { get: ok }])),
  }
  const made = new Set<string>()
  const shops = new Set<string>()
  // Plays an API that remembers what was made and which `X-Shop` values came in. `headersDistinct`
  // keeps repeated headers apart, so a value sent twice would show up as a joined text.
  const baseUrl = await serve(({ method, url = '', headersDistinct }, response) => {
    if (method === 'POST') {
      made.add('/things/9')
      return response.writeHead(201, { Location: '/things/9' }).end()
    }
    if (method === 'DELETE') made.delete(url)
    else shops.add(String(headersDistinct['x-shop']))
    // Four at once: who comes last has to wait.
    if (/[2456]/.test(url)) return
    response.writeHead(url === '/3' ? 401 : 200).end()
  })
  const call = await agentTools(engine, written({ openapi: '3.1.0', paths }), baseUrl)
  const refs = ['POST /things', ...[1, 2, 3, 4, 5, 6, 7].map((at) => `GET /${at}`)]
  const args = { refs, headers: { 'x-shop': 'ours' } }
  const report = JSON.parse(await call('run_contract_tests', { ...args, seconds: 1 }))
  // Of the eight refs, `POST /things` and `GET /1` pass, `GET /3` is refused with 401, and 2, 4, 5
  // and 6 fail for want of an answer. That makes seven, so `next` is 7, the index of `GET /7`,
  // which never got its turn.
  expect(report).toMatchObject({ passed: 2, failed: 4, refused: 1, stopped: expect.any(String), next: 7 })
  expect(report.results.at(-1)).toMatchObject({
    ref: expect.stringMatching(/GET \/[2456]/),
    problems: ['There was no answer before the run was over.'],
  })
  expect([...made], 'what a test has made goes with it, also when its time is over').toEqual([])
  // `total` still counts all eight refs, while only the one from index 7 on is run.
  expect(JSON.parse(await call('run_contract_tests', { ...args, from: report.next }))).toMatchObject({
    total: 8,
    passed: 1,
    results: [{ ref: 'GET /7' }],
  })
  // The header of the caller replaces the example of the document in both runs; a single "of the
  // document" would make a second entry.
  expect([...shops]).toEqual(['ours'])
})

test('of an API with 1,200 operations each answer can be read, and each name in it leads on', async () => {
  // Finds the installed package through its package.json and then swaps the file name, which gives
  // the path of the large document beside it.
  const packages = createRequire(import.meta.url).resolve('@octokit/openapi/package.json')
  const call = await agentTools(engine, packages.replace('package.json', 'generated/api.github.com.json'))
  await call('spec_overview')
  const refs: string[] = []
  // The last page has no `next`, which ends the loop.
  for (let from: number | undefined = 0; from !== undefined; ) {
    const { operations, next } = JSON.parse(await call('list_operations', { from }))
    refs.push(...operations.map(({ ref }: { ref: string }) => ref))
    from = next
  }
  expect(refs.length).toBeGreaterThan(1200)
  // All words must match: "issues" alone would find many, but no operation holds "of-zebras".
  expect(JSON.parse(await call('list_operations', { query: 'issues of-zebras' })).operations).toEqual([])

  const named = new Set<string>()
  // Searches the raw text for quoted local references, so it catches names in lists of what was
  // left out as well as each `$ref`.
  const collect = (text: string) => {
    for (const [, name] of text.matchAll(/"(#\/[^"]+)"/g)) named.add(name!)
  }
  // A sample keeps the test short: each 60th operation, then each 7th name found. No `expect` is
  // needed, because `get_schema` throws for a name that leads nowhere.
  for (const ref of refs.filter((_, index) => index % 60 === 0)) collect(await call('get_operation', { ref }))
  for (const name of [...named].filter((_, index) => index % 7 === 0)) await call('get_schema', { name })
  const schemas = async (from: number) =>
    JSON.parse(await call('get_schema', { name: '#/components/schemas', from }))
  const first = await schemas(0)
  const second = await schemas(first.next)
  expect(second.next).toBeGreaterThan(first.next)
  // The second page must go on after the first, not begin again.
  expect(Object.keys(second.value)).not.toContain(Object.keys(first.value)[0])

  const { id } = JSON.parse(await call('start_mock_server'))
  await call('list_mock_servers', { mockId: id })
  for (const name of ['datamodel_reconcile', 'datamodel_report', 'datamodel_deployment_script']) {
    await call(name)
    // With `from` the answer has to differ from the first page, which shows that the argument is
    // not ignored.
    expect(await call(name, { from: 50 })).not.toBe(await call(name))
    expect(await call(name, { tables: ['branch_protections'] })).toContain('protection_url')
  }
})

test('a mock server answers what the document says by now', async () => {
  const answering = (value: string) => ({
    paths: { '/word': { get: { responses: { 200: { content: { 'text/plain': { example: value } } } } } } },
  })
  const path = written(answering('old'))
  const call = await agentTools(engine, path)
  const { url } = JSON.parse(await call('start_mock_server'))
  const word = async () => (await fetch(`${url}/word`)).text()
  expect(await word()).toBe('old')
  // The server is not started again: it has to notice the new file by itself, so the test asks
  // again until the word changes, for ten seconds at most.
  writeFileSync(path, JSON.stringify(answering('another')))
  await vi.waitFor(async () => expect(await word()).toBe('another'), { timeout: 10_000, interval: 200 })

  // Its log is emptied once all of it was read.
  const [{ id }] = JSON.parse(await call('list_mock_servers')).items
  const log = async (args: object) => JSON.parse(await call('get_mock_requests', { mockId: id, ...args }))
  // How many requests there were depends on how often the test had to ask, so the numbers below
  // are derived from `total`. With 3 requests, a limit of 2 leaves one unread and `clear` does
  // nothing; reading from 2 on reaches the end and empties the log.
  const { total } = await log({})
  expect(await log({ limit: total - 1, clear: true })).toMatchObject({ next: total - 1, cleared: false })
  expect(await log({ from: total - 1, clear: true })).toMatchObject({ total, cleared: true })
  expect(await log({})).toMatchObject({ total: 0 })
})

test('no agent reads the secrets of a document, wherever it repeats them', async () => {
  // The password is secret by its name. The memo has a harmless name but repeats the same value
  // within a sentence, so hiding by name alone would not be enough.
  const properties = {
    password: { type: 'string', example: 'Tr0ub4dor&3' },
    memo: { type: 'string', example: 'in with Tr0ub4dor&3' },
  }
  const document = {
    openapi: '3.1.0',
    info: { title: 'Shop', version: '1' },
    paths: {
      '/users': {
        get: {
          responses: {
            200: {
              description: 'All',
              content: {
                'application/json': {
                  schema: { type: 'array', items: { $ref: '#/components/schemas/User' } },
                },
              },
            },
          },
        },
      },
    },
    components: { schemas: { User: { type: 'object', properties } } },
  }
  const call = await agentTools(engine, written(document))
  const schema = await call('get_schema', { name: 'User' })
  // Only the secret is replaced, and the words around it stay.
  expect(schema).toContain('in with [redacted]')
  const script = await call('datamodel_deployment_script', {})
  // Makes sure that the script holds rows of example data; without them the last check would prove
  // nothing.
  expect(script).toContain('INSERT INTO')
  // Looks for the beginning of the secret only, so a half-hidden or differently escaped one is
  // caught too.
  expect(schema + script).not.toContain('Tr0ub4')
})
