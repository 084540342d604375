/*
 * Runs openFetch against local servers and proxies, to see which headers survive a redirect and
 * which way a request takes.
 */
import { expect, test } from 'vitest'
import { echo, serve, serveProxy, serveSecurely, serveSocks } from '../protocol/test/servers'
import { failureText } from './failure-text'
import { openFetch } from './open-fetch'

test('a key goes along to another page of its server, but not to another server of the same machine', async () => {
  const other = await serve(echo)
  const home = await serve((request, response) => {
    if (request.url === '/here') return echo(request, response)
    // Paths other than "/here" and "/away", such as "/moved", lead back to "/here" on the same
    // server.
    response.writeHead(302, { location: request.url === '/away' ? other : '/here' }).end()
  })
  const way = await openFetch(new URL(home))
  const keyAt = async (path: string) => {
    // `fetch` itself would carry this header to another origin, so its absence there is the work
    // of the interceptor in openFetch.
    const answer = await way.fetch(home + path, { headers: { 'X-Api-Key': 'q7Rt9vBx2LmZ' } })
    return ((await answer.json()) as { headers: object }).headers
  }
  expect(await keyAt('/moved')).toHaveProperty('x-api-key', 'q7Rt9vBx2LmZ')
  expect(await keyAt('/away')).not.toHaveProperty('x-api-key')
  way.close()
})

test('what the program itself asks for goes out as the user has set, and says who refused it', async () => {
  const [open, sealed] = await Promise.all([serve(echo), serveSecurely(echo)])
  const socks = await serveSocks()
  const ask = async (address: string, url: string) => {
    const proxy = { mode: 'custom', url, username: 'ann', password: 's3cret' } as const
    const way = await openFetch(new URL(address), { proxy, tls: { strictSSL: false } })
    try {
      return (await way.fetch(address)).status
    } finally {
      way.close()
    }
  }
  // Both addresses take the tunnel, since asksProxy is false for a SOCKS proxy even with plain
  // HTTP.
  for (const address of [open, sealed]) expect(await ask(address, `socks5://${socks.host}`)).toBe(200)
  // Each `ask` opens and closes a dispatcher of its own, hence one proxy connection for each
  // address.
  expect(socks.seen).toHaveLength(2)
  expect(socks.seen[0]).toMatch(/^ann:s3cret /)
  const plain = await serveProxy()
  expect(await ask(open, plain.url)).toBe(200)
  // Nothing is expected to listen on port 1. The message must name the proxy, although `fetch`
  // wraps the error once more.
  const gone = await ask(open, 'socks5://127.0.0.1:1').catch(failureText)
  expect(gone).toMatch(/^Proxy 127\.0\.0\.1:1: .*ECONNREFUSED/)
})
