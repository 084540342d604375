import { createHash } from 'node:crypto'
import { isIP } from 'node:net'
import { type ConnectionOptions, createSecureContext, type SecureContext } from 'node:tls'
import { errorText } from '../../base/error-text'
import { type Certificates, type OwnCertificate, readCertificates } from './certificates'
import { systemCertificates } from './system-certificates'
import type { Transport } from './transport'

/** How a secure connection to the server checks and proves who speaks, as the platform takes it. */
export async function secureOptions(url: URL, transport: Transport): Promise<ConnectionOptions> {
  const rejectUnauthorized = transport.strictSSL
  if (url.protocol !== 'https:') return { rejectUnauthorized }
  return { rejectUnauthorized, secureContext: await contextFor(await readCertificates(url, transport)) }
}

/** The same for a proxy. Its name has to be said: Node.js would take the one from the request's "Host" header. */
export const secureOptionsOfProxy = async (proxy: URL, transport: Transport): Promise<ConnectionOptions> => ({
  ...(await secureOptions(proxy, transport)),
  servername: serverName(proxy),
})

/** An address of numbers is no name. */
export const serverName = ({ hostname }: URL): string =>
  isIP(hostname.replace(/[[\]]/g, '')) ? '' : hostname

/** Each takes milliseconds to make, which every new connection would pay. */
const made = new Map<string, SecureContext>()

async function contextFor({ trusted, own }: Certificates = {}): Promise<SecureContext> {
  const parts = [trusted ?? '', ...Object.values(own ?? {})].map((part) =>
    Buffer.from(part).toString('base64'),
  )
  const name = createHash('sha256').update(parts.join()).digest('base64')
  const known = made.get(name)
  if (known) return known
  const context = await openContext(own).catch((error) => {
    throw isLocked(error, own)
      ? new Error('The passphrase does not open the key of the client certificate.')
      : error
  })
  const more = [...(await systemCertificates()), trusted].join('\n')
  // In addition to the usual ones: the documented option would replace them.
  if (more.trim()) context.context.addCACert(more)
  made.set(name, context)
  return context
}

async function openContext(own: OwnCertificate | undefined): Promise<SecureContext> {
  try {
    return createSecureContext(own)
  } catch (error) {
    // Old bundles are encrypted in ways that today's platform refuses.
    const opened = own && 'pfx' in own && (await import('./old-bundle')).openOldBundle(own)
    if (opened) return createSecureContext(opened)
    throw error
  }
}

/** A key without its passphrase, one with a wrong one, and both of bundles. */
const isLocked = (error: unknown, own: OwnCertificate | undefined): boolean =>
  /bad decrypt|interrupted or cancelled|mac verify|MAC could not be verified/i.test(errorText(error)) ||
  // Now and then a wrong passphrase seems to fit, and what it opens is no key.
  (own !== undefined &&
    'key' in own &&
    own.key.includes('ENCRYPTED') &&
    /unsupported/i.test(errorText(error)))
