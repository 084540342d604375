/*
 * Checks live connections from the page through the app to real local servers, calling the
 * interfaces on `window` and not the controls of the page. Sessions go through `exchange`, which
 * collects incoming events in the page; single calls are evaluated directly. The first two tests
 * share one app, while the last opens its own for each case because it ends it. Servers belong to
 * the test that starts them and close when it finishes.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { OAuth2Request } from '../src/bridge/services/oauth2'
import type { SessionOpenOptions } from '../src/bridge/services/session'
import { type App, isAlive, openApp } from './app'
import { startAgent } from './servers/a2a'
import { startGraphqlServer } from './servers/graphql'
import { protoFolder, startGrpcServer } from './servers/grpc'
import { mcpProgram, startMcpServer } from './servers/mcp'
import { oauthClient, startOAuthServer } from './servers/oauth'
import { startWebSocketServer } from './servers/websocket'

let app: App
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app?.quit())

/** Opens a session as the page would and sends a message. What it answers tells the event that came in last. */
async function exchange(options: Omit<SessionOpenOptions, 'sessionId'>, message: unknown, isBytes = false) {
  // A handle leaves the array in the page, where the listener goes on filling it after this call
  // has returned. A plain `evaluate` would copy it once, probably still empty.
  const incoming = await app.page.evaluateHandle(
    async (options, message, isBytes) => {
      const sessionId = crypto.randomUUID()
      const api = window.sessionApi!
      const incoming: unknown[] = []
      // Listens before the session opens, so that an early event is not lost. Events of other
      // sessions, outgoing ones and those without data are passed over.
      api.onEvent((event) => {
        if (event.sessionId === sessionId && event.direction === 'in' && event.data) incoming.push(event.data)
      })
      const opened = await api.open({ ...options, sessionId } as SessionOpenOptions)
      const sent = opened.success
        ? await api.send(sessionId, isBytes ? new Uint8Array(message as number[]) : message)
        : opened
      // A failure to open or to send becomes the only entry, so the failed expectation shows the
      // error and not just a missing answer.
      return sent.success ? incoming : [sent.error]
    },
    options,
    message,
    isBytes,
  )
  // Each call reads the array anew, which makes the function fit for `expect.poll`. It gives
  // undefined until something has come in.
  return () => incoming.evaluate((all) => all.at(-1))
}

test('the built program speaks every live protocol', async () => {
  const [shop, socket, mcp, agent, graphql] = await Promise.all([
    startGrpcServer(),
    startWebSocketServer(),
    startMcpServer(),
    startAgent(),
    startGraphqlServer(),
  ])
  onTestFinished(() => {
    for (const server of [shop, socket, mcp, agent, graphql]) server.close()
  })
  const grpc = { kind: 'grpc', address: shop.address, service: 'shop.v1.Shop', method: 'GetPet' } as const
  const files = { reflection: false, protoPaths: [join(protoFolder, 'shop.proto')] }
  // The chip number is 2^53 + 1, which a JavaScript number cannot hold: it would turn into
  // 9007199254740992. It has to arrive as a string with its last digit intact.
  await expect
    .poll(await exchange(grpc, { name: 'Tom' }))
    .toMatchObject({ petName: 'Tom', chip: '9007199254740993' })
  // The same method again, now described by the proto file with reflection turned off.
  await expect.poll(await exchange({ ...grpc, ...files }, { name: 'Kim' })).toMatchObject({ petName: 'Kim' })
  // The bytes 0, 1 and 255 are no valid UTF-8 text, so a detour through a string would damage
  // them. In base64 they are `AAH/`.
  await expect
    .poll(await exchange({ kind: 'websocket', url: socket.url }, [0, 1, 255], true))
    .toEqual({ base64: 'AAH/' })
  await expect
    .poll(
      await exchange({ kind: 'mcp', transport: 'http', endpoint: mcp.endpoint }, { method: 'tools/list' }),
    )
    .toMatchObject({ result: { tools: [{ name: 'echo' }] } })

  const others = await app.page.evaluate(
    async (grpc, endpoint) => [
      await window.a2aApi!.send({
        callId: '1',
        endpoint: grpc,
        method: 'SendMessage',
        params: { message: { messageId: '1', role: 'ROLE_USER', parts: [{ text: 'hi' }] } },
        headers: {},
        timeoutMs: 10_000,
        maxResponseSize: 100_000,
        maxEvents: 10,
      }),
      await window.protocolApi!.discover({ protocol: 'graphql', endpoint, headers: { 'X-Token': 'a' } }),
    ],
    agent.grpc,
    graphql.endpoint,
  )
  expect(others).toMatchObject([
    { result: { message: { parts: [{ text: 'hi too' }] } } },
    { discovery: { introspection: { raw: { queryType: { name: 'Query' } } } } },
  ])
})

test('the user signs in with a window of its own', async () => {
  const server = await startOAuthServer({ asks: true })
  onTestFinished(server.close)
  // Must not be awaited before the window has been dealt with, since it settles only then. A
  // refusal is turned into its message within the page, so either outcome arrives as a value.
  const authorize = (more: OAuth2Request) =>
    app.page.evaluate(
      (config) => window.oauth2Api!.authorize(config).catch((error: Error) => error.message),
      { ...oauthClient, authUrl: server.authUrl, tokenUrl: server.tokenUrl, ...more },
    )
  const signInPage = async () => {
    // The sign-in window is a browser target of its own and is found by the beginning of its
    // address, because the query after it differs with each request.
    const target = await app.browser.waitForTarget((candidate) => candidate.url().startsWith(server.authUrl))
    const page = await target.page()
    await page!.waitForSelector('a')
    return page!
  }
  /** The window goes with the click, often before the click is confirmed. */
  const allow = async () => (await signInPage()).click('a').catch(() => {})

  // Nobody listens at either address.
  const withCode = authorize({ grantType: 'pkce', callbackUrl: 'https://app.example/back' })
  await allow()
  expect(await withCode).toMatchObject({ accessToken: 'authorization_code', refreshToken: 'renew' })

  const implicit = authorize({ grantType: 'implicit', callbackUrl: 'http://127.0.0.1:0/oauth/callback' })
  await allow()
  expect(await implicit).toMatchObject({ accessToken: 'implicit', tokenType: 'Bearer' })

  // Closing the window counts as a refusal and must settle the promise, or the page would wait
  // forever. Electron puts the words about the remote method before the app's own message.
  const closed = authorize({ grantType: 'pkce', callbackUrl: 'http://127.0.0.1:0/' })
  await (await signInPage()).close()
  expect(await closed).toBe(
    "Error invoking remote method 'oauth2:authorize': Error: Authorization cancelled.",
  )
})

test.each(['quit', 'kill'] as const)('no connection and no local program outlives a %s', async (end) => {
  const own = await openApp()
  const socket = await startWebSocketServer()
  onTestFinished(socket.close)
  // Allows local programs, but only the Node executable that runs this test. The app is already
  // running at this point, so the test counts on the policy being read when the session opens.
  writeFileSync(
    join(own.home, 'stdio-policy.json'),
    JSON.stringify({ enabled: true, allowCommands: [process.execPath] }),
  )
  const child = await own.page.evaluate(
    async (url, command, program) => {
      const open = window.sessionApi!.open
      await open({ sessionId: 'one', kind: 'websocket', url })
      // The program starts a child in turn. Ending just the program could leave that child
      // running, so it is the child that is watched.
      await open({
        sessionId: 'two',
        kind: 'mcp',
        transport: 'stdio',
        command,
        args: [program, '--with-child'],
      })
      // The program tells the process id of its child as JSON in the text of a resource.
      const message = { method: 'resources/read', params: { uri: 'process://child' } }
      const answer = await window.sessionApi!.send('two', message)
      return JSON.parse((answer.result as { contents: { text: string }[] }).contents[0]!.text).child as number
    },
    socket.url,
    process.execPath,
    mcpProgram,
  )
  // Both have to be alive first, otherwise their absence afterwards would prove nothing.
  expect([socket.connections(), isAlive(child)]).toEqual([1, true])
  await own[end]()
  // Connections and processes end a little after the app does, hence the poll.
  await expect.poll(() => [socket.connections(), isAlive(child)]).toEqual([0, false])
})
