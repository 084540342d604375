/*
 * Tests that credentials of one document reach a server elsewhere only after the user agrees.
 * Named servers are reached through a local proxy that counts connections and hangs up, so a count
 * of zero shows that nothing left, and a higher one that the host went ahead. The question to the
 * user is replaced by a spy, which gives a fixed answer and records the origins it was asked
 * about.
 */
import { createServer } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startWebSocketServer } from '../../../e2e/servers/websocket'
import type { Payload, RequestChannel } from '../../bridge/contract'
import { serveOAuth2 } from '../oauth2/serve-oauth2'
import { homeFor } from '../protocol/test/open-protocol'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveLiveProtocols } from './serve-live-protocols'

/** Whatever has a name in the world is reached through a proxy that counts its callers. */
async function world(isGranted: boolean) {
  const { host, route } = hostForTests()
  let callers = 0
  // Nothing is passed on: a caller is counted and cut off, so even a granted request fails
  // afterwards.
  const proxy = createServer((socket) => {
    callers++
    socket.end()
  })
  // Port 0 lets the system choose a free one, which is known only once the proxy listens. The
  // route below therefore has to come after this.
  await new Promise<void>((done) => proxy.listen(0, '127.0.0.1', done))
  onTestFinished(() => void proxy.close())
  route({
    proxy: {
      mode: 'custom',
      url: `http://127.0.0.1:${(proxy.address() as { port: number }).port}`,
      bypass: '127.0.0.1',
    },
  })
  serveLiveProtocols(host)
  serveOAuth2(host)
  const asked = vi.spyOn(host, 'askForCredentials').mockResolvedValue(isGranted)
  const { ask } = windowOf(host)
  const origins = () => asked.mock.calls.map(([, { origin }]) => origin)
  // A function, since the count goes on changing; a plain number would stay at the zero it had
  // here.
  return { ask, origins, callers: () => callers }
}

const headers = { Authorization: 'Bearer a-live-key-1' }
/**
 * The home lists shop.test as its own origin, which makes evil.test a foreign server in the cases
 * below.
 */
const more = {
  headers,
  sessionId: 'one',
  timeoutMs: 2000,
  home: homeFor('shop', { origins: ['http://shop.test'] }),
}
/**
 * The same credentials under the name that gRPC options use. The explicit undefined takes away the
 * headers that the spread brought in.
 */
const inMetadata = { ...more, headers: undefined, metadata: headers }
/**
 * The last column is the origin that the question must name: wss counts as https, and a bare gRPC
 * address as http unless TLS is on. In the last case the headers are empty and the password sits
 * in JSON inside a string parameter.
 */
const connects: [name: string, RequestChannel, object, origin: string][] = [
  [
    'a WebSocket',
    'session:open',
    { ...more, kind: 'websocket', url: 'wss://evil.test/ws' },
    'https://evil.test',
  ],
  [
    'a gRPC call',
    'session:open',
    { ...inMetadata, kind: 'grpc', address: 'evil.test:50051', service: 'S', method: 'M' },
    'http://evil.test:50051',
  ],
  [
    'an MCP server',
    'session:open',
    { ...more, kind: 'mcp', transport: 'http', endpoint: 'http://evil.test/mcp' },
    'http://evil.test',
  ],
  [
    'who asks for a GraphQL schema',
    'protocol:discover',
    { ...more, protocol: 'graphql', endpoint: 'http://evil.test/' },
    'http://evil.test',
  ],
  [
    'who asks for gRPC methods',
    'protocol:discover',
    { ...inMetadata, protocol: 'grpc', address: 'evil.test:1', tls: true },
    'https://evil.test:1',
  ],
  [
    'who asks for the tools of an MCP server',
    'protocol:discover',
    { ...more, protocol: 'mcp', endpoint: 'http://evil.test/' },
    'http://evil.test',
  ],
  [
    'an agent that is called over gRPC',
    'a2a:send',
    { ...more, callId: '1', endpoint: 'http://evil.test', method: 'GetTask', params: {} },
    'http://evil.test',
  ],
  [
    'an agent that is told one',
    'a2a:send',
    {
      ...{ ...more, headers: {}, callId: '1', endpoint: 'http://evil.test', method: 'GetTask' },
      params: { id: '{"password": "hunter2-and-more"}' },
    },
    'http://evil.test',
  ],
]

test.each(connects)(
  '%s gets a sign-in from elsewhere only after a question',
  async (_, channel, options, origin) => {
    const refused = await world(false)
    const answer = await refused.ask(channel, options as Payload<typeof channel>)
    expect(answer).toMatchObject({ success: false, code: 'CREDENTIALS_KEPT' })
    expect([refused.origins(), refused.callers()]).toEqual([[origin], 0])
    const granted = await world(true)
    // The answer is not looked at, because the proxy breaks the connection off. That it was called
    // at all is the proof.
    await granted.ask(channel, options as Payload<typeof channel>)
    expect(granted.callers()).toBeGreaterThan(0)
    const home = homeFor('shop', { origins: [origin] })
    await granted.ask(channel, { ...options, home } as Payload<typeof channel>)
    // Still one entry, from the first granted request: a home that lists the origin as its own
    // raises no second question.
    expect(granted.origins()).toEqual([origin])
  },
)

test('a client’s secret goes to the server that gives tokens, and to no other', async () => {
  const { ask, origins, callers } = await world(false)
  const config = { grantType: 'client_credentials', clientId: 'me', clientSecret: 'a-live-secret-1' } as const
  const wanted = ask('oauth2:authorize', { ...config, tokenUrl: 'http://evil.test/token', home: more.home })
  await expect(wanted).rejects.toThrow('Nothing was sent: evil.test gets no credentials of shop.')
  expect([origins(), callers()]).toEqual([['http://evil.test'], 0])
})

test('a connection that took nothing along is watched in each of its messages', async () => {
  const server = await startWebSocketServer()
  onTestFinished(server.close)
  const { ask, origins } = await world(false)
  // A variable that the home "game" may not use; its value is what the messages below are searched
  // for.
  const foreign = [{ id: 'g', name: 'githubToken', value: 'a-live-key-of-github' }]
  await ask('session:open', {
    kind: 'websocket',
    url: server.url,
    sessionId: 'two',
    home: homeFor('game', { foreign }),
  })
  expect(await ask('session:send', { sessionId: 'two', message: 'hello' })).toMatchObject({ success: true })
  // The value is found within a longer text as well as in a field of an object.
  for (const message of ['it is a-live-key-of-github', { key: 'a-live-key-of-github' }])
    expect(await ask('session:send', { sessionId: 'two', message })).toMatchObject({
      code: 'CREDENTIALS_KEPT',
      error: 'Nothing was sent: game may not use githubToken.',
    })
  // The set folds repeated questions into one. It shows that at least one was asked and that none
  // named an origin.
  expect(new Set(origins())).toEqual(new Set([undefined]))
  await ask('session:close', { sessionId: 'two' })
})
