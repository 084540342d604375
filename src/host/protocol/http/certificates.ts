/*
 * Gathers the TLS options for an https server from the CA file and the client certificates in the
 * settings. One matching entry is picked first, then its files are read; a file that can't be read
 * rejects the whole call.
 */
import { readFile } from 'node:fs/promises'
import tls, { type SecureContextOptions } from 'node:tls'
import { RequestFailure } from './request'
import type { ClientCertificate, Transport } from './transport'

/** What a secure connection to a server needs beyond the usual; nothing when the usual certificates do. */
export async function readCertificates(
  url: URL,
  { caCertPath, clientCertificates }: Transport,
): Promise<SecureContextOptions | undefined> {
  if (url.protocol !== 'https:') return undefined
  const client = clientCertificateFor(url, clientCertificates)
  // `openDispatcher` turns HTTP/2 off as soon as it gets an object here, so an empty one would not
  // do.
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
  // A named host outweighs a port: host and port give 3, the host alone 2, `*` with a port 1 and
  // `*` alone 0. Among equals the earlier entry wins, as the sort is stable.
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
}: ClientCertificate): Promise<SecureContextOptions> {
  const secret = passphrase ? { passphrase } : {}
  if (pfxPath) return { pfx: await read(pfxPath), ...secret }
  const cert = await read(certPath!)
  // One file may hold both.
  const key = keyPath ? await read(keyPath) : cert
  // Looks for the PEM label, which encrypted keys carry as well.
  if (!key.includes('PRIVATE KEY')) {
    throw new RequestFailure('AUTH_CONFIGURATION', `The client certificate ${certPath} has no key.`)
  }
  return { cert, key, ...secret }
}

const read = (path: string): Promise<Buffer> => readFile(path)
