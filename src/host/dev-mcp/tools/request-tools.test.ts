/*
 * Tests which server a request of an agent goes to, when credentials may go along, and what the
 * answers say when something is refused or asked for wrongly. Real servers and a proxy on this
 * machine take the requests, so the tests check what arrived and not only what was returned. Some
 * tests run send_request alone with a small context; the others go through the whole list of tools
 * on a document written to disk.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useEngine } from '../../protocol/test/engine-for-tests'
import { echo, serve, serveProxy } from '../../protocol/test/servers'
import { hostForTests } from '../../test/host-for-tests'
import { Specification } from '../specification'
import { agentTools, written } from '../test/agent-tools'
import type { ToolContext } from '../tool'
import { requestTools } from './request-tools'

const engine = useEngine()

/** The tool "send_request" for a document, as an agent calls it. */
function sending(document: object, { baseUrl = '', settings = {} } = {}) {
  // Document and settings lie in a folder of their own for each sender, so that the settings of
  // one test do not reach another.
  const { folder } = hostForTests()
  const path = join(folder, 'api.json')
  writeFileSync(path, JSON.stringify({ openapi: '3.1.0', ...document }))
  writeFileSync(join(folder, 'settings.json'), JSON.stringify(settings))
  // The cast hides that only these four members are there. A tool that needs another one of the
  // context finds it undefined here.
  const context = { specification: new Specification(path), baseUrl, engine, folder } as ToolContext
  const tool = requestTools.find(({ name }) => name === 'send_request')!
  // The arguments come after the default ref and can replace it. Each call gets its own time limit
  // of a minute.
  return async (args: object) =>
    (await tool.run({ ref: 'DELETE /pets', ...args }, context, AbortSignal.timeout(60_000))) as {
      status: number
      body: string
    }
}

test('a request goes where the agent, the user or the operation says, and nowhere else', async () => {
  // It hands out a cookie and answers with the one it receives. If the second call sent the cookie
  // back, its body would be "who=ann".
  const real = await serve(({ headers }, response) =>
    response.setHeader('Set-Cookie', 'who=ann').end(headers.cookie ?? 'the real server'),
  )
  const own = await serve((_, response) => response.end('the own server'))
  const local = await serve(echo)
  // DELETE names no server and goes to the document's; PUT has its own, which comes before that.
  const paths = { '/pets': { delete: {}, put: { servers: [{ url: own }] } } }
  const send = sending({ servers: [{ url: real }], paths })
  // Each call speaks for itself.
  for (const _ of [1, 2]) expect((await send({})).body).toBe('the real server')
  expect((await send({ ref: 'PUT /pets' })).body).toBe('the own server')
  for (const baseUrl of [
    local,
    local.replace('http://', ''),
    local.replace('http:', ''),
    local.replace('//', '/'),
  ])
    expect(JSON.parse((await send({ baseUrl })).body).url).toBe('/pets')
  await expect(send({ baseUrl: '/v1' })).rejects.toThrow('"/v1" is no base URL')
  // The user's base URL also works without its scheme, and goes before the server of the document.
  const configured = sending({ servers: [{ url: real }], paths }, { baseUrl: local.replace('http://', '') })
  expect(JSON.parse((await configured({})).body).method).toBe('DELETE')

  // The user was offered the document's first server, and has left it.
  const offered = sending({ servers: [{ url: real }], paths }, { baseUrl: real })
  expect((await offered({ ref: 'PUT /pets' })).body).toBe('the own server')
  // Given by the agent, "/v1" is refused above. As the user's base URL it equals the document's
  // first server and counts as no choice, and since it names no host the request reaches the
  // second one.
  const relative = sending({ servers: [{ url: '/v1' }, { url: real }], paths }, { baseUrl: '/v1' })
  expect((await relative({})).body).toBe('the real server')
})

test("requests of an agent leave by the user's proxy", async () => {
  // The names that end in .example or .test belong to no real host. These requests can arrive only
  // because the proxy gets the full URL and answers in the host's place.
  const proxy = await serveProxy()
  const settings = { proxy: { mode: 'custom', url: proxy.url } }
  const send = sending(
    { servers: [{ url: 'http://inside.example/v1' }], paths: { '/pets': { delete: {} } } },
    { settings },
  )
  expect((await send({})).body).toBe('by proxy')
  expect(proxy.seen).toEqual(['http://inside.example/v1/pets undefined'])
})

test('an agent signs in at servers of the document and of its user, and nowhere else', async () => {
  const proxy = await serveProxy()
  const settings = { proxy: { mode: 'custom', url: proxy.url } }
  const document = {
    info: { title: 'Pets' },
    servers: [{ url: 'http://pets.test' }],
    paths: { '/pets': { delete: {} } },
  }
  const send = sending(document, { settings, baseUrl: 'http://staging.test' })
  const values = { header: { Authorization: 'Bearer a-live-key-1' } }
  // The first is a server of the document. Undefined leaves the choice to the context, which is
  // the user's staging server. Both may get the Authorization header.
  for (const baseUrl of ['http://pets.test', undefined]) await send({ baseUrl, values })
  // Without credentials the foreign host is allowed, so what is refused below is the credentials
  // and not the host.
  await send({ baseUrl: 'http://evil.test' })
  // Each line that the proxy has seen starts with the URL, and what follows the first space is cut
  // off.
  expect(proxy.seen.map((line) => line.split(' ')[0])).toEqual(
    ['pets', 'staging', 'evil'].map((name) => `http://${name}.test/pets`),
  )
  const signed = { auth: { type: 'aws4', accessKey: 'me', secretKey: 'a-live-key-2' } }
  // Credentials can come as a plain header value or as a signature to be made; both ways have to
  // be stopped.
  for (const proof of [{ values }, signed])
    await expect(send({ baseUrl: 'http://evil.test', ...proof })).rejects.toThrow(
      'Nothing was sent: evil.test gets no credentials of Pets. Only servers of the document',
    )
  // Still the three requests from before: the refusal came before anything left.
  expect(proxy.seen).toHaveLength(3)
})

test('what a server refuses has not passed, and an agent learns what to do about it', async () => {
  const closed = await serve((_, response) => response.writeHead(401).end())
  // "interger" is no type of JSON Schema, so no answer can be checked against this schema,
  // whatever the server sends.
  const schema = { type: 'object', properties: { id: { type: 'interger' } } }
  const ok = { 200: { description: '', content: { 'application/json': { schema } } } }
  // A body of over three million characters, which has to be read to its end to be valid JSON.
  const large = JSON.stringify({ id: 'x'.repeat(3_000_000) })
  const open = await serve((_, response) => response.setHeader('Content-Type', 'application/json').end(large))
  const path = written({ openapi: '3.1.0', paths: { '/pets': { get: { responses: ok } } } })
  // The document has a single operation, so its first result is the only one. Only the server
  // differs between the two calls.
  const tested = async (baseUrl: string) => {
    const call = await agentTools(engine, path, baseUrl)
    return JSON.parse(await call('run_contract_tests')).results[0]
  }
  expect(await tested(closed)).toMatchObject({
    verdict: 'refused',
    reason: expect.stringContaining('"headers"'),
  })
  // A long answer is read, and a fault in the document itself is not the server's.
  expect(await tested(open)).toMatchObject({
    verdict: 'unchecked',
    unchecked: [expect.stringContaining('The schema itself is wrong')],
  })
})

test('what an agent asks for wrongly, or can not know, is told it in words that lead on', async () => {
  const closed = { 200: { description: '' } }
  // An empty entry in the security of listPets makes signing in optional, while the POST asks for
  // it. Two operations share the id "change", so that id alone can not tell which is meant.
  const paths = {
    '/pets': {
      get: { operationId: 'listPets', security: [{}, { pass: [] }], responses: closed },
      post: { operationId: 'change', security: [{ pass: [] }], responses: closed },
    },
    '/shops/{shopId}': { get: { operationId: 'change', responses: closed } },
  }
  const path = written({ openapi: '3.1.0', paths })
  const open = await serve((_, response) => response.end('{"items":[{"id":7}],"total":1}'))
  const call = await agentTools(engine, path, open)
  const ask = async (name: string, args: object) => JSON.parse(await call(name, { ...args }))
  // The JSON pointer picks one value, and the body is its text: "7" and not the number.
  expect((await ask('send_request', { ref: 'listPets', pick: '/items/0/id' })).body).toBe('7')
  // An index beyond the end, another path language and a misspelt member. All three give an empty
  // body and name what is there, beginning with /items.
  for (const pick of ['/items/5/id', '$.items[0]', '/item'])
    expect(await ask('send_request', { ref: 'listPets', pick })).toMatchObject({
      body: '',
      nothingPicked: expect.stringMatching(/nothing at .* There is: \/items/),
    })
  // A miss by id, by path, and by path with a method that the path does not have. The last still
  // leads to GET /shops/{shopId}, the one operation there.
  for (const [ref, meant] of [
    ['listPet', 'GET /pets'],
    ['GET /pet', 'GET /pets'],
    ['DELETE /shop/{id}', 'GET /shops/{shopId}'],
  ])
    await expect(call('get_operation', { ref })).rejects.toThrow(`Did you mean: ${meant}`)
  // An id used twice is not settled by taking the first; the error names both operations.
  await expect(call('get_operation', { ref: 'change' })).rejects.toThrow('POST /pets, GET /shops/{shopId}')
  for (const [ref, isOptional] of [
    ['GET /pets', true],
    ['POST /pets', false],
  ])
    expect(await ask('get_auth_requirements', { ref })).toMatchObject({ isOptional })

  const guarded = await serve((_, response) => response.writeHead(401).end())
  // A refusal is no drift: nothing counts as compared, and the reason tells what to do. Operations
  // with the same reason are put together, and the POST is listed apart with a reason of its own.
  const drift = JSON.parse(await (await agentTools(engine, path, guarded))('detect_drift'))
  expect(drift).toMatchObject({
    compared: 0,
    drifts: [],
    notCompared: [
      { reason: expect.stringContaining('Give credentials'), refs: ['GET /pets', 'GET /shops/{shopId}'] },
      { reason: expect.stringContaining('may change data'), refs: ['POST /pets'] },
    ],
  })

  // The brace is never closed, so the file can not be parsed. The tools made before have to notice
  // that it changed under the same path.
  writeFileSync(path, 'openapi: 3.1.0\npaths: {\n')
  // The flag "s" lets the dot match line breaks, as the message may run over several lines between
  // the path and the hint.
  for (const tool of ['spec_overview', 'detect_drift'])
    await expect(call(tool)).rejects.toThrow(new RegExp(`${path}.*validate_spec`, 's'))
  // This tool is where the errors point to, so it has to answer with its findings and not throw,
  // on a later page too.
  for (const from of [0, 1]) expect(await ask('validate_spec', { from })).toMatchObject({ valid: false })
})
