import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ProtocolSendOptions } from '../../bridge/services/protocol'
import { serveLiveProtocols } from '../sessions/serve-live-protocols'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { serve } from './test/servers'

const engine = useEngine()

/** As a container daemon listens, which trusts whoever reaches it. */
async function localService() {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-'))
  const path = join(folder, 's')
  const heard: string[] = []
  const server = createServer((request, response) => {
    heard.push(`${request.method} ${request.url}`)
    response.end('inner secret')
  })
  await new Promise<void>((done) => server.listen(path, done))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
    rmSync(folder, { recursive: true })
  })
  return { path, heard }
}

const asked = (url: string) => `pm.sendRequest(${JSON.stringify(url)}, (error, answer) => {
  pm.test(String(error ? error.message || error : answer.text()), () => {}) })`

test.each<[string, (socket: string) => Promise<[url: string, options?: Partial<ProtocolSendOptions>]>]>([
  ['its server', async (socket) => ['http://a.test/x', { serverUrl: `http://unix:${socket}:` }]],
  ['its server in capitals', async (socket) => ['http://a.test/x', { serverUrl: `http://UNIX:${socket}:` }]],
  [
    'a redirect',
    async (socket) => [
      await serve((_, response) => response.writeHead(307, { Location: `http://unix:${socket}:/x` }).end()),
      { target: { path: '/', method: 'POST' }, values: { body: 'mine' } },
    ],
  ],
  [
    'a script',
    async (socket) => [
      await serve((_, response) => response.end('ok')),
      { scripts: { before: asked(`http://unix:${socket}:/x`), after: '' } },
    ],
  ],
  [
    'a script that hides it',
    async (socket) => [
      await serve((_, response) => response.end('ok')),
      { scripts: { before: asked(`\u0001http://unix:${socket}:/x`), after: '' } },
    ],
  ],
])('no request reaches a service of this machine by its file through %s', async (_, requestTo) => {
  const { path, heard } = await localService()
  const { send } = openProtocol(engine)
  const [url, options] = await requestTo(path)
  const answer = await send(url, options).catch(String)
  expect(heard).toEqual([])
  expect(JSON.stringify(answer)).not.toContain('inner secret')
})

test.each(['ws+unix:', ' ws+unix:', '\u0001WS+UNIX:'])('nor does a WebSocket with %j', async (scheme) => {
  const { path, heard } = await localService()
  const { host } = hostForTests()
  serveLiveProtocols(host)
  const { ask } = windowOf(host)
  const url = `${scheme}${path}:/x`
  expect(await ask('session:open', { sessionId: 'one', kind: 'websocket', url }).catch(String)).toMatchObject(
    {
      success: false,
      error: expect.stringContaining('WebSocket'),
    },
  )
  expect(heard).toEqual([])
})
