import { createHash } from 'node:crypto'
import { type ConnectionOptions, createSecureContext, type SecureContext } from 'node:tls'
import { type Certificates, type OwnCertificate, readCertificates } from './certificates'
import { systemCertificates } from './system-certificates'
import type { Transport } from './transport'

/** How a secure connection to the server checks and proves who speaks, as the platform takes it. */
export async function secureOptions(url: URL, transport: Transport): Promise<ConnectionOptions> {
  const rejectUnauthorized = transport.strictSSL
  if (url.protocol !== 'https:') return { rejectUnauthorized }
  return { rejectUnauthorized, secureContext: await contextFor(await readCertificates(url, transport)) }
}

/** Each takes milliseconds to make, which every new connection would pay. */
const made = new Map<string, SecureContext>()

async function contextFor({ trusted, own }: Certificates = {}): Promise<SecureContext> {
  const parts = [trusted ?? '', ...Object.values(own ?? {})].map((part) =>
    Buffer.from(part).toString('base64'),
  )
  const name = createHash('sha256').update(parts.join()).digest('base64')
  const known = made.get(name)
  if (known) return known
  const context = createSecureContext(own && (await readable(own)))
  const more = [...(await systemCertificates()), trusted].join('\n')
  // In addition to the usual ones: the documented option would replace them.
  if (more.trim()) context.context.addCACert(more)
  made.set(name, context)
  return context
}

/** Old bundles are encrypted in ways that today's platform refuses. */
async function readable(own: OwnCertificate): Promise<OwnCertificate> {
  if (!('pfx' in own)) return own
  try {
    createSecureContext(own)
    return own
  } catch (error) {
    const { openOldBundle } = await import('./old-bundle')
    const opened = openOldBundle(own)
    if (opened) return opened
    throw error
  }
}
