// @vitest-environment jsdom
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startAgent } from '../../../e2e/servers/a2a'
import { startGrpcServer } from '../../../e2e/servers/grpc'
import { startMcpServer } from '../../../e2e/servers/mcp'
import { startWebSocketServer } from '../../../e2e/servers/websocket'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { serveProtocol } from '../../host/protocol/serve-protocol'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { bodyOf, serve } from '../../host/protocol/test/servers'
import { serveLiveProtocols } from '../../host/sessions/serve-live-protocols'
import { serveSettings } from '../../host/settings/serve-settings'
import { hostForTests } from '../../host/test/host-for-tests'
import type { Operation } from '../../openapi/document'
import { withBodyFile, withBodyType } from '../../request/model/body-formats'
import { openDebugSession } from './open-debug-session'
import { connectPage } from './test/connect-page'

// From a request as typed to the store that the views show: the true host, and true servers.

const engine = useEngine()

/**
 * Opens a session for an operation in a document made up on the spot, with host services connected
 * to the page. The session is ended with the test; a test that ends it earlier makes end run
 * twice.
 */
function open(operation: Operation, documentId = 'd') {
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveLiveProtocols(host)
  serveSettings(host)
  connectPage(host)
  // Named after the test, so that tests sharing the document id don't share an operation. Two
  // calls within one test reach the same operation when the id is the same, and different ones
  // when it isn't.
  const path = `/${expect.getState().currentTestName}`
  const document = { servers: [{ url: 'http://a.example' }], paths: { [path]: { post: operation } } }
  const session = openDebugSession({ documentId, path, method: 'post' }, document)!
  onTestFinished(session.end)
  const state = session.store.getState
  return {
    ...session,
    state,
    // Leaves out everything else about a message, so that whole lists can be compared.
    messages: () => state().messages.map(({ direction, kind, data }) => [direction, kind, data]),
    until: (ended: string) => expect.poll(() => state().state).toBe(ended),
  }
}

test('a request runs its scripts, and keeps every digit on both ways', async () => {
  // Sends the body back as it came, so the result shows exactly what went out.
  const url = await serve((request, response) => request.pipe(response))
  // The value is 2^53 + 1, which a JavaScript number can't hold: parsed and written again it would
  // end in 992 instead of 993.
  const count = {
    id: 'c',
    name: 'count',
    value: '9007199254740993',
    scope: 'globals',
    enabled: true,
  } as const
  useVariablesStore.setState({ variables: [count] })
  const { start, state } = open({ requestBody: { content: { 'application/json': {} } } })
  state().setUrl(url)
  // The count stands without quotes and has to arrive as bare digits. The name isn't defined yet;
  // the script that runs before sending sets it.
  state().setBody('{"id": {{count}}, "by": "{{name}}"}')
  state().setScripts({
    before: 'pm.environment.set("name", "Tom")',
    after: 'pm.test("is there", () => pm.response.to.have.status(200)); console.log("done")',
  })
  await start()
  const { result, scriptReport, consoleEntries, error } = state()
  expect([error, result?.body]).toEqual(['', '{"id": 9007199254740993, "by": "Tom"}'])
  expect(scriptReport?.assertions).toMatchObject([{ name: 'is there', passed: true }])
  expect(consoleEntries).toMatchObject([{ messages: ['done'] }])
  // An array has to match in length too, so the script has added exactly one variable and left the
  // count as it was.
  expect(useVariablesStore.getState().variables).toMatchObject([count, { name: 'name', value: 'Tom' }])

  // Its first server is not the first server of another document.
  const other = open({ requestBody: { content: { 'application/json': {} } } }, 'other')
  other.state().setUrl(url)
  other.state().setBody('{"by": "{{name}}"}')
  await other.start()
  // What the script set while the request of document d ran isn't visible from here, so the same
  // placeholder can't be filled in.
  expect(other.state().error).toContain('Variable name is not defined')
})

test('a body of every kind is the same after a look at the others and a restart, and goes out so', async () => {
  const heard: string[] = []
  const url = await serve(async (request, response) => {
    // Noted in the order of arrival, which is fixed because every start below is awaited before
    // the next.
    heard.push(`${request.headers['content-type']} ${await bodyOf(request)}`)
    response.end()
  })
  const folder = await mkdtemp(join(tmpdir(), 'body-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const path = join(folder, 'cat.png')
  await writeFile(path, 'PNG bytes')
  const row = { id: '1', key: 'name', value: 'Zoë & co', enabled: true }
  // Only the form goes out differently from how it is kept: its rows are JSON, and the row's value
  // "Zoë & co" becomes Zo%C3%AB+%26+co. The long number would lose digits if it were parsed, and
  // the plain text is no valid JSON, so neither may pass through a parser on its way.
  const bodies: Record<string, [typed: string, sent: string]> = {
    'application/json': ['{"id": 12345678901234567890}', '{"id": 12345678901234567890}'],
    'application/merge-patch+json': ['{"a": null}', '{"a": null}'],
    'application/xml': ['<a>1</a>', '<a>1</a>'],
    'application/x-www-form-urlencoded': [JSON.stringify([row]), 'name=Zo%C3%AB+%26+co'],
    'text/plain': ['"so" {', '"so" {'],
    'application/custom': ['x', 'x'],
  }
  const first = open({ requestBody: { content: { 'application/json': { example: {} } } } }, 'bodies')
  const choose = ({ store }: typeof first, type: string) =>
    store.setState((now) => withBodyType(now, type, () => ''))
  first.state().setUrl(url)
  // Each type gets its own text in turn, so every later choice could overwrite what was typed
  // under an earlier one.
  for (const [type, [typed]] of Object.entries(bodies)) {
    choose(first, type)
    first.state().setBody(typed)
  }
  choose(first, 'image/png')
  first.store.setState((now) => withBodyFile(now, { id: 'f', name: 'cat.png', path }))
  choose(first, '')
  // Writes the draft before the session ends, as the second session starts from what was kept.
  first.flushDraft()
  first.end()

  // The same document id within the same test gives the same operation, and so the draft that the
  // first session left.
  const again = open({ requestBody: { content: { 'application/json': { example: {} } } } }, 'bodies')
  // Nothing is typed this time: choosing a type has to bring back its own text, or the file for
  // the image.
  for (const type of [...Object.keys(bodies), 'image/png']) {
    choose(again, type)
    await again.start()
    expect(again.state().error).toBe('')
  }
  expect(heard).toEqual([
    ...Object.entries(bodies).map(([type, [, sent]]) => `${type} ${sent}`),
    'image/png PNG bytes',
  ])
})

test('an event stream that answers a plain request keeps the names of its events', async () => {
  const url = await serve((_, response) => {
    // Two events, each ended by a blank line. The first carries its name, while the second has
    // none and gets the kind "done" from its data.
    response.setHeader('content-type', 'text/event-stream').end('event: price\ndata: 5\n\ndata: [DONE]\n\n')
  })
  // The operation says nothing of a stream, so the content type of the answer alone makes it one.
  const { start, state, messages } = open({})
  state().setUrl(url)
  await start()
  await expect.poll(messages).toEqual([
    ['in', 'price', '5'],
    ['in', 'done', '[DONE]'],
  ])
})

test('a long stream tells how much it was, and that its time was up', async () => {
  const url = await serve((_, response) => {
    response.setHeader('content-type', 'text/event-stream')
    // The response is never ended, so the stream can only stop from the side of the request.
    for (let count = 1; count <= 30; count++) response.write(`data: ${count}\n\n`)
  })
  const { start, state, messages } = open({ 'x-protocol': 'sse' })
  state().setUrl(url)
  // Ten events are kept of the thirty, and 1500 milliseconds is the time after which the run ends
  // the stream.
  state().setSettings((settings) => ({ ...settings, maxEvents: 10, maxStreamMs: 1500 }))
  await start()
  await expect.poll(messages).toHaveLength(10)
  // The oldest go first: the last one kept is 30, and 30 - 10 = 20 are counted as forgotten.
  expect([messages().at(-1)![2], state().forgottenMessages]).toEqual(['30', 20])
  expect(state().error).toBe("The stream was ended after 1.5 seconds, as the request's settings say.")
})

test('a gRPC call shows what both sides said', async () => {
  const server = await startGrpcServer()
  onTestFinished(server.close)
  // The chip is again 2^53 + 1, written as a number here and shown as a string below, which keeps
  // its last digit.
  const messages = [{ type: 'json', body: '{"petName": "Tom", "chip": 9007199254740993}' }]
  const config = { address: server.address, service: 'shop.v1.Shop', method: 'CountPets', messages }
  const session = open({ 'x-grpc': config, 'x-grpc-mode': 'bidi' })
  // Until the call starts, the kind is what the document says, here bidi. Starting it puts the
  // kind that the method really has in its place, as the check after start shows.
  expect(session.state().protocolConfig.callKind).toBe('bidi_streaming')
  await session.discover()
  const methods = session.state().discovery?.services?.[0]?.methods.map(({ name }) => name)
  expect(methods).toContain('CountPets')

  await session.start()
  expect(session.state().protocolConfig.callKind).toBe('client_streaming')
  await session.sendMessage()
  // The server can't give its total before it knows that no more messages follow.
  await session.finishStream()
  await session.until('Stream finished')
  await expect.poll(() => session.messages()).toHaveLength(6)
  expect(session.messages()).toContainEqual(['out', 'message', { petName: 'Tom', chip: '9007199254740993' }])
  expect(session.messages()).toContainEqual(['in', 'message', { total: 1, names: ['Tom'] }])
  // Somebody else may be offered something else, and so may who asks another server.
  const { setAuth, setUrl } = session.state()
  for (const change of [
    () => setAuth({ type: 'bearer', token: 'another' }),
    () => setAuth({ type: 'bearer', token: 'a third' }),
    () => setUrl('http://a.test:1'),
  ]) {
    // Asked anew in every round, so that the null below can only come from the change just made.
    // The second token shows that a new value of the same kind of auth is enough.
    await session.discover()
    expect(session.state().discovery).not.toBeNull()
    change()
    expect(session.state().discovery).toBeNull()
  }
})

test('who asks a server again hears what it offers now', async () => {
  // Counts the requests that arrive, so an answer kept from the first round would show 1 where 2
  // is wanted.
  let turn = 0
  const endpoint = await serve((_, response) => {
    response.end(JSON.stringify({ data: { __schema: { turn: ++turn } } }))
  })
  const { discover, state } = open({ 'x-graphql': { endpoint } })
  for (const wanted of [1, 2]) {
    await discover()
    expect(state().discovery?.introspection?.raw).toEqual({ turn: wanted })
  }
})

test('a WebSocket message gets its reply, and the end of the connection is seen', async () => {
  const server = await startWebSocketServer()
  onTestFinished(server.close)
  const messages = [{ type: 'binary', body: 'AAEC' }, { body: 'bye' }]
  const { start, sendMessage, state, until, store } = open({ 'x-websocket': { url: server.url, messages } })
  await start()
  await sendMessage()
  // A binary reply is shown as an object holding its base64 text. Waiting for it matters before
  // the next send, because an arriving message is credited to whichever one was sent last.
  await expect.poll(() => state().messageGroups[0]!.response).toBe('{"base64":"AAEC"}')
  // Without this choice the first message would be sent again, and the connection would stay open.
  store.setState({ selectedMessage: 'message-2' })
  await sendMessage()
  await until('closed')
  // The end of the connection also ends the waiting for a reply to the last message.
  expect([state().connected, state().awaitingMessage]).toEqual([false, false])
})

test('what an MCP server refuses is an answer, not a failure of the request', async () => {
  const server = await startMcpServer()
  onTestFinished(server.close)
  const session = open({ 'x-mcp': { endpoint: server.endpoint } })
  await session.start()
  // Typed after the start, so it goes out over the connection that is already open.
  session.state().setBody('{"method": "no/such"}')
  await session.sendMessage()
  await expect.poll(() => session.messages()).toHaveLength(2)
  // JSON-RPC uses -32601 for a method that doesn't exist. It arrives as the last message of the
  // session.
  expect(session.messages().at(-1)![2]).toMatchObject({ error: { code: -32601 } })
  // A refusal leaves the connection usable and isn't reported as an error of the request.
  expect([session.state().error, session.state().connected]).toEqual(['', true])
})

/**
 * The parameters of a message to an agent. The gRPC cases use them as the whole body, the JSON-RPC
 * cases wrap them in a call that names the method.
 */
const say = (text: string) => ({ message: { messageId: '1', role: 'ROLE_USER', parts: [{ text }] } })

test.each([
  ['GRPC', say('{{word}}')],
  ['JSONRPC', { jsonrpc: '2.0', id: 1, method: 'SendMessage', params: say('{{word}}') }],
])('an agent answers over %s', async (binding, body) => {
  const agent = await startAgent()
  onTestFinished(agent.close)
  // Fills the placeholder in the example, so "hi too" in the answer proves that the value and not
  // the placeholder reached the agent.
  const word = { id: 'w', name: 'word', value: 'hi', scope: 'local', enabled: true } as const
  useVariablesStore.setState({ variables: [word] })
  // The agent listens at a separate address for each binding.
  const endpoint = binding === 'GRPC' ? agent.grpc : agent.endpoint
  const { start, state } = open({ 'x-a2a': { binding, method: 'SendMessage', endpoint, example: body } })
  await start()
  expect([state().error, state().state]).toEqual(['', 'Complete'])
  expect(state().result?.body).toContain('hi too')
})

test.each([
  ['GRPC', say('work')],
  ['JSONRPC', { jsonrpc: '2.0', id: 1, method: 'SendStreamingMessage', params: say('work') }],
])('what an agent does is told as it comes, over %s', async (binding, body) => {
  const agent = await startAgent()
  onTestFinished(agent.close)
  const endpoint = binding === 'GRPC' ? agent.grpc : agent.endpoint
  const session = open({ 'x-a2a': { binding, method: 'SendStreamingMessage', endpoint, example: body } })
  await session.start()
  await expect.poll(() => session.messages()).toHaveLength(3)
  // Searched as text, so it doesn't matter how deep in the message the state lies.
  const last = session.messages().at(-1)![2]
  expect(JSON.stringify(last)).toContain('TASK_STATE_COMPLETED')
})
