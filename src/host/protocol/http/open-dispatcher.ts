import { readFile } from 'node:fs/promises'
import tls, { type ConnectionOptions } from 'node:tls'
import { Agent, type Dispatcher, ProxyAgent } from 'undici'
import { chooseProxy } from './choose-proxy'
import { RequestFailure } from './request'
import type { ClientCertificate, Transport } from './transport'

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
  const secure = { ...certificates, rejectUnauthorized: transport.strictSSL }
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

/** Nothing when the usual certificates do. */
async function readCertificates(
  url: URL,
  { caCertPath, clientCertificates }: Transport,
): Promise<ConnectionOptions | undefined> {
  if (url.protocol !== 'https:') return undefined
  const client = clientCertificateFor(url, clientCertificates)
  if (!caCertPath && !client) return undefined
  return {
    ...(caCertPath && { ca: [...tls.rootCertificates, await read(caCertPath)] }),
    ...(client && (await readClientCertificate(client))),
  }
}

/** The entry that says most about the server. */
function clientCertificateFor(
  url: URL,
  certificates: readonly ClientCertificate[],
): ClientCertificate | undefined {
  const port = url.port || '443'
  const weight = (entry: ClientCertificate) => (entry.host === '*' ? 0 : 2) + (entry.port ? 1 : 0)
  return certificates
    .filter(
      ({ host, port: wanted }) => (host === '*' || host === url.hostname) && (!wanted || wanted === port),
    )
    .sort((a, b) => weight(b) - weight(a))[0]
}

async function readClientCertificate({
  pfxPath,
  certPath,
  keyPath,
  passphrase,
}: ClientCertificate): Promise<ConnectionOptions> {
  const secret = passphrase ? { passphrase } : {}
  if (pfxPath) return { pfx: await read(pfxPath), ...secret }
  const cert = await read(certPath!)
  // One file may hold both.
  const key = keyPath ? await read(keyPath) : cert
  if (!key.includes('PRIVATE KEY')) {
    throw new RequestFailure('AUTH_CONFIGURATION', `The client certificate ${certPath} has no key.`)
  }
  return { cert, key, ...secret }
}

const read = (path: string): Promise<Buffer> => readFile(path)
