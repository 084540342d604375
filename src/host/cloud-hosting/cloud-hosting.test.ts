import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { CloudHostingRequest } from '../../bridge/services/cloud-hosting'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveCloudHosting } from './serve-cloud-hosting'

const request: CloudHostingRequest = { name: 'Shop', text: 'openapi: 3.2.0', action: 'publish' }

function openWindow(cloud = 'https://cloud.example') {
  vi.stubEnv('KORRINDAL_CLOUD', cloud)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { host, shell } = hostForTests()
  serveCloudHosting(host, import.meta.filename)
  const window = windowOf(host)
  return {
    ...window,
    async start() {
      const answer = window.ask('cloud-hosting:start', request)
      await expect.poll(() => shell.openExternal).toHaveBeenCalled()
      const { origin, hash } = new URL(shell.openExternal.mock.lastCall![0])
      return { answer, origin, key: hash.slice(1) }
    },
  }
}

/** What the host says first, or how it refuses. */
async function knock(address: string, key: string, origin = address) {
  const socket = new WebSocket(address.replace('http', 'ws'), ['korrindal', key], { origin })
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
  expect((await knock(origin, key, 'https://evil.example')).said).toBe(refused)
  const { socket, said } = await knock(origin, key)
  expect(said).toEqual({ cloudOrigin: 'https://cloud.example', request })
  expect((await knock(origin, key)).said).toBe(refused)

  const link = { documentId: 'd', organizationId: 'o', mcpEnabled: true, publicToken: 't' }
  socket.send(JSON.stringify({ link: { ...link, more: 1 } }))
  expect(await answer).toEqual({ success: true, link })
  await expect(fetch(origin)).rejects.toThrow()
})

test('cancelling and leaving end the run and its server', async () => {
  for (const how of ['cancel', 'leave']) {
    const { ask, leave, start } = openWindow()
    const { answer, origin } = await start()
    if (how === 'leave') leave()
    else {
      await ask('cloud-hosting:cancel')
      expect(await answer).toEqual({ success: false, error: 'Canceled' })
    }
    await expect
      .poll(() =>
        fetch(origin).then(
          () => 'answers',
          () => 'gone',
        ),
      )
      .toBe('gone')
  }
})

test('without an address the host says so', async () => {
  const error = 'No Cloud is set up for publishing.'
  expect(await openWindow('').ask('cloud-hosting:start', request)).toEqual({ success: false, error })
})
