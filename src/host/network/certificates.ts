import { readFile } from 'node:fs/promises'
import { RequestFailure } from './request-failure'
import type { ClientCertificate, Transport } from './transport'

/** What the user shows a server: a pair, or a bundle of both. */
export type OwnCertificate =
  { cert: Buffer; key: Buffer; passphrase?: string } | { pfx: Buffer; passphrase?: string }

export interface Certificates {
  /** To trust beside the usual ones. */
  trusted?: Buffer
  own?: OwnCertificate
}

/** What the user has set up for the server; nothing when the usual certificates do. */
export async function readCertificates(
  url: URL,
  { caCertPath, clientCertificates }: Transport,
): Promise<Certificates | undefined> {
  if (url.protocol !== 'https:') return undefined
  const client = certificateFor(url, clientCertificates)
  if (!caCertPath && !client) return undefined
  return {
    ...(caCertPath && { trusted: await readFile(caCertPath) }),
    ...(client && { own: await readClientCertificate(client) }),
  }
}

/** The entry that says most about the server. */
function certificateFor(url: URL, certificates: readonly ClientCertificate[]): ClientCertificate | undefined {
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
}: ClientCertificate): Promise<OwnCertificate> {
  const secret = passphrase ? { passphrase } : {}
  if (pfxPath) return { pfx: await readFile(pfxPath), ...secret }
  const cert = await readFile(certPath!)
  // One file may hold both.
  const key = keyPath ? await readFile(keyPath) : cert
  if (!key.includes('PRIVATE KEY')) {
    throw new RequestFailure(`The client certificate ${certPath} has no key.`, 'AUTH_CONFIGURATION')
  }
  return { cert, key, ...secret }
}
