import { BlockList, isIPv4 } from 'node:net'
import { systemProxy } from './system-proxy'
import type { ProxyChoice } from './transport'

/** The proxy for a URL, or nothing when it is reached directly. */
export async function chooseProxy(url: URL, choice: ProxyChoice): Promise<URL | undefined> {
  if (choice.mode === 'off') return undefined
  const system = choice.mode === 'system' ? await systemProxy() : undefined
  const bypass = [...(system?.bypass ?? []), ...(choice.bypass ?? '').split(/[\n,]/)]
  if (bypass.some((pattern) => skips(pattern, url))) return undefined
  const address = system ? (url.protocol === 'https:' ? system.https : system.http) : choice.url
  if (!address) return undefined
  if (!URL.canParse(address))
    throw new Error(`The proxy address "${address.replace(/.*@/, '')}" is not valid.`)
  const proxy = new URL(address)
  if (choice.mode === 'custom' && choice.username) {
    proxy.username = encodeURIComponent(choice.username)
    proxy.password = encodeURIComponent(choice.password ?? '')
  }
  return proxy
}

/** "example.com", ".example.com", "*.example.com" and "127.0.0.0/8", also with a port; "<local>" is any name without a dot. */
function skips(pattern: string, { hostname, port, protocol }: URL): boolean {
  const [, host = '', wantedPort] = /^(.*?[^:])(?::(\d+))?$/.exec(pattern.trim().toLowerCase()) ?? []
  if (!host) return false
  if (host === '<local>') return !hostname.includes('.')
  if (wantedPort && wantedPort !== (port || (protocol === 'https:' ? '443' : '80'))) return false
  const bare = hostname.replace(/^\[|\]$/g, '')
  if (host === '*' || host === bare) return true
  const subnet = /^([\d.]+)\/(\d+)$/.exec(host)
  if (subnet) return isIPv4(bare) && isInSubnet(bare, subnet[1]!, Number(subnet[2]))
  const domain = /^\*?(\..+)$/.exec(host)?.[1]
  if (domain) return bare.endsWith(domain)
  return host.endsWith('*') && bare.startsWith(host.slice(0, -1))
}

/** Systems write "169.254/16", too. */
function isInSubnet(address: string, network: string, bits: number): boolean {
  const subnet = new BlockList()
  subnet.addSubnet(
    [...network.split('.').filter(Boolean), '0', '0', '0'].slice(0, 4).join('.'),
    Math.min(bits, 32),
  )
  return subnet.check(address)
}
