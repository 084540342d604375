import { readCertificates } from '../../network/certificates'
import { chooseProxy } from '../../network/choose-proxy'
import type { Transport } from '../../network/transport'

/** What the page knows by this text and says in the user's language. */
const http1Notice =
  'Custom CA certificates, client certificates, or a proxy require HTTP/1.1; HTTP/2 negotiation was disabled for this request.'

/** The way to one server, and what the user should know about it. */
export interface Way {
  /** In the words of the library that sends. */
  options: Record<string, unknown>
  proxy?: URL
  warning?: string
}

export async function wayTo(url: URL, transport: Transport): Promise<Way> {
  const proxy = await chooseProxy(url, transport.proxy)
  const certificates = await readCertificates(url, transport)
  const needsHttp1 = Boolean(proxy || certificates)
  return {
    options: {
      // `false` keeps the library from looking into the environment: the settings decide.
      proxy: proxy?.href ?? false,
      tunnel: Boolean(proxy) && url.protocol === 'https:',
      strictSSL: transport.strictSSL,
      ...(certificates?.trusted && { extraCA: certificates.trusted }),
      ...certificates?.own,
      protocolVersion: needsHttp1 ? 'http1' : transport.protocolVersion,
    },
    ...(proxy && { proxy }),
    ...(needsHttp1 && transport.protocolVersion !== 'http1' && { warning: http1Notice }),
  }
}
