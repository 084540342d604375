import { Agent, type Dispatcher, ProxyAgent } from 'undici'
import { chooseProxy } from './choose-proxy'
import { secureOptions } from './secure-options'
import type { Transport } from './transport'

// Whoever asks has a time-out of its own.
const patience = { headersTimeout: 0, bodyTimeout: 0 }

/** The way to one server. Whoever opens it destroys it. */
export async function openDispatcher(url: URL, transport: Transport): Promise<Dispatcher> {
  const proxy = await chooseProxy(url, transport.proxy)
  const secure = { ...(await secureOptions(url, transport)), timeout: 0 }
  if (!proxy) return new Agent({ ...patience, connect: secure })
  return new ProxyAgent({
    ...patience,
    uri: proxy.href,
    // Many proxies open tunnels for https only.
    proxyTunnel: false,
    requestTls: secure,
    proxyTls: { timeout: 0 },
  })
}
