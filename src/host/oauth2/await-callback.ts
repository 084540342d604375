import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { escapeHtml } from '../../base/escape-html'

export const pageOf = (text: string) =>
  '<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark"><title>Korrindal</title>' +
  `<p style="font: 16px system-ui; margin: 4rem; text-align: center">${text}`
export const farewellPage = (words = 'You can close this page and return to Korrindal.') =>
  pageOf(escapeHtml(words))
export const unasked = pageOf(
  'Korrindal is not waiting for this answer. Sign in on the page that it has opened.',
)

export const isLoopback = (hostname: string): boolean =>
  /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/.test(hostname)

/**
 * Waits at an address of this machine for a browser that comes back. Port 0 stands for any free one. Every page of the
 * web can send a browser here, so only an answer with the state of this sign-in counts.
 */
export async function awaitCallback(address: string, state: string, farewell?: string) {
  const url = new URL(address)
  if (url.protocol !== 'http:' || !isLoopback(url.hostname)) {
    throw new Error(
      'The system browser can only come back to a callback URL on this machine, like http://127.0.0.1:0/.',
    )
  }
  let arrive: (address: string) => void
  const arrived = new Promise<string>((resolve) => {
    arrive = resolve
  })
  const server = createServer((request, response) => {
    const asked = request.url ?? ''
    const [path, query] = asked.split('?')
    const isOurs = new URLSearchParams(query).get('state') === state
    const isCallback = path === url.pathname
    response.writeHead(isCallback ? (isOurs ? 200 : 400) : 404, {
      'Content-Type': 'text/html; charset=utf-8',
      Connection: 'close',
    })
    if (!isCallback) response.end()
    else if (!isOurs) response.end(unasked)
    else response.end(farewellPage(farewell), () => arrive(url.origin + asked))
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(Number(url.port || 80), url.hostname.replace(/[[\]]/g, ''), resolve)
  })
  // The browser must name the real port; a parsed address would drop port 80, which the server may compare.
  const port = (server.address() as AddressInfo).port
  return {
    address: address.replace(
      /^(http:\/\/(?:\[::1\]|[^/:?#]+)):0(?=[/?#]|$)/i,
      (_, host: string) => `${host}:${port}`,
    ),
    arrived,
    close() {
      server.close()
      server.closeIdleConnections()
    },
  }
}
