import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { openProtocol } from '../../host/protocol/test/open-protocol'
import { windowOf } from '../../host/test/host-for-tests'
import { loadAgentCard } from './load-agent-card'

const card = { name: 'Echo', skills: [] }
const cardOfSize = (bytes: number) => {
  const shell = JSON.stringify({ ...card, description: '' })
  return JSON.stringify({ ...card, description: 'x'.repeat(bytes - shell.length) })
}
const pages: Record<string, [status: number, body: string]> = {
  '/card?of=a%20b': [200, JSON.stringify(card)],
  '/moved': [301, ''],
  '/none': [404, 'none'],
  '/full': [200, cardOfSize(1024 * 1024)],
  '/large': [200, cardOfSize(1024 * 1024 + 1)],
  '/list': [200, '[]'],
  '/other': [200, '{"name":"No skills"}'],
  '/deep': [200, `{"name":"Deep","skills":[${'['.repeat(3000)}${']'.repeat(3000)}]}`],
}
const server = createServer((request, response) => {
  if (request.url === '/slow') return
  const [status, body] = pages[request.url!.replace('+', '%20')]!
  response.writeHead(status, { Location: '/card?of=a%20b' }).end(body)
})
let origin = ''
beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => void server.close())

const engine = useEngine()
const load = (path: string, signal = AbortSignal.timeout(60_000)) =>
  loadAgentCard(new URL(path, origin), signal)

describe.each(['on the desktop', 'in a browser tab'])('%s', (place) => {
  const isDesktop = place === 'on the desktop'
  beforeEach(() => {
    const window = windowOf(openProtocol(engine).host)
    const services = {
      protocolApi: { send: (options: never) => window.ask('protocol:send', options) },
      sessionApi: { close: (sessionId: string) => window.ask('session:close', { sessionId }) },
    }
    vi.stubGlobal('window', isDesktop ? services : {})
  })

  test('a card is read up to its limit', async () => {
    expect(await load('/card?of=a%20b')).toEqual(card)
    expect(await load('/full')).toMatchObject(card)
  })

  test.each([
    ['/moved', isDesktop ? 'Agent Card: HTTP 301' : 'fetch failed'],
    ['/none', 'Agent Card: HTTP 404'],
    ['/large', 'Agent Card exceeds 1 MiB.'],
    ['/list', 'Invalid Agent Card.'],
    ['/other', 'Invalid Agent Card.'],
    ['/deep', 'levels deep'],
    ['ftp://127.0.0.1/card', 'Agent Card URL must use HTTP or HTTPS without embedded credentials.'],
    ['http://me:secret@127.0.0.1/', 'Agent Card URL must use HTTP or HTTPS without embedded credentials.'],
  ])('%s is refused', async (path, message) => {
    await expect(load(path)).rejects.toThrow(message)
  })

  test('whoever leaves ends the request', async () => {
    const leaving = new AbortController()
    const loading = load('/slow', leaving.signal)
    setTimeout(() => leaving.abort(), 100)
    await expect(loading).rejects.toThrow(/aborted/)
  })
})
