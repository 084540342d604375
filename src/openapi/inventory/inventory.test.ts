/*
 * Checks the path from a parsed API document to what is told about it: building an inventory,
 * resolving a written reference to one endpoint id, ranking candidates, and writing a digest of
 * bounded size. Small documents are built inline, so each expectation can be traced by hand. One
 * test reads a large real document from an installed package and needs it in node_modules.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseSpecCached } from '../parse-spec'
import { buildApiInventory } from './build-inventory'
import { normalizeEndpointPath } from './endpoint-path'
import { didYouMeanHint, findEndpointCandidates, resolveEndpointRef } from './match-endpoint'
import { digestFor } from './question-digest'

/**
 * The builder answers undefined for what is no API document, so the assertion holds only for tests
 * that pass proper paths.
 */
const inventoryOf = (paths: object, more: object = {}) => buildApiInventory({ paths, ...more })!
/**
 * The order of the arguments becomes the order of the endpoints, which decides between equals.
 */
const get = (...paths: string[]) => inventoryOf(Object.fromEntries(paths.map((path) => [path, { get: {} }])))

test('an inventory tells what a document offers', () => {
  const shop = inventoryOf(
    {
      '/v1/orders': {
        parameters: [{}],
        get: { security: [], tags: ['orders', 1] },
        post: { summary: ' Create order ', requestBody: { $ref: '#/x' } },
      },
      '/live': { get: { responses: { 200: { content: { 'text/event-stream': {} } } } } },
      '/ask': { 'x-websocket': true, get: { 'x-protocol': ' SOAP ' }, put: {} },
      '/{id}': { get: {} },
      pets: { get: {} },
    },
    {
      info: { title: 'Shop' },
      security: [{ key: [] }],
      components: { schemas: { A: {} }, securitySchemes: { key: {} } },
    },
  )
  // Six, as "pets" lacks the leading slash and is skipped, and "x-websocket" beside the methods
  // adds neither an endpoint nor a protocol. The tag 1 is dropped because it is no string.
  expect(shop).toMatchObject({
    version: '1.0.0',
    protocols: ['http', 'soap', 'sse'],
    tags: ['orders'],
    endpointCount: 6,
  })
  // An empty security list on the operation lifts the document-wide one, and parameters declared
  // on the path count for its operations.
  expect(shop.endpoints[0]).toMatchObject({ id: 'GET /v1/orders', secured: false, hasParams: true })
  // POST has no tag, so its group comes from the path, past "v1"; "/{id}" has no fixed name and
  // goes to General.
  expect(JSON.parse(shop.digest)).toEqual({
    title: 'Shop',
    version: '1.0.0',
    endpointCount: 6,
    schemaCount: 1,
    protocols: ['http', 'soap', 'sse'],
    auth: ['key'],
    groups: {
      orders: ['GET /v1/orders', 'POST /v1/orders — Create order [auth,body]'],
      live: ['GET /live [auth,sse]'],
      ask: ['GET /ask [auth,soap]', 'PUT /ask [auth]'],
      General: ['GET /{id} [auth]'],
    },
    truncated: 0,
  })
  expect([null, {}, { paths: [] }].map(buildApiInventory)).toEqual([undefined, undefined, undefined])
})

// A sole partial fit is accepted, but two equal fits give nothing. Without its slash, "pets//1/"
// makes the whole text an operation name, which no endpoint has.
test.each<[string, string[], string | undefined]>([
  ['GET /pets/1', ['/pets/{id}'], 'GET /pets/{id}'],
  ['get pets//1/', ['/pets/{id}'], undefined],
  ['get /pets//1/', ['/pets/{id}'], 'GET /pets/{id}'],
  ['GET /pets/1', ['/pets/{id}', '/pets/{name}'], undefined],
  ['GET /pets/mine', ['/pets/{id}', '/pets/mine'], 'GET /pets/mine'],
  ['GET /pets', ['/pets/{id}'], 'GET /pets/{id}'],
  ['GET /pets', ['/pets/{id}', '/pets/{id}/toys'], undefined],
  ['GET /anything', ['/'], undefined],
  ['/pets', ['/pets', '/pets/{id}'], 'GET /pets'],
  ['DELETE /pets', ['/pets'], undefined],
  ['', ['/'], undefined],
])('%s among %j means %s', (ref, paths, id) => {
  expect(resolveEndpointRef(get(...paths), ref)).toBe(id)
})

test('what is not found is looked for under other names', () => {
  const inventory = inventoryOf({ '/pets/{id}': { get: { operationId: 'showPet', summary: 'One pet' } } })
  expect(resolveEndpointRef(inventory, 'SHOWPET')).toBe('GET /pets/{id}')
  const found = (ref: unknown) =>
    findEndpointCandidates(inventory, ref).map(({ score, reason }) => [score, reason])
  expect(found('DELETE /pets/1')).toEqual([[0.9, 'parameterized path (different method)']])
  expect(found('one pet')).toEqual([[0.5, 'similar name']])
  // One name of two is shared: 1 / (2 + 1 - 1) = 0.5, times 0.4 gives 0.2.
  expect(found('/store/pets')).toEqual([[0.2, 'similar path']])
  expect([found('/shops'), found(null)]).toEqual([[], []])
  const many = Array.from({ length: 7 }, (_, id) => ({ id: `GET /${id}` }))
  expect([didYouMeanHint([]), didYouMeanHint(many)]).toEqual([
    '',
    ' Did you mean: GET /0, GET /1, GET /2, GET /3, GET /4?',
  ])
})

test.each([
  ['pets//1/', '/pets/1'],
  ['', '/'],
  ['///', '/'],
])('%j is the path %s', (text, path) => {
  expect(normalizeEndpointPath(text)).toBe(path)
})

test('of a large document, a digest lists what the question is about', () => {
  const folder = join(import.meta.dirname, '../../../node_modules/@octokit/openapi/generated')
  const document = parseSpecCached(readFileSync(join(folder, 'api.github.com.json'), 'utf8'))
  const inventory = buildApiInventory(document)!
  for (const [question, id] of [
    ['How do I create an issue in a repository?', 'POST /repos/{owner}/{repo}/issues'],
    ['delete a branch protection rule', 'DELETE /repos/{owner}/{repo}/branches/{branch}/protection'],
    ['Why does GET /repos/octo/hello/pulls/5 fail?', 'GET /repos/{owner}/{repo}/pulls/{pull_number}'],
    ['Show me how to star a repository', 'PUT /user/starred/{owner}/{repo}'],
    ['rate limit', 'GET /rate_limit'],
  ]) {
    const digest = digestFor(inventory, question!)
    // The groups are flattened because only presence matters here, not the group. The blank after
    // the id keeps a longer path from passing for the one expected.
    const lines = Object.values<string[]>(JSON.parse(digest).groups).flat()
    expect(
      lines.some((line) => line.startsWith(`${id} `)),
      question,
    ).toBe(true)
    expect([lines.length, JSON.parse(digest).truncated]).toEqual([80, inventory.endpointCount - 80])
    expect(digest.length).toBeLessThan(20_000)
  }
})

test.each([
  ['创建仓库', '我想创建一个仓库'],
  ['Rename repository', 'What can I do with repositories?'],
])('"%s" is found by "%s"', (summary, question) => {
  // A hundred endpoints ahead push "/last" out of the plain digest, so only the question can bring
  // it in. The Chinese texts share the pairs 创建 and 仓库; "repositories" and "repository" share the
  // stem "repositor".
  const paths = Object.fromEntries(
    Array.from({ length: 100 }, (_, index) => [`/${index}`, { get: { summary: `查询${index}` } }]),
  )
  const inventory = inventoryOf({ ...paths, '/last': { post: { summary } } })
  expect(inventory.digest).not.toContain('/last')
  expect(digestFor(inventory, question)).toContain(`POST /last — ${summary}`)
})

test('no name, however long, makes a digest that nobody can send', () => {
  const long = 'x'.repeat(30_000)
  // The long name stands in each path, the tag and the auth scheme. Written out three times it
  // would take 90,000 characters for a single endpoint, so dropping the other eight is not enough
  // to stay below the limit.
  const paths = Object.fromEntries(
    Array.from({ length: 9 }, (_, index) => [`/${index}${long}`, { get: { tags: [long] } }]),
  )
  const { digest } = inventoryOf(paths, { components: { securitySchemes: { [long]: {} } } })
  expect(digest.length).toBeLessThan(45_000)
  expect(JSON.parse(digest)).toMatchObject({ truncated: 8 })
})
