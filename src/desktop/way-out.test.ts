import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import type { Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { connect } from 'node:tls'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isOwnUser } from '../host/network/own-user'
import { isWidelyTrusted } from '../host/network/system-certificates'
import { transportFrom } from '../host/network/transport'
import {
  echo,
  fixture,
  serve,
  serveProxy,
  identity as servers,
  serveSecurely,
} from '../host/protocol/test/servers'
import type { TransportOptions } from '../request/model/transport-options'
import { newIdentity } from './own-identity'
import { openWayOut } from './way-out'

vi.mock('../host/network/own-user', { spy: true })
vi.mock('../host/network/system-certificates', { spy: true })

const identity = newIdentity()

async function browserBehind(network: TransportOptions) {
  const wayOut = await openWayOut(transportFrom(network), identity)
  onTestFinished(wayOut.close)
  const ask = (options: object) => request({ agent: false, ...options, port: new URL(wayOut.address).port })
  return {
    wayOut,
    /** As a browser asks for a plain page. */
    get: (url: string, headers = {}, seen = (_answer: IncomingMessage) => {}) =>
      new Promise<string>((resolve, reject) => {
        ask({ path: url, headers })
          .on('response', (answer) => {
            seen(answer)
            resolve(text(answer))
          })
          .on('error', reject)
          .end()
      }),
    tunnel: (url: string) =>
      new Promise<Socket | number>((resolve, reject) => {
        ask({ method: 'CONNECT', path: new URL(url).host })
          .on('error', reject)
          .on('connect', ({ statusCode }, socket) => resolve(statusCode === 200 ? socket : statusCode!))
          .end()
      }),
  }
}

const known = { tls: { caEnabled: true, caCertPath: fixture('certificate.pem') } }

test("a browser reaches a server that only the user's settings trust, and sees a key that it knows", async () => {
  const url = await serveSecurely((_, response) => response.end('sign in here'))
  const { tunnel } = await browserBehind(known)
  const line = connect({ socket: (await tunnel(url)) as Socket, rejectUnauthorized: false })
  await once(line, 'secureConnect')
  const { publicKey } = line.getPeerX509Certificate()!
  line.write('GET / HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n')
  expect(await text(line)).toContain('sign in here')
  const shown = publicKey.export({ type: 'spki', format: 'der' })
  expect(createHash('sha256').update(shown).digest('base64')).toBe(identity.fingerprint)
})

test('a browser speaks by itself with a server that everybody trusts', async () => {
  const url = await serveSecurely((_, response) => response.end('sign in here'))
  vi.mocked(isWidelyTrusted).mockReturnValueOnce(true)
  const { tunnel } = await browserBehind(known)
  const line = connect({ socket: (await tunnel(url)) as Socket, rejectUnauthorized: false })
  await once(line, 'secureConnect')
  expect(line.getPeerX509Certificate()!.toString()).toBe(String(servers.cert))
  line.destroy()
})

test('nobody opens a line to a server that nobody trusts, and the reason is told', async () => {
  const url = await serveSecurely(echo)
  const { tunnel, wayOut } = await browserBehind({})
  expect(await tunnel(url)).toBe(502)
  expect(wayOut.problem()).toContain('self-signed certificate')
})

test('what a plain page hands in arrives whole', async () => {
  const url = await serve(async (request, response) => {
    response.end(`${request.method} ${await text(request)}`)
  })
  const { wayOut } = await browserBehind({})
  const { port } = new URL(wayOut.address)
  for (const headers of [{ 'content-length': 8 }, { 'transfer-encoding': 'chunked' }]) {
    const asked = request({ agent: false, port, path: url, method: 'POST', headers }).end('user=ann')
    const [answer] = await once(asked, 'response')
    expect(await text(answer)).toBe('POST user=ann')
  }
})

test("plain pages come directly, or through the user's proxy with its password", async () => {
  const page = `${await serve(echo)}/page?a=1`
  const headers = { 'x-a': '1', 'proxy-authorization': 'Basic for-the-proxy' }
  const seenByPage = JSON.parse(await (await browserBehind({})).get(page, headers))
  expect(seenByPage).toMatchObject({ url: '/page?a=1', headers: { 'x-a': '1' } })
  expect(seenByPage.headers, 'what is for the proxy stays there').not.toHaveProperty('proxy-authorization')
  const { url, seen } = await serveProxy()
  const { get } = await browserBehind({
    proxy: { mode: 'custom', url, username: 'mia', password: 's%41lt' },
  })
  expect(await get(page)).toBe('by proxy')
  expect(seen).toEqual([`${page} Basic ${btoa('mia:s%41lt')}`])
})

test('a page that comes slowly comes whole, with where it leads', async () => {
  const page = await serve((_, response) => {
    response.writeHead(302, { location: '/next' }).write('begun, ')
    setTimeout(() => response.end('and done'), 50)
  })
  const { get, wayOut } = await browserBehind({})
  const seen = vi.fn()
  expect(await get(page, {}, seen)).toBe('begun, and done')
  expect(seen.mock.lastCall).toMatchObject([{ statusCode: 302, headers: { location: '/next' } }])
  wayOut.close()
  await expect(get(page), 'whoever has signed in needs it no more').rejects.toThrow('ECONNREFUSED')
})

test('another user of this machine finds no way out', async () => {
  const visited = vi.fn((_, response) => response.end())
  const url = await serve(visited)
  const { get, tunnel } = await browserBehind({})
  const isOwn = vi.mocked(isOwnUser).mockResolvedValue(false)
  onTestFinished(() => void isOwn.mockRestore())
  await expect(get(url), 'a page').rejects.toThrow()
  await expect(tunnel(url), 'a line').rejects.toThrow()
  expect(visited).not.toHaveBeenCalled()
})
