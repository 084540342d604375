import { fullProxyAddress, isProxyProtocol } from '../../../request/model/proxy-address'
import type { ProxySettings } from '../app-settings'

/** Whether requests can go out with these proxy settings; only a custom proxy can be wrong. */
export function isValidProxyUrl({ mode, url }: Pick<ProxySettings, 'mode' | 'url'>): boolean {
  if (mode !== 'custom') return true
  const address = fullProxyAddress(url)
  if (!URL.canParse(address)) return false
  const { protocol, hostname, pathname, search, hash } = new URL(address)
  return (
    isProxyProtocol(protocol) &&
    hostname !== '' &&
    ['', '/'].includes(pathname) &&
    search === '' &&
    hash === ''
  )
}
