import tls, { type ConnectionOptions } from 'node:tls'
import { Agent, type Dispatcher, ProxyAgent } from 'undici'
import { readCertificates } from './certificates'
import { chooseProxy } from './choose-proxy'
import type { Transport } from './transport'

// Whoever asks has a time-out of its own.
const patience = { headersTimeout: 0, bodyTimeout: 0 }

/** The way to one server, for what speaks HTTP by itself. Whoever opens it destroys it. */
export async function openDispatcher(url: URL, transport: Transport): Promise<Dispatcher> {
  const proxy = await chooseProxy(url, transport.proxy)
  const certificates = await readCertificates(url, transport)
  const secure: ConnectionOptions = {
    rejectUnauthorized: transport.strictSSL,
    ...(certificates?.trusted && { ca: [...tls.rootCertificates, certificates.trusted] }),
    ...certificates?.own,
  }
  if (!proxy) return new Agent({ ...patience, connect: { ...secure, timeout: 0 } })
  return new ProxyAgent({
    ...patience,
    uri: proxy.href,
    // Many proxies open tunnels for https only.
    proxyTunnel: false,
    requestTls: { ...secure, timeout: 0 },
    proxyTls: { timeout: 0 },
  })
}
