import tls, { type ConnectionOptions } from 'node:tls'
import { readCertificates } from './certificates'
import type { Transport } from './transport'

/** How a secure connection to the server checks and proves who speaks, as the platform takes it. */
export async function secureOptions(url: URL, transport: Transport): Promise<ConnectionOptions> {
  const { trusted, own } = (await readCertificates(url, transport)) ?? {}
  return {
    rejectUnauthorized: transport.strictSSL,
    ...(trusted && { ca: [...tls.rootCertificates, trusted] }),
    ...own,
  }
}
