/*
 * Sends single calls through `callOperation` to real servers on this machine and compares what
 * arrived there, or what came back, with what was given. Most tests go through `call`, which wraps
 * one operation in a minimal document; the HTTP ones mostly use an echo server, whose answer
 * describes the request it received. The later tests take the same entry over the other protocols,
 * so that one shape of answer, with response, error and events, is held to for all of them.
 * Servers are closed when their test ends.
 */
import { createSecureServer } from 'node:http2'
import type { Server } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { startAgent } from '../../../e2e/servers/a2a'
import { startGraphqlServer } from '../../../e2e/servers/graphql'
import { startGrpcServer } from '../../../e2e/servers/grpc'
import { startMcpServer } from '../../../e2e/servers/mcp'
import { startWebSocketServer } from '../../../e2e/servers/websocket'
import { expectSaid } from '../../locales/test/expect-said'
import type { Operation } from '../../openapi/document'
import type { RunnerSettings } from '../../request/model/runner-settings'
import type { OperationCall } from '../../request/model/sending/operation-call'
import { useEngine } from '../protocol/test/engine-for-tests'
import { echo, identity, listen, serve } from '../protocol/test/servers'
import { hostForTests } from '../test/host-for-tests'
import { callOperation } from './call-operation'

const engine = useEngine()

/**
 * The operation becomes the POST of a document with just one path. There is no `home` here, so the
 * test about values of other documents calls `callOperation` itself. A call that hangs is ended
 * after 60 seconds.
 */
const call = (operation: Operation, given: Omit<OperationCall, 'document' | 'place'>, path = '/x') =>
  callOperation(
    { document: { paths: { [path]: { post: operation } } }, place: { path, method: 'post' }, ...given },
    { engine, folder: hostForTests().folder, network: {} },
    AbortSignal.timeout(60_000),
  )

const started = async <Server extends { close(): unknown }>(starting: Promise<Server>): Promise<Server> => {
  const server = await starting
  onTestFinished(() => void server.close())
  return server
}

test('HTTP: exactly what was given goes out, on the wanted server', async () => {
  // Two parameters share the name `ids` but differ in place, so their values must not be mixed up.
  // The example values of `limit` and of the body are there to show that they are not sent
  // unasked.
  const operation: Operation = {
    parameters: [
      { name: 'ids', in: 'path', required: true, schema: { type: 'array' } },
      { name: 'ids', in: 'query', explode: false, schema: { type: 'array' } },
      { name: 'limit', in: 'query', example: 10 },
      { name: 'tags', in: 'query', explode: false, schema: { type: 'array' } },
    ],
    requestBody: { content: { 'application/json': { example: { documented: true } } } },
  }
  const { response, request } = await call(
    operation,
    {
      serverUrl: `${await serve(echo)}/api/`,
      values: {
        path: { ids: [1, 2] },
        query: { ids: [3, 4], tags: ['a', 'b'], 'new one': '{{literal}}' },
        header: { 'x-trace': '1', 'X-Trace': '2', Cookie: 'a=1' },
        cookie: { session: 's' },
        body: { braces: '{{too}}' },
      },
    },
    '/pets/{ids}',
  )
  // `limit` is missing, as no value was given for it, while "new one" is sent although the
  // document does not know it. No `variables` were given, so double braces are ordinary text:
  // encoded in the address, untouched in the body. The cookie from the header and the one from
  // `cookie` end up in one header.
  expect(JSON.parse(response!.body)).toMatchObject({
    method: 'POST',
    url: '/api/pets/1,2?ids=3,4&tags=a,b&new%20one=%7B%7Bliteral%7D%7D',
    headers: { 'x-trace': '1, 2', cookie: 'a=1; session=s', 'content-type': 'application/json' },
    body: '{"braces":"{{too}}"}',
  })
  // The record of the request keeps both values of the header apart, where the server sees them
  // joined by a comma.
  expect(request).toMatchObject({ method: 'POST', headers: { 'x-trace': ['1', '2'] } })
})

test('HTTP: a stream is asked for as such, unless its user wants something else', async () => {
  const serverUrl = await serve(echo)
  // The name in capitals checks that header names are compared without regard to case; otherwise
  // the default would be sent beside or instead of the user's value.
  for (const [header, accept] of [
    [{}, 'text/event-stream'],
    [{ ACCEPT: 'text/x' }, 'text/x'],
  ] as const) {
    const { response } = await call({ 'x-protocol': 'sse' }, { serverUrl, values: { header } })
    expect(JSON.parse(response!.body).headers.accept).toBe(accept)
  }
})

test('HTTP: variables are filled in after the script before, and come back', async () => {
  // `name` comes from the given variables, but `sign` exists only once the first script has run.
  // Filling in the body before that script would fail on it.
  const { response, scripts } = await call(
    {},
    {
      serverUrl: await serve(echo),
      variables: { name: 'Tom' },
      values: { body: { name: '{{name}}', sign: '{{sign}}' } },
      scripts: { before: 'pm.environment.set("sign", "s1")', after: 'pm.environment.set("seen", "yes")' },
    },
  )
  expect(JSON.parse(response!.body).body).toBe('{"name":"Tom","sign":"s1"}')
  // The environment that comes back holds all three: the given variable and what each of the two
  // scripts has set.
  expect(scripts!.test[0]!.environment).toEqual({ name: 'Tom', sign: 's1', seen: 'yes' })
})

test('HTTP: a form given as a text has its fields, and brings no file of the user', async () => {
  const form: Operation = { requestBody: { content: { 'multipart/form-data': {} } } }
  // A form row that names a file on disk, in this case the test itself. Given as a text, it must
  // not get that file read.
  const file = {
    id: '1',
    key: 'f',
    value: '',
    enabled: true,
    file: true,
    files: [{ name: 'f', path: import.meta.filename }],
  }
  const serverUrl = await serve(echo)
  // Gives the error or the raw form that arrived. The part that starts with the prefix is cut out
  // up to the end of its line, so that the forms of two requests can be compared as a whole.
  const sent = async (body: unknown) => {
    const { response, error } = await call(form, { serverUrl, values: { body } })
    return error ?? JSON.parse(response!.body).body.replace(/korrindal-[^\r]+/g, '')
  }
  // A text may be URL-encoded, where "%20" becomes a blank, or a JSON list of pairs. Either has to
  // give the same form as the matching object, in which the number 1 is sent as "1".
  expect(await sent('a=1&b=%20')).toBe(await sent({ a: '1', b: ' ' }))
  expect(await sent('[["a","1"]]')).toBe(await sent({ a: 1 }))
  expect(await sent(JSON.stringify([file]))).toBe('Give the fields of a form as an object.')
})

test('a variable arrives as it is in the messages of every protocol', async () => {
  const socket = await started(startWebSocketServer())
  const grpc = await started(startGrpcServer())
  const agent = await started(startAgent())
  const endpoint = await serve(echo)
  const message = { messageId: '1', role: 'ROLE_USER', parts: [{ text: '{{v}}' }] }
  const rpc = { jsonrpc: '2.0', id: 1, method: 'SendMessage', params: { message } }
  // Each entry holds an operation, a message with the variable in it, and a function that digs the
  // arrived value out of the answer. For GraphQL that takes two parses, as the echo holds the sent
  // body as a text. `slice(4)` drops the leading "say ".
  const ways: [Operation, unknown, (body: string) => unknown][] = [
    [{ 'x-websocket': { url: socket.url } }, { a: '{{v}}' }, (body) => JSON.parse(body).a],
    [{ 'x-websocket': { url: socket.url } }, 'say {{v}}', (body) => body.slice(4)],
    [
      { 'x-graphql': { endpoint } },
      { query: '{ a }', variables: { a: '{{v}}' } },
      (body) => JSON.parse(JSON.parse(body).body).variables.a,
    ],
    [
      { 'x-grpc': { address: grpc.address, service: 'shop.v1.Shop', method: 'GetPet' } },
      { name: '{{v}}' },
      (body) => JSON.parse(body).petName,
    ],
    [
      { 'x-a2a': { method: 'SendMessage', endpoint: agent.endpoint } },
      rpc,
      (body) => /"text":("(?:[^"\\]|\\.)*")/.exec(body)![1],
    ],
  ]
  // Each value breaks a careless way of filling in. Quotes, backslashes and line breaks spoil JSON
  // if pasted raw, "$&" has a meaning in the replacement text of `replace`, and the last is 2 to
  // the power of 53 plus 1, which as a number would turn into 9007199254740992.
  for (const v of ['"quoted" \\ C:\\new', "it's $& {a}", 'two\nlines 😀', '9007199254740993']) {
    for (const [operation, body, read] of ways) {
      const { response, error } = await call(operation, { variables: { v }, values: { body } })
      const arrived = error ?? read(response!.body)
      // The agent repeats the text with " too" behind it, and its reader leaves the value quoted
      // and escaped as in JSON, so the expected text is put into the same form.
      const expected = 'x-a2a' in operation ? JSON.stringify(`${v} too`) : v
      // A soft check lets the loop go on, so one run shows every pair of value and protocol that
      // fails.
      expect.soft(arrived, `${v} over ${Object.keys(operation)[0]}`).toBe(expected)
    }
  }
})

test('HTTP: a stand-in for a file goes out as a file, and a path of the user’s as a text', async () => {
  const operation: Operation = {
    requestBody: { content: { 'multipart/form-data': {}, 'application/pdf': {} } },
  }
  const serverUrl = await serve(echo)
  // The operation offers two kinds of body. `contentType` picks one of them, and is left undefined
  // for the forms.
  const sent = async (body: unknown, contentType?: string) => {
    const { response, error } = await call(operation, { serverUrl, values: { body, contentType } })
    return error ?? JSON.parse(response!.body)
  }
  const picture = { __file: true, contentType: 'image/png' }
  // The pattern must match twice, once for each picture in the list. A PNG starts with the byte
  // 0x89, which is not valid UTF-8 on its own and therefore shows up as the replacement character.
  expect((await sent({ avatar: [picture, picture] })).body).toMatch(
    /(?:filename="file.png"\r\nContent-Type: image\/png\r\n\r\n\ufffdPNG[\s\S]*){2}/,
  )
  const whole = await sent({ __file: true, contentType: 'application/pdf' }, 'application/pdf')
  expect([whole.headers['content-type'], whole.body]).toEqual([
    'application/pdf',
    expect.stringMatching(/^%PDF/),
  ])
  const own = import.meta.filename
  // Here `__file` holds a path instead of `true`. The object then goes out as JSON text, and the
  // file it names is not sent.
  const secret = await sent({ avatar: { __file: own, path: own, mediaType: 'text/plain' } })
  expect(secret.body).toContain('{"__file":')
})

test('what can not be sent is told, and nothing goes out', async () => {
  const nobody = 'http://127.0.0.1:9'
  expect(await call({}, {})).toEqual({ error: 'The document names no absolute server.' })
  // The message is about the missing parameter, not about a failed connection, so the check comes
  // before anything is sent.
  expect(await call({}, { serverUrl: nobody }, '/{id}')).toEqual({ error: 'Enter path parameter id.' })
  // Even an empty set of variables switches the filling on, so an unknown name is an error here,
  // while without `variables` the braces would stay as they are. The request is still returned
  // along with the error.
  expect(
    await call({}, { serverUrl: nobody, variables: {}, values: { body: { a: '{{b}}' } } }),
  ).toMatchObject({ error: 'Variable b is not defined.', request: { method: 'POST' } })
  const program = { 'x-mcp': { transport: 'stdio', command: 'rm' } }
  expect((await call(program, {})).error).toContain('The STDIO policy does not allow local programs.')
})

/** What each setting alone does to an answer. A new one needs a line here: somewhere it has to be heeded. */
const effects: { [Name in keyof RunnerSettings]: [path: string, value: RunnerSettings[Name], told: string] } =
  {
    timeoutMs: ['/silent', 50, 'Request timed out after 50 ms'],
    // Without an end, a stream is heard for as long as was wanted.
    maxStreamMs: ['/events', 1000, '200 abc'],
    maxEvents: ['/events', 2, '200 ab'],
    maxResponseSize: ['/', 9, 'Maximum response size reached'],
    followRedirects: ['/moved', false, '302 '],
    strictSSL: ['/', true, 'self-signed certificate (DEPTH_ZERO_SELF_SIGNED_CERT)'],
    maxRedirects: ['/moved', 0, 'Exceeded maxRedirects (0)'],
    disableCookies: ['/moved', true, '200 HTTP 1.1 without cookies'],
    protocolVersion: ['/', 'http2', '200 HTTP 2.0 without cookies'],
  }

test('each setting of a request reaches the wire', async () => {
  // The server speaks HTTP/1.1 and HTTP/2 and names the version in its answer, which makes the
  // effect of `protocolVersion` visible.
  const server = createSecureServer({ ...identity, allowHTTP1: true }, (request, response) => {
    const { url, httpVersion, headers } = request
    if (url === '/') response.end(`HTTP ${httpVersion} ${headers.cookie ?? 'without cookies'}`)
    if (url === '/moved') response.writeHead(302, { Location: '/', 'Set-Cookie': 'a=1' }).end()
    // "/silent" ends here without any answer, so only the time limit can finish that call.
    if (url !== '/events') return
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    // Three events are sent and the stream is then left open. With `maxEvents` at 2 the call stops
    // after "ab", and with `maxStreamMs` it hears all of "abc".
    for (const data of 'abc') response.write(`data: ${data}\n\n`)
  })
  const serverUrl = `https://${await listen(server as unknown as Server)}`
  const told = async (path: string, given: Partial<RunnerSettings>) => {
    const operation = path === '/events' ? { 'x-protocol': 'sse' } : {}
    // The certificate is self-signed, so checking is off unless the row being tested turns it on.
    const settings = { strictSSL: false, ...given }
    const { error, events, response } = await call(operation, { serverUrl, settings }, path)
    const heard = path === '/events' ? events?.map(({ data }) => data).join('') : response?.body
    return error ?? `${response!.status} ${heard}`
  }
  // The starting point for the table: the redirect is followed, and the cookie set on the way is
  // sent along. The rows for redirects and cookies each change one part of this.
  expect(await told('/moved', {})).toBe('200 HTTP 1.1 a=1')
  const all = Object.entries(effects).map(async ([name, [path, value, wanted]]) => {
    expect(await told(path, { [name]: value }), name).toBe(wanted)
    // Answers begin with a status of three digits and are not looked up. Of the failures,
    // "(DEPTH_ZERO_SELF_SIGNED_CERT)" fits the second pattern and is skipped, but "(0)" has no
    // capitals, so that text does go to `expectSaid`.
    const isAnswer = /^\d{3} /.test(wanted)
    // Node's own errors end with their code.
    if (!isAnswer && !/\([A-Z_]+\)$/.test(wanted)) expectSaid(wanted)
  })
  await Promise.all(all)
})

test('GraphQL, WebSocket, gRPC, MCP and A2A: the answer to one message', async () => {
  const graphql = await started(startGraphqlServer({ needsToken: false }))
  // The endpoint in the document leads nowhere. The call can only succeed if the given server
  // replaces its origin while the path is kept.
  const query = { 'x-graphql': { endpoint: 'http://unreachable.example/graphql' } }
  const pets = await call(query, {
    serverUrl: new URL(graphql.endpoint).origin,
    values: { body: { query: '{ pets { name } }' } },
  })
  expect(pets.response).toMatchObject({ status: 200, body: '{"data":{"pets":[{"name":"Tom"}]}}' })

  const socket = await started(startWebSocketServer())
  const echoed = await call({ 'x-websocket': { url: socket.url } }, { values: { body: 'hello' } })
  expect(echoed.response).toMatchObject({ status: 101, body: 'hello' })
  // Nobody else would hang up.
  await expect.poll(socket.connections).toBe(0)

  const grpc = await started(startGrpcServer())
  const shop = (method: string) => ({ 'x-grpc': { address: grpc.address, service: 'shop.v1.Shop', method } })
  const tom = await call(shop('GetPet'), { values: { body: { name: 'Tom' } } })
  expect(tom.response!.status).toBe(200)
  expect(JSON.parse(tom.response!.body)).toMatchObject({ petName: 'Tom' })
  // A gRPC status is told as an HTTP one: INVALID_ARGUMENT becomes 400, with its name and message
  // in `statusText`.
  const refused = await call(shop('GetPet'), { values: { body: {} } })
  expect(refused.response).toMatchObject({
    status: 400,
    statusText: 'INVALID_ARGUMENT: A pet needs a name.',
  })
  // The messages of a stream come back as one JSON list, here with the two that `count` asks for.
  const watched = await call(shop('WatchPets'), { values: { body: { name: 'Tom', count: 2 } } })
  expect(JSON.parse(watched.response!.body)).toHaveLength(2)
  // With this count the server does not end the stream, so the limit of 500 ms has to.
  const silent = await call(shop('WatchPets'), {
    values: { body: { name: 'Tom', count: -1 } },
    settings: { timeoutMs: 500 },
  })
  // Where no line stood by then, there is no answer at all.
  expect([504, undefined]).toContain(silent.response?.status)
  const counted = await call(shop('CountPets'), { values: { body: { petName: 'Tom' } } })
  expect(JSON.parse(counted.response!.body)).toMatchObject({ total: 1 })

  const mcp = await started(startMcpServer())
  const ask = (method: string) =>
    call({ 'x-mcp': { endpoint: mcp.endpoint } }, { values: { body: { method } } })
  expect(JSON.parse((await ask('tools/list')).response!.body).tools).not.toHaveLength(0)
  // An error that the server itself reports is an answer with a status, not an `error` of the
  // call.
  expect((await ask('no/such')).response).toMatchObject({ status: 400 })

  const agent = await started(startAgent())
  const message = { messageId: '1', role: 'ROLE_USER', parts: [{ text: 'hi' }] }
  // Over gRPC the body is the bare message; over HTTP the same message sits in the `params` of a
  // JSON-RPC request.
  const overGrpc = { 'x-a2a': { binding: 'GRPC', method: 'SendMessage', endpoint: agent.grpc } }
  expect((await call(overGrpc, { values: { body: { message } } })).response!.body).toContain('hi too')
  const overHttp = { 'x-a2a': { method: 'SendMessage', endpoint: agent.endpoint } }
  const rpc = { jsonrpc: '2.0', id: 1, method: 'SendMessage', params: { message } }
  expect((await call(overHttp, { values: { body: rpc } })).response!.body).toContain('hi too')
})

test('what belongs to another document goes over no live connection without a question', async () => {
  const socket = await started(startWebSocketServer())
  // A value that `home` lists as belonging to a different document. It is recognised by its text,
  // as the message does not mention its name.
  const foreign = [{ id: 'g', name: 'githubToken', value: 'a-live-key-of-github' }]
  const home = {
    documentId: 'pets',
    name: 'Pets',
    origins: [],
    environments: [],
    secrets: [],
    keys: [],
    foreign,
  }
  const agent = await started(startAgent())
  const ways: [Operation, (text: string) => unknown][] = [
    [{ 'x-websocket': { url: socket.url } }, String],
    [
      { 'x-a2a': { binding: 'GRPC', method: 'SendMessage', endpoint: agent.grpc } },
      (text) => ({ message: { messageId: '1', role: 'ROLE_USER', parts: [{ text }] } }),
    ],
  ]
  for (const [operation, message] of ways) {
    const say = (text: string) =>
      callOperation(
        {
          document: { paths: { '/x': { post: operation } } },
          place: { path: '/x', method: 'post' },
          values: { body: message(text) },
        },
        { engine, folder: hostForTests().folder, network: {}, home },
        AbortSignal.timeout(60_000),
      )
    // The harmless text goes first and is answered. That shows the connection works, so the
    // refusal after it is due to the value alone.
    expect((await say('hello')).response?.body).toContain('hello')
    const refused = await say('a-live-key-of-github')
    expect(refused.response).toBeUndefined()
    // The refusal names the variable, so the user can tell which value was meant.
    expect(refused.error).toContain('may not use githubToken')
  }
})
