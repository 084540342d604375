/*
 * Opens sessions through the handlers that a window uses and lets them talk to WebSocket, gRPC and
 * proxy servers on this machine. The helper `openSession` makes a host and a window for one
 * session, and gives the tests its answer, a way to send and a readable log. The gRPC server
 * `shop` is started once and shared, so what it remembers, such as the last metadata, has to be
 * read right after a test's own call. A few cases skip the session and check the gRPC client or
 * the encoding of messages directly.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { fromJson, toBinary } from '@bufbuild/protobuf'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { type GrpcServer, protoFolder, startGrpcServer } from '../../../e2e/servers/grpc'
import { selfSigned } from '../../../e2e/servers/identity'
import { startProxy } from '../../../e2e/servers/proxy'
import { startWebSocketServer } from '../../../e2e/servers/websocket'
import type { SessionEvent, SessionOpenOptions } from '../../bridge/services/session'
import type { TransportOptions } from '../../request/model/transport-options'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { openGrpcClient } from './grpc/grpc-client'
import { linkFiles } from './grpc/link-files'
import { parseProto } from './grpc/parse-proto'
import { serveLiveProtocols } from './serve-live-protocols'

/** A window with an open session. Its events read like the log that the page shows. */
async function openSession(options: Omit<SessionOpenOptions, 'sessionId'>, network?: TransportOptions) {
  const { host, folder, route } = hostForTests()
  // The network settings have to be in place before the session opens, since opening looks them
  // up.
  if (network) route(network)
  serveLiveProtocols(host)
  onTestFinished(() => host.settle())
  const window = windowOf(host)
  const answer = await window.ask('session:open', { sessionId: 'one', ...options } as SessionOpenOptions)
  // Reads what the window has heard by now, so it has to be called again after waiting.
  const log = () => window.heard('session:event').map(line)
  return {
    host,
    folder,
    window,
    answer,
    log,
    send: (message: unknown) => window.ask('session:send', { sessionId: 'one', message }),
    // A session is over once its last event carries a `state`, be it "closed" or "error".
    untilOver: () => expect.poll(() => window.heard('session:event').at(-1)?.state).toBeDefined(),
  }
}

/**
 * Leaves out what differs from run to run, such as the time, and the parts that are absent. The
 * end of a WebSocket reads ['meta', 'close', '1000 bye', '(closed)'], an opening just ['meta',
 * 'open'].
 */
const line = ({ direction, kind, data, state }: SessionEvent) =>
  [direction, kind, ...(data === undefined ? [] : [data]), ...(state ? [`(${state})`] : [])] as unknown[]

test('a WebSocket says what it sends and hears, and how it ended', async () => {
  const server = await startWebSocketServer()
  onTestFinished(server.close)
  const { answer, send, log, untilOver, window } = await openSession({
    kind: 'websocket',
    url: server.url,
    headers: { 'X-Token': 'abc' },
  })
  expect(answer).toMatchObject({ success: true, sessionId: 'one' })
  expect(server.lastHeaders['x-token']).toBe('abc')

  await send('hello')
  // Bytes travel between page and host as an object with `base64`; a plain string would go out as
  // text.
  await send({ base64: 'AAEC' })
  await send('bye')
  await untilOver()
  expect(log()).toEqual([
    ['meta', 'open'],
    ['out', 'text', 'hello'],
    ['out', 'binary', { base64: 'AAEC' }],
    ['out', 'text', 'bye'],
    ['in', 'text', 'hello'],
    ['in', 'binary', { base64: 'AAEC' }],
    ['meta', 'close', '1000 bye', '(closed)'],
  ])
  // The page tells events apart by their numbers: the copies must carry the same ones.
  const state = await window.ask('session:get-state', { sessionId: 'one' })
  expect(state.events).toEqual(window.heard('session:event'))
})

test('a server that refuses a WebSocket is quoted', async () => {
  const server = createServer()
  // Answers the upgrade by hand with an ordinary HTTP response. The length of 13 is that of
  // "Members only.", so the client can tell where the body to be quoted ends.
  server.on('upgrade', (_, socket) =>
    socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 13\r\n\r\nMembers only.'),
  )
  // Port 0 lets the system pick a free one, which is read back below.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const { answer } = await openSession({ kind: 'websocket', url: `ws://127.0.0.1:${port}` })
  expect(answer.error).toBe('Unexpected server response: 403 Forbidden\nMembers only.')
})

let shop: GrpcServer
beforeAll(async () => {
  shop = await startGrpcServer()
})
afterAll(() => shop.close())

/**
 * A function, because `shop` has no address before `beforeAll` has run. What is given in `more`
 * replaces a member as a whole: other `metadata` drops the Authorization.
 */
const grpc = (method: string, more: object = {}) => ({
  kind: 'grpc' as const,
  address: shop.address,
  service: 'shop.v1.Shop',
  method,
  metadata: { Authorization: 'Bearer abc' },
  ...more,
})
/**
 * How a pet looks as Protobuf JSON: the enum by its name, the time as text. The `chip` is a string
 * because it is 2^53 + 1, which a JavaScript number would round to 9007199254740992.
 */
const tom = { petName: 'Tom', kind: 'KIND_CAT', chip: '9007199254740993', bornAt: '1970-01-01T00:00:00Z' }

test('a gRPC call with one answer ends with its status', async () => {
  const { answer, send, log, untilOver } = await openSession(grpc('GetPet', { maxResponseSize: 200 }))
  // Opening a gRPC session logs nothing; the log begins with the first message.
  expect(answer).toMatchObject({ success: true, methodKind: 'unary', events: [] })
  expect(await send({ name: 'Tom' })).toMatchObject({ success: true })
  await untilOver()
  expect(shop.lastMetadata.authorization).toBe('Bearer abc')
  expect(log()).toEqual([
    ['out', 'message', { name: 'Tom' }],
    ['in', 'metadata', expect.any(Object)],
    ['in', 'message', tom],
    ['meta', 'status', { code: 0, details: 'OK' }],
    ['in', 'end', '(closed)'],
  ])
})

test('what can not be called is told before anything leaves, and a call takes no second message', async () => {
  const cases = [
    [{ method: '' }, 'Choose a service and a method first.'],
    [{ method: 'Nothing' }, 'has no method Nothing.'],
    [{ service: 'shop.Nothing' }, 'shop.Nothing'],
  ] as const
  // These mistakes show when the session opens, before there is a message to send.
  for (const [more, said] of cases)
    expect((await openSession(grpc('GetPet', more))).answer).toMatchObject({
      success: false,
      error: expect.stringContaining(said),
    })
  const { send, untilOver } = await openSession(grpc('GetPet'))
  await send({ name: 'Tom' })
  await untilOver()
  // The call has ended, but its entry stays until the session is closed. So it is the session that
  // refuses, not the check for a missing connection.
  expect(await send({ name: 'Mia' })).toMatchObject({ error: expect.stringContaining('takes one message') })
})

test('an answer with a part that the server describes nowhere is shown all the same', async () => {
  // HTTP/2 has no place for a Connection header, and a length given by hand need not fit the body.
  // The call has to succeed with both.
  const { send, log, untilOver } = await openSession(
    grpc('GetPet', { metadata: { Connection: 'keep-alive', 'Content-Length': '9' } }),
  )
  await send({ name: 'Spy' })
  await untilOver()
  // The type is unknown to the client, so its name is shown without its content.
  const secret = { '@type': 'type.googleapis.com/hidden.Mission' }
  expect(log()).toContainEqual(['in', 'message', { ...tom, petName: 'Spy', secret }])
})

test('a server stream tells all its messages before its end, and the newest are kept', async () => {
  const { send, log, untilOver, window } = await openSession(grpc('WatchPets', { maxEvents: 5 }))
  await send({ name: 'Kitten', count: 300 })
  await untilOver()
  const names = log()
    .filter(([direction, kind]) => direction === 'in' && kind === 'message')
    .map(([, , data]) => (data as { petName: string }).petName)
  // The limit of 5 applies to what is remembered, not to what is told. With 304 events in all, the
  // log stays below the 1000 that it tells at once, so none is skipped.
  expect(names).toEqual(Array.from({ length: 300 }, (_, index) => `Kitten ${index + 1}`))
  const { events } = await window.ask('session:get-state', { sessionId: 'one' })
  // The five that remain are messages 298, 299 and 300, the status and the end; the first two are
  // cut off here.
  expect(events!.map(line).slice(2)).toEqual([
    ['in', 'message', { ...tom, petName: 'Kitten 300' }],
    ['meta', 'status', { code: 0, details: 'OK' }],
    ['in', 'end', '(closed)'],
  ])
})

test('finishing a client stream waits for the one answer', async () => {
  const { answer, send, window } = await openSession(grpc('CountPets'))
  expect(answer).toMatchObject({ methodKind: 'client_streaming' })
  await send({ petName: 'Tom' })
  await send({ petName: 'Kim' })
  const { success, events } = await window.ask('session:finish', { sessionId: 'one' })
  expect(success).toBe(true)
  // The answer begins with the end of the sending: the two messages went out before
  // `session:finish` and are not repeated.
  expect(events.map(line)).toEqual([
    ['out', 'end'],
    ['in', 'metadata', expect.any(Object)],
    ['in', 'message', { total: 2, names: ['Tom', 'Kim'] }],
    ['meta', 'status', { code: 0, details: 'OK' }],
    ['in', 'end', '(closed)'],
  ])
})

test('both sides of a stream speak in turn, and closing it ends the call', async () => {
  const { send, window } = await openSession(grpc('Chat'))
  for (const petName of ['Tom', 'Kim']) {
    await send({ petName })
    // Waits for the reply before the next message goes out, which shows that the server answers
    // while the stream is still open on both sides.
    await expect
      .poll(() => window.heard('session:event').at(-1)?.data)
      .toMatchObject({ petName: `${petName} too` })
  }
  expect(shop.chats).toBe(1)
  await window.ask('session:close', { sessionId: 'one' })
  // Closing has taken the entry out of the map, so there is no connection to send on.
  expect(await send({ petName: 'Tom' })).toMatchObject({ success: false })
  // Polled, because the server hears of the end a little later than the window.
  await expect.poll(() => shop.chats).toBe(0)
})

test('a refused call shows its status as an error', async () => {
  const { send, log, untilOver } = await openSession(grpc('GetPet'))
  // An empty message fits the definition, so it does leave, and the refusal comes from the server.
  // A misspelled field would be refused before.
  await send({})
  await untilOver()
  // The log ends with "(error)" in place of "(closed)", after the status has been told as for any
  // other call.
  expect(log().slice(-2)).toEqual([
    ['meta', 'status', { code: 3, details: 'A pet needs a name.' }],
    ['meta', 'error', '3 INVALID_ARGUMENT: A pet needs a name.', '(error)'],
  ])
})

test('bytes beside a call go out as such, and a secure server without a port is at the usual one', async () => {
  // In gRPC a key that ends in "-bin" carries bytes. Its value is given as base64 and has to reach
  // the server decoded.
  const { send, untilOver } = await openSession(grpc('GetPet', { metadata: { 'trace-bin': 'AAEC' } }))
  await send({ name: 'Tom' })
  await untilOver()
  expect(shop.lastMetadata['trace-bin']).toEqual(Buffer.from([0, 1, 2]))
  // Nothing is called here: the target can be read from the channel without reaching a server.
  const client = await openGrpcClient({ address: 'shop.test', tls: true, network: {} })
  expect(client.getChannel().getTarget()).toBe('dns:shop.test:443')
  client.close()
})

// An age of 0 is written although it is the default, since `optional` and `required` fields tell 0
// from absent. Repeated numbers share one field in proto3; in proto2 they are written one by one,
// unless the definition says `packed`, as for `more`. The first case also finds `name` by its JSON
// name, `petName`.
test.each([
  [
    'syntax = "proto3"; message Pet { string name = 1 [json_name = "petName"]; optional int32 age = 2; repeated int32 ids = 3; }',
    { petName: 'T', age: 0, ids: [1, 2] },
    '0a0154 1000 1a020102',
  ],
  [
    'syntax = "proto2"; message Pet { required string name = 1; optional int32 age = 2; repeated int32 ids = 3; repeated int32 more = 4 [packed = true]; }',
    { name: 'T', age: 0, ids: [1, 2], more: [1, 2] },
    '0a0154 1000 1801 1802 22020102',
  ],
])('a message is written as its definition wants it: %s', (source, message, bytes) => {
  const registry = linkFiles([parseProto('pet.proto', source)])
  const pet = registry.getMessage('Pet')!
  const written = toBinary(pet, fromJson(pet, message))
  // The spaces in the expected bytes set the fields apart for the reader and are taken out before
  // comparing.
  expect(Buffer.from(written).toString('hex')).toBe(bytes.replaceAll(' ', ''))
})

test('a message that does not fit its definition is refused before it leaves', async () => {
  const { send, log } = await openSession(grpc('GetPet'))
  expect(await send({ nmae: 'Tom' })).toMatchObject({
    success: false,
    code: 'INVALID_MESSAGE',
    error: expect.stringContaining('"nmae"'),
  })
  // A refused message leaves no trace in the log, and doesn't use up the one message that the call
  // takes: the next one goes out.
  expect(log()).toEqual([])
  expect(await send({ name: 'Tom' })).toMatchObject({ success: true })
})

test('.proto files serve where a server does not describe itself', async () => {
  const silent = await startGrpcServer({ reflection: 'none' })
  onTestFinished(silent.close)
  const plain = {
    kind: 'grpc',
    address: `http://${silent.address}`,
    service: 'shop.v1.Shop',
    method: 'GetPet',
  } as const
  // Without reflection and without files the opening itself fails, so the user hears of it before
  // writing a message.
  const blind = await openSession(plain)
  expect(blind.answer).toEqual({
    success: false,
    error: 'The server does not support reflection. Import its .proto files.',
  })
  // The same server works once the definitions come from files and reflection is turned off.
  const { send, log, untilOver } = await openSession({
    ...plain,
    reflection: false,
    protoPaths: [join(protoFolder, 'shop.proto')],
    includeDirs: [protoFolder],
  })
  await send({ name: 'Tom' })
  await untilOver()
  expect(log()).toContainEqual(['in', 'message', tom])
})

test.each([
  [
    'grpc',
    { kind: 'grpc', address: '127.0.0.1:2', service: 'a.B', method: 'C' },
    /No connection established.*ECONNREFUSED/,
  ],
  ['websocket', { kind: 'websocket', url: 'ws://127.0.0.1:2' }, /ECONNREFUSED/],
  ['mcp', { kind: 'mcp', transport: 'http', endpoint: 'http://127.0.0.1:2/mcp' }, /ECONNREFUSED/],
] as const)('%s says why nobody answers', async (_, options, reason) => {
  const { answer, log } = await openSession(options)
  expect(answer).toMatchObject({ success: false, error: expect.stringMatching(reason) })
  // Gives a late event the time to arrive. The failed opening has closed the log, so anything that
  // the connection still reports is dropped.
  await new Promise((done) => setTimeout(done, 50))
  // Events would take the place of the error on the screen.
  expect(log()).toEqual([])
})

test('connections go through the proxy, also secure ones', async () => {
  const proxy = await startProxy()
  const socket = await startWebSocketServer()
  const safeSocket = await startWebSocketServer({ tls: selfSigned })
  const safeShop = await startGrpcServer({ tls: selfSigned })
  onTestFinished(() => {
    for (const server of [proxy, socket, safeSocket, safeShop]) server.close()
  })
  // The colon in the password has to survive: the proxy must see "me:p:w", with the user's name
  // ending at the first colon. The servers sign their own certificates, hence no strict check.
  const network = {
    proxy: { mode: 'custom', url: proxy.url, username: 'me', password: 'p:w' },
    tls: { strictSSL: false },
  } as const
  const openings = [
    { kind: 'websocket', url: socket.url },
    { kind: 'websocket', url: safeSocket.url },
    grpc('GetPet'),
    grpc('GetPet', { address: safeShop.address, tls: true }),
  ] as const
  for (const options of openings) {
    expect((await openSession(options, network)).answer).toMatchObject({ success: true })
  }
  // The pattern cuts up to the last slash and leaves host and port, as the proxy notes them. The
  // gRPC addresses have no scheme and get two slashes to fit it.
  const targets = [socket.url, safeSocket.url, `//${shop.address}`, `//${safeShop.address}`]
  // Compared as sets, because neither the order of the tunnels matters nor whether a connection
  // opened more than one.
  expect(new Set(proxy.tunnels.map(({ to }) => to))).toEqual(
    new Set(targets.map((url) => url.replace(/.*\//, ''))),
  )
  expect(proxy.tunnels.every(({ credentials }) => credentials === 'me:p:w')).toBe(true)
})
