/*
 * Plays both sides of a hosting run against the real local server: `windowOf` stands for the
 * application's page, and a `ws` client for the page in the browser. `openWindow().start()` takes
 * address and key out of the link given to the mocked `openExternal`, and `knock` connects with
 * them. A run's answer stays pending until that socket sends a link or an error, closes, or the
 * run is cancelled before anybody has connected.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { CloudHostingRequest } from '../../bridge/services/cloud-hosting'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveCloudHosting } from './serve-cloud-hosting'

const request: CloudHostingRequest = { name: 'Shop', text: 'openapi: 3.2.0', action: 'publish' }
const ofShop = { documentId: 'shop' }

function openWindow(cloud = 'https://cloud.example') {
  vi.stubEnv('KORRINDAL_CLOUD', cloud)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { host, shell } = hostForTests()
  serveCloudHosting(host, import.meta.filename)
  const window = windowOf(host)
  return {
    host,
    ...window,
    // `answer` is handed back inside an object, still pending: returned bare from an async
    // function it would be awaited, and no test could act in between.
    async start() {
      // Some tests start several runs on one host; without this the poll below would pass on the
      // link of the run before.
      shell.openExternal.mockClear()
      const answer = window.ask('cloud-hosting:start', { ...ofShop, ...request })
      // The link is opened only once the server listens, so it can't be read right after asking.
      await expect.poll(() => shell.openExternal).toHaveBeenCalled()
      const { origin, hash } = new URL(shell.openExternal.mock.lastCall![0])
      return { answer, origin, key: hash.slice(1) }
    },
  }
}

/** What the host says first, or how it refuses. */
async function knock(address: string, key: string, origin = address) {
  // The key travels as the second subprotocol: the host splits "korrindal, <key>" at the comma and
  // compares the second part.
  const socket = new WebSocket(address.replace('http', 'ws'), ['korrindal', key], { origin })
  // `once` rejects when the socket emits an error, so a refused handshake becomes its message
  // here.
  const said = await once(socket, 'message').then(
    ([data]) => JSON.parse(String(data)),
    (error) => error.message,
  )
  return { socket, said }
}

test('only the page that the host has opened gets the document, and only once', async () => {
  const { answer, origin, key } = await openWindow().start()
  const refused = 'Unexpected server response: 401'
  expect((await knock(origin, 'guessed')).said).toBe(refused)
  // Neither refusal uses up the key: it counts as used only when origin, key and user all fit, so
  // the next knock still gets in.
  expect((await knock(origin, key, 'https://evil.example')).said).toBe(refused)
  const { socket, said } = await knock(origin, key)
  expect(said).toEqual({ cloudOrigin: 'https://cloud.example', request })
  for (const attempt of ['second', 'third']) expect((await knock(origin, key)).said, attempt).toBe(refused)

  const open = { ...link, publicToken: 't' }
  socket.send(JSON.stringify({ link: { ...open, more: 1 } }))
  expect(await answer).toEqual({ success: true, link: open })
  await expect(fetch(origin)).rejects.toThrow()
})

const link = { documentId: 'd', organizationId: 'o', mcpEnabled: true }

test('cancelling before a browser has come ends the run and its server', async () => {
  const { ask, start } = openWindow()
  const { answer, origin } = await start()
  await ask('cloud-hosting:cancel', ofShop)
  expect(await answer).toEqual({ success: false, error: 'Canceled' })
  await expect(fetch(origin)).rejects.toThrow()
})

test('after each way to fail the next attempt begins anew, and can succeed', async () => {
  const { ask, start } = openWindow()
  const failures: [error: string, fail: (run: Awaited<ReturnType<typeof start>>) => unknown][] = [
    ['Canceled', () => ask('cloud-hosting:cancel', ofShop)],
    [
      'Not signed in.',
      async ({ origin, key }) =>
        (await knock(origin, key)).socket.send(JSON.stringify({ error: 'Not signed in.' })),
    ],
    [
      'Cloud window closed before hosting completed.',
      async ({ origin, key }) => (await knock(origin, key)).socket.close(),
    ],
  ]
  for (const [error, fail] of failures) {
    const run = await start()
    await fail(run)
    expect(await run.answer).toEqual({ success: false, error })
    // Hearing the answer has removed the run; were it still there, the next `start` would join it
    // and open no browser.
    expect(await ask('cloud-hosting:list-open'), error).toEqual([])
  }
  const { answer, origin, key } = await start()
  const { socket } = await knock(origin, key)
  socket.send(JSON.stringify({ link }))
  expect(await answer).toEqual({ success: true, link })
})

test('what is published after cancelling is heard, and nothing is published twice', async () => {
  const { ask, start } = openWindow()
  const { answer, origin, key } = await start()
  const { socket } = await knock(origin, key)
  const told = once(socket, 'message')
  // The page already has the document, so this only sends it a message, and the run stays open.
  await ask('cloud-hosting:cancel', ofShop)
  expect(JSON.parse(String((await told)[0]))).toEqual({ canceled: 'Canceled' })
  // Finds the run still in the map and shares its answer, hence one link for both.
  const again = ask('cloud-hosting:start', { ...ofShop, ...request })
  socket.send(JSON.stringify({ link }))
  expect(await Promise.all([answer, again])).toEqual([
    { success: true, link },
    { success: true, link },
  ])
  expect(await ask('cloud-hosting:list-open')).toEqual([])
})

test('the next page hears what the one before has begun, also when it ends in between', async () => {
  for (const endsBetween of [false, true]) {
    const { host, leave, start } = openWindow()
    const { origin, key } = await start()
    const { socket } = await knock(origin, key)
    leave()
    const end = () => socket.send(JSON.stringify({ link }))
    if (endsBetween) {
      end()
      // The host closes the socket once it has the answer, so the run has surely ended before the
      // next page asks.
      await once(socket, 'close')
    }
    const next = windowOf(host)
    // An ended run is listed too, since the page that left could not hear it.
    expect(await next.ask('cloud-hosting:list-open')).toEqual([
      { ...ofShop, name: 'Shop', action: 'publish' },
    ])
    const answer = next.ask('cloud-hosting:join', ofShop)
    if (!endsBetween) end()
    expect(await answer).toEqual({ success: true, link })
    expect(await next.ask('cloud-hosting:list-open')).toEqual([])
  }
})

test('without an address the host says so', async () => {
  const error = 'No Cloud is set up for publishing.'
  expect(await openWindow('').ask('cloud-hosting:start', { ...ofShop, ...request })).toEqual({
    success: false,
    error,
  })
})
