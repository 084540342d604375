/*
 * Builds the undici dispatcher for one of three ways: straight to the server, through a tunnel
 * from openLine (SOCKS, or an https address), or by handing plain HTTP requests to an HTTP proxy.
 */
import { Agent, type Dispatcher, ProxyAgent } from 'undici'
import { asksProxy, chooseProxy, proxyAuthorization } from './choose-proxy'
import { openLine } from './open-line'
import { secureOptions, secureOptionsOfProxy } from './secure-options'
import type { Transport } from './transport'

// Whoever asks has a time-out of its own.
const patience = { headersTimeout: 0, bodyTimeout: 0 }

/** The way to one server. Whoever opens it destroys it. */
export async function openDispatcher(url: URL, transport: Transport): Promise<Dispatcher> {
  const proxy = await chooseProxy(url, transport.proxy)
  if (!proxy)
    return new Agent({ ...patience, connect: { ...(await secureOptions(url, transport)), timeout: 0 } })
  if (!asksProxy(url, proxy)) {
    return new Agent({
      ...patience,
      // openLine has already done the TLS handshake where the address needs one, so undici gets a
      // socket that is ready for HTTP.
      connect: ({ protocol, host }, connected) => {
        openLine(new URL(`${protocol}//${host}`), proxy, transport).then(
          (socket) => connected(null, socket),
          (error) => connected(error, null),
        )
      },
    })
  }
  // `origin` leaves out the credentials, so they travel separately as the token.
  return new ProxyAgent({
    ...patience,
    uri: proxy.origin,
    token: proxyAuthorization(proxy),
    proxyTunnel: false,
    proxyTls: { ...(await secureOptionsOfProxy(proxy, transport)), timeout: 0 },
  })
}
