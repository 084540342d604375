/*
 * Decides whether a URL goes through a proxy, and through which one. The bypass patterns are tried
 * before an address is looked up, so a skipped URL never runs a proxy script. The chosen address
 * becomes a URL that carries the credentials percent-encoded, and credentialsOf decodes them again
 * for whoever opens the connection.
 */
import { BlockList, isIPv4 } from 'node:net'
import { fullProxyAddress, isProxyProtocol } from '../../request/model/proxy-address'
import { systemProxy } from './system-proxy'
import type { ProxyChoice } from './transport'

/** The proxy for a URL, or nothing when it is reached directly. */
export async function chooseProxy(url: URL, choice: ProxyChoice): Promise<URL | undefined> {
  if (choice.mode === 'off') return undefined
  const system = choice.mode === 'system' ? await systemProxy() : undefined
  const bypass = [...(system?.bypass ?? []), ...(choice.bypass ?? '').split(/[\n,]/)]
  if (bypass.some((pattern) => skips(pattern, url))) return undefined
  const address = system ? await addressFor(url, system) : choice.url
  if (!address) return undefined
  const full = fullProxyAddress(address)
  // Messages show only what follows the last "@": "ann:pw@proxy:80" is shown as "proxy:80",
  // without the password.
  const shown = address.replace(/.*@/, '')
  if (!URL.canParse(full)) throw new Error(`The proxy address "${shown}" is not valid.`)
  const proxy = new URL(full)
  if (!isProxyProtocol(proxy.protocol))
    throw new Error(`The proxy "${shown}" is none that Korrindal can use: HTTP, HTTPS or SOCKS.`)
  if (choice.mode === 'custom' && choice.username) {
    // The URL setters leave a percent sign as it is. Without encoding, the password "a%3Ab" would
    // come back from credentialsOf as "a:b".
    proxy.username = encodeURIComponent(choice.username)
    proxy.password = encodeURIComponent(choice.password ?? '')
  }
  return proxy
}

async function addressFor(url: URL, { script, http, https }: Awaited<ReturnType<typeof systemProxy>>) {
  if (!script) return url.protocol === 'https:' ? https : http
  const { proxyByScript } = await import('./proxy-script')
  return proxyByScript(url, script)
}

/** Plain HTTP is asked of the proxy itself, for many open lines for https only. */
export const asksProxy = (url: URL, proxy: URL): boolean =>
  url.protocol === 'http:' && !proxy.protocol.startsWith('socks')

/** What the proxy wants to know of its user. */
export function credentialsOf({ username, password }: URL): string | undefined {
  return username ? [username, password].map(decoded).join(':') : undefined
}

export const proxyAuthorization = (proxy: URL): string | undefined => {
  const credentials = credentialsOf(proxy)
  return credentials && `Basic ${Buffer.from(credentials).toString('base64')}`
}

/** A password may hold a percent sign that encodes nothing. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/**
 * "example.com", ".example.com", "*.example.com", "10.*", "[::1]" and "127.0.0.0/8", also with a port; "<local>" is any
 * name without a dot.
 */
function skips(pattern: string, { hostname, port, protocol }: URL): boolean {
  // The part before a port may not end in a colon, which keeps "::1" whole, while "[::1]:8443"
  // splits into "[::1]" and "8443".
  const [, entry = '', wantedPort] = /^(.*?[^:])(?::(\d+))?$/.exec(pattern.trim().toLowerCase()) ?? []
  const host = bareHost(entry)
  // A blank entry, as between two commas, matches nothing.
  if (!host) return false
  if (host === '<local>') return !hostname.includes('.')
  if (wantedPort && wantedPort !== (port || (protocol === 'https:' ? '443' : '80'))) return false
  const bare = bareHost(hostname)
  if (host === '*' || host === bare) return true
  const subnet = /^([\d.]+)\/(\d+)$/.exec(host)
  if (subnet) return isIPv4(bare) && isInSubnet(bare, subnet[1]!, Number(subnet[2]))
  // ".example.com" and "*.example.com" both become the ending ".example.com", which fits
  // "a.example.com" but not "example.com" itself.
  const domain = /^\*?(\..+)$/.exec(host)?.[1]
  if (domain) return bare.endsWith(domain)
  return host.endsWith('*') && bare.startsWith(host.slice(0, -1))
}

const bareHost = (host: string) => host.replace(/^\[|\]$/g, '')

/** Systems write "169.254/16", too. */
function isInSubnet(address: string, network: string, bits: number): boolean {
  const subnet = new BlockList()
  subnet.addSubnet(
    [...network.split('.').filter(Boolean), '0', '0', '0'].slice(0, 4).join('.'),
    Math.min(bits, 32),
  )
  return subnet.check(address)
}
