import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Host } from '../host'
import { htmlType } from '../send-file'
import { farewellPage, isLoopback, pageOf, unasked } from './await-callback'

/**
 * Waits at the address of the page for a browser that is on another machine: there only the page's own port leads here.
 * Undefined for a callback URL with a port of its own.
 */
export function awaitAtPage(host: Host, page: string, callback: string, state: string, farewell?: string) {
  const { port } = new URL(page)
  // A parsed address would drop port 80.
  const [, name = '', ownPort] = /^http:\/\/(\[::1\]|[^/:?#]+)(?::(\d+))?/i.exec(callback) ?? []
  if (!isLoopback(name) || (ownPort !== '0' && ownPort !== port)) return undefined
  const address = callback.replace(/:\d+/, `:${port}`)
  const arrived = new Promise<string>((arrive) => {
    host.comingBack.set(state, { path: new URL(address).pathname, arrive, farewell })
  })
  return { address, arrived, close: () => void host.comingBack.delete(state) }
}

/** A token comes behind the "#", which no server sees. */
const bringFragment = pageOf(
  '<script>if (location.hash) location.replace("?" + location.hash.slice(1))</script>',
)

/** True when it was a browser that comes back from signing in. */
export function answerCallback(host: Host, request: IncomingMessage, response: ServerResponse): boolean {
  const url = new URL(request.url ?? '/', 'http://localhost')
  const waiting = [...host.comingBack].filter(([, { path }]) => path === url.pathname)
  if (waiting.length === 0) return false
  const state = url.searchParams.get('state')
  const [, sign] = waiting.find(([known]) => known === state) ?? []
  response.writeHead(sign || !url.search ? 200 : 400, {
    'content-type': htmlType,
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
  })
  if (sign) response.end(farewellPage(sign.farewell), () => sign.arrive(url.href))
  else response.end(url.search ? unasked : bringFragment)
  return true
}
