/*
 * Tests the mocks from outside: all but one test start them through the messages of a host and
 * then call them over real HTTP with `fetch`. `openMocks` sets up the host and helpers for one
 * test; its `start` gives the running mock and a `get` that reduces an answer to status, content
 * type and body. What a mock has noted is read back with `mock:requests`, so those tests send
 * their requests one after another and compare them in that order.
 */
import { createServer } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import type { MockedDocument, MockOptions } from '../../bridge/services/mock'
import { parseYaml } from '../../openapi/parse-spec'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { Mocks } from './mocks'
import { serveMock } from './serve-mock'

/**
 * The paths overlap on purpose: a fixed one, one with a parameter, one with two parameters in a
 * segment and one that takes the rest all begin with /pets.
 */
const pets = parseYaml(`
openapi: 3.1.0
servers: [{ url: /local }, { url: 'https://api.test/{version}/', variables: { version: { default: v1 } } }]
paths:
  /pets:
    get: { responses: { 404: {}, 200: { $ref: '#/components/responses/pets' } } }
    post: { responses: { 201: { content: { text/plain: { example: made } } } } }
  /pets/mine:
    get: { responses: { 200: { content: { text/plain: { example: mine } } } } }
  /cafés:
    get: { responses: { 200: { content: { text/plain: { example: café } } } } }
  /pets/{id}:
    get: { responses: { 200: { content: { text/plain: { example: any } } } } }
    delete: { responses: { 204: { description: Gone } } }
  /pets/{from}-{to}.csv:
    get: { responses: { 200: { content: { text/csv: { example: 'a,b' } } } } }
  /pets/{id}/{rest+}:
    get: { responses: { 200: { content: { text/plain: { example: rest } } } } }
  /news:
    get: { responses: { 200: { content: { text/event-stream: { itemSchema: { const: 1 } } } } } }
  /lines:
    get: { responses: { 200: { content: { application/x-ndjson: { schema: { type: object }, example: [{ a: 1 }, { a: 2 }] } } } } }
  /socket:
    get: { responses: { 101: {} } }
    additionalOperations: { VIEW: { responses: { 200: {} } } }
  /others:
    get: { responses: { default: { content: { text/plain: { example: other }, application/json: { example: [1] } } } } }
components:
  responses:
    pets: { content: { application/json: { schema: { type: array, items: { enum: [cat] } } } } }
`)

function openMocks() {
  const { host } = hostForTests()
  // The mocks run in the process of the test here, not in one of their own.
  serveMock(host, (onChanged) => new Mocks(onChanged))
  onTestFinished(() => host.shutdown())
  const { ask, heard } = windowOf(host)
  return {
    ask,
    heard,
    async start(options: MockOptions = {}, spec: unknown = pets) {
      const { mock } = await ask('mock:start', { spec: spec as MockedDocument, ...options })
      // The content type is compared as a whole, so an added charset would fail the tests.
      const get = async (path: string, init?: RequestInit) => {
        const answer = await fetch(mock!.url + path, init)
        return [answer.status, answer.headers.get('content-type'), await answer.text()]
      }
      return { mock: mock!, get }
    },
  }
}

test('each operation answers what the document says, below the path of its server', async () => {
  const { start } = openMocks()
  const { mock, get } = await start()
  // The path comes from the second server, whose variable gets its default; the first one has no
  // host.
  expect(mock).toMatchObject({ basePath: '/v1', requestCount: 0 })
  // VIEW is the thirteenth operation. Node does not know this method, so it gets no route.
  expect(mock.routes).toHaveLength(12)
  const json = 'application/json'
  // The 200 is answered although the document writes the 404 before it, and the query plays no
  // part in finding the route.
  expect(await get('/v1/pets?limit=1')).toEqual([200, json, '["cat"]'])
  expect(await get('/v1/pets', { method: 'POST' })).toEqual([201, 'text/plain', 'made'])
  expect(await get('/v1/pets/mine')).toEqual([200, 'text/plain', 'mine'])
  expect(await get('/v1/caf%C3%A9s')).toEqual([200, 'text/plain', 'café'])
  // An encoded slash does not split the segment, so this is one id and not an id with a rest.
  expect(await get('/v1/pets/a%2Fb')).toEqual([200, 'text/plain', 'any'])
  expect(await get('/v1/pets/1-7.csv')).toEqual([200, 'text/csv', 'a,b'])
  // `from` would be empty here, which a parameter may not be, so the whole segment is taken as an
  // id.
  expect(await get('/v1/pets/-7.csv')).toEqual([200, 'text/plain', 'any'])
  // "mine" is a fixed path only by itself; with more segments behind it, it is an id like any
  // other.
  for (const id of ['7', 'mine'])
    expect(await get(`/v1/pets/${id}/photos/1`)).toEqual([200, 'text/plain', 'rest'])
  expect(await get('/v1/pets/7', { method: 'DELETE' })).toEqual([204, null, ''])
  expect(await get('/v1/pets/7', { method: 'HEAD' })).toEqual([200, 'text/plain', ''])
  // Each item becomes an event of its own, ended by an empty line.
  expect(await get('/v1/news')).toEqual([200, 'text/event-stream', 'data: 1\n\n'])
  // The list of the example is written as one line per item, without brackets.
  expect(await get('/v1/lines')).toEqual([200, 'application/x-ndjson', '{"a":1}\n{"a":2}\n'])
  const accept = (Accept: string) => get('/v1/others', { headers: { Accept } })
  // JSON is preferred where the caller likes all types equally, though the document names
  // text/plain first.
  expect(await accept('*/*')).toEqual([200, 'application/json', '[1]'])
  expect(await accept('text/*;q=0.5, application/vnd.pets+json, */*;q=0.1')).toEqual([200, json, '[1]'])
  // A caller that accepts none of the types still gets an answer rather than a 406.
  expect(await accept('image/png')).toEqual([200, 'application/json', '[1]'])
  expect((await get('/v1/socket'))[0]).toBe(501)
  // The base path counts by whole segments, so /v10 is not below /v1, and a slash at the end makes
  // another path.
  for (const path of ['/pets', '/v10/pets', '/v1/pets/', '/v1']) expect((await get(path))[0]).toBe(404)
  expect((await get('/pets'))[2]).toContain('Its paths begin with /v1.')
})

test('XML has the elements and attributes that the schemas name', async () => {
  const { start } = openMocks()
  const { get } = await start(
    {},
    parseYaml(`
paths:
  /pets:
    get: { responses: { 200: { content: { application/xml: { schema: { type: array, items: { $ref: '#/components/schemas/Pet' } } } } } } }
components:
  schemas:
    Named: { properties: { name: { const: 'a & b' } } }
    Pet:
      type: object
      allOf: [{ $ref: '#/components/schemas/Named' }]
      properties:
        id: { const: 7, xml: { attribute: true } }
        photos: { type: array, items: { const: p, xml: { name: photo } }, xml: { wrapped: true } }
        tags: { type: array, items: { const: t }, xml: { name: ignored } }
`),
  )
  // The list itself has no name and becomes `root`, while its items are named after the schema
  // they refer to. `photos` is wrapped and so has an element around its items. `tags` is not, so
  // the name given to the list is ignored and the item keeps that of the property.
  expect(await get('/pets')).toEqual([
    200,
    'application/xml',
    `<?xml version="1.0" encoding="UTF-8"?>
<root>
  <Pet id="7">
    <name>a &amp; b</name>
    <photos>
      <photo>p</photo>
    </photos>
    <tags>t</tags>
  </Pet>
</root>`,
  ])
})

test('headers, failures and files are as the document has them, which may lack a title', async () => {
  const { ask, start } = openMocks()
  const spec = parseYaml(`
swagger: '2.0'
securityDefinitions: { key: { type: apiKey, in: header, name: X-Key } }
paths:
  /old:
    get:
      responses:
        302: { description: Moved, headers: { Location: { type: string }, X-Left: { type: integer, minimum: 5 } } }
        422: { description: Wrong, schema: { properties: { error: { enum: [too long] } } } }
  /pets:
    post:
      consumes: [application/json]
      parameters:
        - { name: limit, in: query, type: integer, minimum: 1, required: true }
        - { name: pet, in: body, schema: { type: object, required: [name], properties: { name: { type: string } } } }
      responses: { 200: { description: '' } }
  /pets/{id}:
    get:
      security: [{ key: [] }]
      parameters:
        - { name: id, in: path, type: integer, required: true }
        - { name: tags, in: query, type: array, items: { type: string, enum: [tame] } }
      responses: { 200: { description: '' } }
  /file:
    get:
      produces: [application/pdf]
      responses:
        200: { description: '', schema: { type: file }, headers: { Content-Encoding: { type: string, enum: [gzip] } } }
`)
  const { mock, get } = await start({}, spec)
  // Followed, the redirect would lead `fetch` out of the mock and hide the status and headers.
  const moved = await fetch(`${mock.url}/old`, { redirect: 'manual' })
  // Location is only a string in the document, but it gets a URL, as a client could not follow
  // other text. The 5 is the minimum of X-Left.
  expect([moved.status, moved.headers.get('location'), moved.headers.get('x-left')]).toEqual([
    302,
    'https://example.com',
    '5',
  ])
  // The document promises gzip, which the mock leaves out: with that header `fetch` would try to
  // unpack the plain PDF.
  expect((await get('/file'))[2]).toMatch(/^%PDF-/)

  const post = (path: string, body: string) =>
    get(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body })
  await post('/pets?limit=5', '{"name":"Luna"}')
  await post('/pets?limit=few', '{"name":5}')
  // The body is not marked as required, so only the missing query is told.
  await post('/pets', '')
  await post('/pets?limit=0', '{"name":"Luna"}')
  await get('/pets/5?tags=tame', { headers: { 'X-Key': 'any' } })
  await get('/pets/Luna?tags=wild')
  // Half a letter, as old programs write it.
  await get('/pets/L%E4na', { headers: { 'X-Key': 'any' } })
  const { requests } = await ask('mock:requests', { mockId: mock.id })
  // Leaves out the calls of /old and /file, which came before these seven.
  expect(requests!.slice(-7).map(({ problems }) => problems)).toEqual([
    [],
    ['query limit: / must be integer', 'body: /name must be string'],
    ['query limit is missing'],
    ['query limit: / must be >= 1'],
    [],
    [
      'header X-Key is missing to sign in',
      'path id: / must be integer',
      'query tags: /0 must be equal to one of the allowed values: tame',
    ],
    ['path id: / must be integer'],
  ])

  // A played status without a body takes its body from the document's schema for that status.
  const playing = await start({ overrides: { 'GET /old': { status: 422 } } }, spec)
  expect(await playing.get('/old')).toEqual([422, 'application/json', '{"error":"too long"}'])
})

test('what a request lacks is told, wherever it belongs', async () => {
  const { ask, start } = openMocks()
  const { mock, get } = await start(
    {},
    parseYaml(`
openapi: 3.1.0
servers: [{ url: 'https://api.test/v1/shop' }]
components:
  securitySchemes:
    visit: { type: apiKey, in: cookie, name: sid }
    key: { type: apiKey, in: header, name: X-Key }
    login: { type: http, scheme: bearer }
paths:
  /baskets/{id}:
    put:
      security: [{ visit: [] }]
      parameters: [{ name: id, in: path, required: true, schema: { type: integer } }]
      requestBody: { required: true, content: { application/json: { schema: { type: object } } } }
      responses: { 200: { description: '' } }
  /orders:
    get: { security: [{ visit: [], key: [] }, { login: [] }], responses: { 200: { description: '' } } }
`),
  )
  // In the second case the cookie `sidebar` begins like `sid` but must not pass for it. The
  // content type is wrong there too, and then the body is not checked any further.
  const cases: [RequestInit, string[]][] = [
    [{ headers: { Cookie: 'lang=en; sid=9f8e', 'Content-Type': 'application/json' }, body: '{}' }, []],
    [
      { headers: { Cookie: 'lang=en; sidebar=1', 'Content-Type': 'text/csv' }, body: '1' },
      ['cookie sid is missing to sign in', 'body is text/csv, not application/json'],
    ],
    [{ headers: { Cookie: 'sid=1', 'Content-Type': 'application/json' }, body: '{' }, ['body is no JSON']],
    [{ headers: { Cookie: 'sid=1' } }, ['body is missing']],
  ]
  // Awaited one by one, because the problems are compared with the cases by position.
  for (const [request] of cases) await get('/v1/shop/baskets/7', { method: 'PUT', ...request })
  const { requests } = await ask('mock:requests', { mockId: mock.id })
  expect(requests!.map(({ problems }) => problems)).toEqual(cases.map(([, problems]) => problems))

  // One way to sign in is enough, but all of it.
  const ways: [Record<string, string>, string[]][] = [
    [{ Authorization: 'Bearer any' }, []],
    [{ Cookie: 'sid=1', 'X-Key': 'any' }, []],
    [{ Cookie: 'sid=1' }, ['header Authorization is missing to sign in']],
    [{}, ['header Authorization is missing to sign in']],
  ]
  // With `sid` alone the first way to sign in is half done; the complaint then names the other
  // way, which lacks a single header.
  for (const [headers] of ways) await get('/v1/shop/orders', { headers })
  // The limit takes the newest requests, which leaves out those to /baskets.
  const { requests: asked } = await ask('mock:requests', { mockId: mock.id, limit: ways.length })
  expect(asked!.map(({ problems }) => problems)).toEqual(ways.map(([, problems]) => problems))
})

test('failures can be played, slowly, and a front end of any origin may call', async () => {
  const { ask, start } = openMocks()
  const overrides = { 'GET /pets': { status: 503, body: '{"a":1}', media: 'application/json' } }
  const { mock, get } = await start({ latencyMs: 200, overrides, basePath: 'api' })
  // The base path was given without its slash and gets one.
  expect(mock.basePath).toBe('/api')
  const before = performance.now()
  expect(await get('/api/pets')).toEqual([503, 'application/json', '{"a":1}'])
  // A little under the 200 ms, as timers and clock need not agree to the millisecond.
  expect(performance.now() - before).toBeGreaterThan(195)

  // A wrongly written key must fail at the start; ignored, it would let the usual answer pass for
  // the played failure.
  const refusal = await ask('mock:start', {
    spec: pets as MockedDocument,
    overrides: { 'get /pets': { status: 500 } },
  })
  expect(refusal).toMatchObject({
    success: false,
    error: expect.stringContaining('Write it as "GET /pets".'),
  })

  // /pets has no DELETE, yet the preflight allows what the browser asks for. The page then gets to
  // see the real answer instead of an error of its browser.
  const preflight = await fetch(`${mock.url}/api/pets`, {
    method: 'OPTIONS',
    headers: {
      Origin: 'http://localhost:3000',
      'Access-Control-Request-Method': 'DELETE',
      'Access-Control-Request-Headers': 'content-type,x-key',
    },
  })
  expect(preflight.status).toBe(204)
  expect(preflight.headers.get('access-control-allow-methods')).toBe('DELETE')
  expect(preflight.headers.get('access-control-allow-headers')).toBe('content-type,x-key')
})

test('a base path has letters of all languages, and a played failure is the documented one', async () => {
  const { start } = openMocks()
  const error = { type: 'object', required: ['code'], properties: { code: { const: 'no_session' } } }
  const json = (schema: object) => ({ description: '', content: { 'application/json': { schema } } })
  const spec = {
    openapi: '3.1.0',
    servers: [{ url: 'https://api.test/größe/v1' }],
    paths: { '/a': { get: { responses: { 200: json({ const: 'Thank you' }), 401: json(error) } } } },
  } as unknown as MockedDocument
  const { get } = await start({ overrides: { 'GET /a': { status: 401 } } }, spec)
  // `fetch` sends the letters percent-encoded, so the mock has to compare decoded paths.
  expect(await get('/größe/v1/a')).toEqual([401, 'application/json', '{"code":"no_session"}'])
  // The last segment of the base path is not enough; all of it must be there.
  expect((await get('/v1/a'))[0]).toBe(404)
})

test('an answer is of the kind that was asked for, and a page may read its headers', async () => {
  const { start } = openMocks()
  // Writes one variant of a payment as YAML: a fixed `kind` and one more required text.
  const kind = (name: string, member: string) =>
    `{ type: object, required: [kind, ${member}], properties: { kind: { const: ${name} }, ${member}: { type: string } } }`
  const { mock, get } = await start(
    {},
    parseYaml(`
openapi: 3.1.0
paths:
  /pay:
    get:
      responses:
        200:
          headers: { X-Left: { example: 3 } }
          content:
            application/vnd.x.v1+json: { example: 1 }
            application/vnd.x.v2+json:
              schema: { oneOf: [${kind('card', 'number')}, ${kind('transfer', 'iban')}] }
              example: { kind: transfer }
`),
  )
  const answer = await get('/pay', {
    headers: { Accept: 'application/vnd.x.v1+json;q=0.1, application/vnd.x.v2+json' },
  })
  expect(answer[1]).toBe('application/vnd.x.v2+json')
  // The example has only its `kind`. The missing `iban` is filled in for the variant that this
  // kind belongs to, and the kind itself stays.
  expect(JSON.parse(answer[2] as string)).toEqual({ kind: 'transfer', iban: expect.any(String) })

  const others = await start()
  // What is not named takes the weight of the widest range that covers it, and q=0 rules a type
  // out. In the fourth case text/plain has 1 and wins over JSON with 0.5.
  const liked = {
    'application/json': 'application/json',
    'text/html, application/json;q=0.9, */*;q=0.8': 'application/json',
    'text/plain;q=0, */*': 'application/json',
    'application/json;q=0.5, text/*': 'text/plain',
    'image/png': 'application/json',
  }
  for (const [accept, kind] of Object.entries(liked))
    expect((await others.get('/v1/others', { headers: { Accept: accept } }))[1], accept).toBe(kind)
  // A browser shows a page of another origin only a few basic headers; the rest must be listed in
  // this one.
  const seen = await fetch(`${mock.url}/pay`, { headers: { Origin: 'http://localhost:3000' } })
  expect(seen.headers.get('access-control-expose-headers')).toBe('X-Left')
})

test('the log keeps what was asked, without secrets', async () => {
  const { ask, heard, start } = openMocks()
  const { mock, get } = await start()
  const post = (type: string, body: string | Uint8Array<ArrayBuffer>) =>
    get('/v1/pets', { method: 'POST', body, headers: { 'Content-Type': type } })
  await get('/v1/nope;jsessionid=h7Gf53kLs3cret?api_key=s3cret&page=2')
  // All that lies below a telling name is hidden, however deep. The number becomes 0, so the body
  // keeps its shape.
  await post('application/json', '{"user":"ann","login":{"password":{"new":["s3cret"]}},"client_secret":5}')
  // %77 is the letter w: a name has to be decoded before it is judged.
  await post('application/x-www-form-urlencoded', 'user=ann&pass%77ord=s3cret')
  await post(
    'multipart/form-data; boundary=x',
    '--x\r\nContent-Disposition: form-data; name="token"\r\n\r\ns3cret\r\n--x--',
  )
  await post('text/xml', '<login><user>ann</user><password>s3cret</password></login>')
  // It appears under names that tell nothing, inside a sentence and even as a name itself, so only
  // its form can give it away.
  const token = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.s3cret'
  await post(
    'application/json',
    JSON.stringify({ value: token, note: `Bearer ${token}`, list: ['db://me:s3cret@db'], [token]: 1 }),
  )
  await get(`/v1/nope?value=${token}&sig=h7Gf53kLs3cret`)
  // Of a binary body only the size is noted.
  await post('image/png', new Uint8Array([0x89, 0, 1]))

  const { requests } = await ask('mock:requests', { mockId: mock.id, limit: 100 })
  // Catches a leak in whichever field it may be; the list below then shows that the harmless parts
  // are kept.
  expect(JSON.stringify(requests)).not.toContain('s3cret')
  expect(requests).toMatchObject([
    { method: 'GET', path: '/v1/nope;jsessionid=[redacted]?api_key=[redacted]&page=2' },
    {
      matchedRoute: 'POST /pets',
      body: '{"user":"ann","login":{"password":{"new":["[redacted]"]}},"client_secret":0}',
    },
    { body: 'user=ann&pass%77ord=[redacted]' },
    { body: expect.stringContaining('[redacted]') },
    { body: '<login><user>ann</user><password>[redacted]</password></login>' },
    {
      body: '{"value":"[redacted]","note":"Bearer [redacted]","list":["db://[redacted]@db"],"[redacted]":1}',
    },
    { path: '/v1/nope?value=[redacted]&sig=[redacted]' },
    { body: '(3 bytes)' },
  ])
  expect(requests![0]).not.toHaveProperty('matchedRoute')
  // The notice may come later than the answer, so the test waits for it.
  await expect.poll(() => heard('mock:changed').length).toBeGreaterThan(0)

  // Clearing empties the log, but the count of requests stays at the 8 that were sent.
  await ask('mock:requests', { mockId: mock.id, clear: true })
  expect(await ask('mock:requests', { mockId: mock.id })).toEqual({ success: true, requests: [] })
  expect((await ask('mock:list')).mocks).toMatchObject([{ id: mock.id, requestCount: 8 }])
})

test('a mock that is asked all night keeps the newest, and stops though somebody still waits', async () => {
  const mocks = new Mocks()
  // The delay is longer than the test, so each request is still waiting when the mock stops.
  const { id, url } = await mocks.start(pets as MockedDocument, { latencyMs: 60_000 })
  const waiting: Promise<unknown>[] = []
  // Not awaited, as no answer is coming. The `catch` makes a broken connection a plain value that
  // can be compared at the end.
  for (let request = 0; request < 520; request++)
    waiting.push(fetch(`${url}/local/pets?${request}`).catch(() => 'broken off'))
  // A request counts when it arrives, not when it is answered.
  await expect.poll(async () => (await mocks.list())[0]!.requestCount).toBe(520)
  // 520 were sent and more were asked for, but the log holds 500 at most.
  expect(await mocks.requests(id, { limit: 1000 })).toHaveLength(500)
  await mocks.stop(id)
  expect(new Set(await Promise.all(waiting))).toEqual(new Set(['broken off']))
})

test('numbers of examples are answered as they were typed', async () => {
  const { start } = openMocks()
  const { get } = await start(
    {},
    {
      text: `paths:
  /a:
    get:
      responses:
        200:
          content:
            application/json:
              example: { id: 9007199254740993, price: 10.00, ten: 10, rate: 1.50, account: 0000000000000012 }
  /b: { get: { x-rate: { rate: 1.5 } } }`,
    },
  )
  // The id is 2 ** 53 + 1, which a JavaScript number would turn into ...992. 10.00 and 10 are
  // equal, yet each member keeps its own digits. `rate` is also written as 1.5 elsewhere in the
  // document and gets that form. JSON allows no leading zeros, so the account becomes 12.
  expect((await get('/a'))[2]).toBe('{"id":9007199254740993,"price":10.00,"ten":10,"rate":1.5,"account":12}')
})

test('a mock follows its document, but not into a text that is half written', async () => {
  const { ask, start } = openMocks()
  const { mock, get } = await start({ documentId: 'a', overrides: { 'GET /pets': { status: 503 } } })
  // The path is pasted into the YAML as it is, so a caller can add a second path or break the text
  // with it.
  const text = (path: string) => `paths: { ${path}: { get: { responses: { 200: {} } } } }`
  const update = (documentId: string, path: string) =>
    ask('mock:update', { documentId, spec: { text: text(path) } })
  // An update for another document must leave this mock alone.
  await update('b', '/other')
  expect((await get('/v1/pets/mine'))[0]).toBe(200)
  // GET /pets is gone with this text, but its override does not make the update fail.
  expect(await update('a', '/pets: {}, /cats')).toEqual({ success: true })
  const statuses = async () =>
    Promise.all(['/cats', '/pets/mine'].map(async (path) => (await get(`/v1${path}`))[0]))
  // The new text names no server; the mock keeps the base path that it started with.
  expect(await statuses()).toEqual([200, 404])
  // The text cannot be read now, so the update fails and the last good routes go on answering.
  expect(await update('a', '}')).toMatchObject({ success: false })
  expect(await statuses()).toEqual([200, 404])
  expect((await ask('mock:list')).mocks).toMatchObject([{ id: mock.id, routes: [{ path: '/cats' }] }])
})

test('a port that is taken, a document that is none, and the end', async () => {
  const { ask, start } = openMocks()
  const other = createServer()
  // Port 0 lets the system choose a free one, which this server then occupies.
  await new Promise<void>((listening) => other.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void other.close())
  const { port } = other.address() as { port: number }
  expect(await ask('mock:start', { spec: pets as MockedDocument, port })).toEqual({
    success: false,
    error: `Port ${port} is already in use. Choose another one.`,
  })
  // This text is valid YAML, but it gives a mere string and no document.
  expect(await ask('mock:start', { spec: { text: 'no' } })).toMatchObject({ success: false })

  const old = { swagger: '2.0', info: { title: 'Old', version: '1' }, host: 'api.test', basePath: '/v2' }
  const answer = { description: 'ok', schema: { type: 'integer', minimum: 5 } }
  const paths = { '/n': { get: { produces: ['application/json'], responses: { 200: answer } } } }
  // Swagger 2.0 has no servers; the path in front comes from its `basePath`.
  const { get } = await start({}, { ...old, schemes: ['https'], paths })
  expect(await get('/v2/n')).toEqual([200, 'application/json', '5'])

  // With a second mock running, stopping without an id has to end both.
  await start()
  expect(await ask('mock:stop', {})).toEqual({ success: true })
  expect((await ask('mock:list')).mocks).toEqual([])
  // Nobody listens on the port any more, so `fetch` itself fails instead of getting a status.
  await expect(get('/v2/n')).rejects.toThrow()
})
