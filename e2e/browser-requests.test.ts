/*
 * An HTTP server and a WebSocket server on one loopback port play the remote side, while a page in
 * a browser holds the debug session under test. Each test gives `run` an operation, edits to the
 * session's state and, if starting is not enough, its own steps. These travel into the page, are
 * played there, and the last state of the session's store comes back as plain data to compare. The
 * server must listen before the tests use `origin`, and the page must have its helpers on `window`
 * before the first `run`.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocketServer } from 'ws'
import type { DebugSession } from '../src/debugger/session/debug-session'
import type { DebugSessionState } from '../src/debugger/session/model/session-state'
import type { Operation } from '../src/openapi/document'
import { type BuilderPage, openBuilderPage } from './builder-page'

// What the debugger sends without a host, from a true browser to true servers.

const openToAll = {
  'access-control-allow-origin': '*',
  'access-control-allow-headers': '*',
  'access-control-allow-methods': '*',
}
/**
 * Each branch plays one kind of server; a path that is not named here gets its own request body
 * back.
 */
const server = createServer((request, response) => {
  const { method, url = '' } = request
  // A JSON POST to another origin makes the browser ask with OPTIONS first. Without this answer
  // the request itself would not be sent.
  if (method === 'OPTIONS') return response.writeHead(204, openToAll).end()
  // The answer lacks the headers of `openToAll`, so the browser keeps it from the page's script
  // although the server did reply.
  if (url === '/private') return response.end('not for other pages')
  if (url === '/events') {
    response.writeHead(200, { ...openToAll, 'content-type': 'text/event-stream' })
    // The line end is cut in two: `\r` goes now, its `\n` 100 ms later. Taken as two line ends
    // they would make an empty line and end the event after `a`; taken as one, `a` and `b` are two
    // data lines of the same event.
    response.write('data: a\r')
    const many = Array.from({ length: 600 }, (_, index) => `event: n\ndata: ${index}\n\n`)
    setTimeout(() => response.end(`\ndata: b\r\n\r\n${many.join('')}data: [DONE]\n\n`), 100)
    return
  }
  // The status 201 sets the echo apart from the event stream's 200. The bytes go back unparsed, so
  // a changed digit could not come from here.
  response.writeHead(201, { ...openToAll, 'content-type': 'application/json' })
  request.on('data', (bytes) => response.write(bytes)).on('end', () => response.end())
})
// The flag `binary` is handed on, or bytes and texts would not come back as the kind they were
// sent as.
new WebSocketServer({ server }).on('connection', (socket) => {
  socket.on('message', (data, binary) =>
    String(data) === 'bye' ? socket.close(4001) : socket.send(data, { binary }),
  )
})

let app: BuilderPage
let origin: string
beforeAll(async () => {
  // Port 0 lets the system choose a free one, so the address can be read only once the server
  // listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const session = '/assets/open-debug-session.js'
  // A page of the same origin that loads nothing by itself.
  app = await openBuilderPage(session)
  // The code is a string, so the import is left to the browser. What it puts on `window` is how
  // later functions, which reach the page as bare source, find the session and `until`.
  await app.page.evaluate(`(async () => {
    const { openDebugSession } = await import('${session}')
    const until = async (isSo) => {
      while (!isSo()) await new Promise(requestAnimationFrame)
    }
    Object.assign(window, { openDebugSession, until })
  })()`)
})
afterAll(async () => {
  // If the setup failed before the page opened, `app` is still undefined, and the server must be
  // closed all the same.
  await app?.close()
  server.close()
  server.closeAllConnections()
})

/** Looks in each frame of the page. */
declare const until: (isSo: () => boolean) => Promise<void>

/**
 * Gives each run a path of its own: `/0`, `/1` and so on.
 */
let count = 0
/** Opens the operation in the debugger, edits it, and does `steps`; answers how it went. */
const run = (
  operation: Operation,
  edits: Partial<DebugSessionState> = {},
  steps = async (session: DebugSession) => session.start(),
): Promise<DebugSessionState> =>
  app.page.evaluate(
    async (origin, path, operation, edits, steps) => {
      const { openDebugSession } = window as unknown as {
        openDebugSession: (target: object, document: object) => DebugSession
      }
      const document = { servers: [{ url: origin }], paths: { [path]: { post: operation } } }
      const session = openDebugSession({ documentId: 'd', path, method: 'post' }, document)
      // The edits come after the opening, so they win over what the session took from the
      // operation.
      session.store.setState(edits)
      // `steps` arrives as source text and is made a function again here. It can use its argument
      // and the page's globals, such as `until`, but no variable of the test around it.
      await new Function(`return (${steps})`)()(session)
      // A WebSocket session may be done with starting and still be connected, so both flags have
      // to be down.
      await until(() => {
        const { running, connected } = session.store.getState()
        return !running && !connected
      })
      // What came last is shown in the next frame.
      await new Promise(requestAnimationFrame)
      // The round trip through JSON drops the functions in the state and leaves what can be
      // carried out of the page.
      return JSON.parse(JSON.stringify(session.store.getState()))
    },
    ...([origin, `/${count++}`, operation, edits, String(steps)] as const),
  )

test('a JSON body and its answer keep every digit', async () => {
  // This is 2^53 + 1, which a JavaScript number cannot hold: parsed and written again it would end
  // in 2. So the texts are compared.
  const body = '{"id": 9007199254740993}'
  const { state, result } = await run({}, { body, bodyType: 'application/json' })
  expect([state, result?.body]).toEqual(['Complete · HTTP 201', body])
})

test('of a long event stream the newest events stay', async () => {
  const events = { 'x-protocol': 'sse' }
  const edits = { url: `${origin}/events`, requestMethod: 'GET' }
  const { state, messages } = await run(events, edits)
  // The stream has 602 events: `a\nb`, the numbers 0 to 599, and `[DONE]`. With 500 kept, the
  // first 102 go, which are `a\nb` and 0 to 100, so 101 is now the oldest.
  expect([state, messages.length]).toEqual(['Complete · HTTP 200', 500])
  expect([messages[0]!.data, messages.at(-1)!.kind]).toEqual(['101', 'done'])

  const all = await run(events, edits, async (session) => {
    session.store.getState().setSettings((settings) => ({ ...settings, maxEvents: 1000 }))
    await session.start()
  })
  expect([all.messages.length, all.messages[0]!.data]).toEqual([602, 'a\nb'])
})

test('a WebSocket sends texts and bytes as typed, and each message gets its reply', async () => {
  const messages = [
    { id: 'json', type: 'json', body: '{"id": 9007199254740993}' },
    { id: 'bytes', type: 'binary', body: 'AAEC' },
    { id: 'end', body: 'bye' },
  ]
  const socket = { 'x-websocket': { url: origin.replace('http', 'ws'), messages } }
  const { state, messageGroups } = await run(socket, {}, async ({ start, sendMessage, store }) => {
    await start()
    // `sendMessage` takes the selected message, so each is selected first, and its reply is
    // awaited before the next one goes out. `bye` gets no reply; there the wait ends because the
    // connection does.
    for (const id of ['json', 'bytes', 'end']) {
      store.setState({ selectedMessage: id })
      await sendMessage()
      await until(() => {
        const { connected, messageGroups } = store.getState()
        return !connected || messageGroups.some((group) => group.id === id && group.response !== undefined)
      })
    }
  })
  expect(state).toBe('Closed · 4001')
  // `AAEC` stands for the bytes 0, 1 and 2. They return as a binary message, which is shown as
  // base64 in an object, while the text keeps its digits.
  expect(messageGroups.map(({ response }) => response)).toEqual([
    '{"id": 9007199254740993}',
    '{"base64":"AAEC"}',
    undefined,
  ])
})

test.each<[string, Operation, Partial<DebugSessionState>]>([
  ['the server does not allow requests from other pages', {}, { url: '/private' }],
  [
    'TRACE is blocked by browser Fetch. Send this request from the Korrindal desktop app.',
    {},
    { requestMethod: 'TRACE' },
  ],
  ['Browser Fetch cannot send a GET request body.', {}, { requestMethod: 'GET', body: '{}' }],
  ['WebSocket connection failed.', { 'x-websocket': { url: 'ws://127.0.0.1:1' } }, {}],
  ['MCP debugging requires the desktop client.', { 'x-mcp': {} }, {}],
])('what a browser can not send is explained: %s', async (sentence, operation, edits) => {
  // The table is built before the server has its port, so `origin` is put in front here. Without a
  // `url` in the edits, spreading `undefined` adds nothing and the session keeps its own address.
  const url = edits.url && { url: origin + edits.url }
  const { state, error } = await run(operation, { ...edits, ...url })
  expect([state, error]).toEqual(['Failed', expect.stringContaining(sentence)])
})
