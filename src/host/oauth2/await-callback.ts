import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

const farewell =
  '<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark"><title>Korrindal</title>' +
  '<p style="font: 16px system-ui; margin: 4rem; text-align: center">You can close this page and return to Korrindal.'

const isLoopback = (hostname: string): boolean => /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/.test(hostname)

/** Waits at an address of this machine for a browser that comes back. Port 0 stands for any free one. */
export async function awaitCallback(address: string) {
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
    const isCallback = asked.split('?')[0] === url.pathname
    response.writeHead(isCallback ? 200 : 404, {
      'Content-Type': 'text/html; charset=utf-8',
      Connection: 'close',
    })
    response.end(isCallback ? farewell : undefined, () => isCallback && arrive(url.origin + asked))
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
