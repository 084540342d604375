import { readPort } from '../../../base/read-number'

/** The host and port that a certificate is for, as addresses spell them. Who has a whole address at hand pastes that. */
export function certificatePlace(typedHost: string, typedPort: string): { host: string; port: string } {
  const ownPort = String(readPort(typedPort) ?? '')
  const host = typedHost.trim().toLowerCase()
  const address = host.includes('://') ? host : `https://${host}`
  if (!URL.canParse(address)) return { host, port: ownPort }
  const { hostname, port } = new URL(address)
  return { host: hostname, port: ownPort || port }
}
