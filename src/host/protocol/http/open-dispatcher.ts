import { Agent, type Dispatcher, ProxyAgent } from 'undici'
import { readCertificates } from './certificates'
import { chooseProxy } from './choose-proxy'
import { secureOptions } from './secure-options'
import type { Transport } from './transport'

/** What the page knows by this text and says in the user's language. */
const http1Notice =
  'Custom CA certificates, client certificates, or a proxy require HTTP/1.1; HTTP/2 negotiation was disabled for this request.'

// The whole request has one time-out of its own.
const patience = { headersTimeout: 0, bodyTimeout: 0 }

/** The way to one server. Whoever opens it destroys it. */
export async function openDispatcher(
  url: URL,
  transport: Transport,
): Promise<{ dispatcher: Dispatcher; warnings: string[] }> {
  const proxy = await chooseProxy(url, transport.proxy)
  const certificates = await readCertificates(url, transport)
  const secure = await secureOptions(url, transport)
  const wantsHttp2 = transport.protocolVersion !== 'http1'
  const warnings = wantsHttp2 && (proxy || certificates) ? [http1Notice] : []
  if (proxy) {
    const dispatcher = new ProxyAgent({
      ...patience,
      uri: proxy.href,
      // Many proxies open tunnels for https only.
      proxyTunnel: false,
      requestTls: { ...secure, timeout: 0 },
      proxyTls: { timeout: 0 },
    })
    return { dispatcher, warnings }
  }
  const allowH2 = wantsHttp2 && !certificates
  return { dispatcher: new Agent({ ...patience, allowH2, connect: { ...secure, timeout: 0 } }), warnings }
}
