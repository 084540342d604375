import { chooseProxy } from './choose-proxy'
import { proxyOfEnvironment } from './system-proxy'
import type { Transport } from './transport'

const isUnreachable = /\b(ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT)\b/

/**
 * What a failed connection has to say, and where it may come from: behind a company's firewall nothing is found but
 * through the proxy that the environment names.
 */
export async function withUnusedProxy(failure: string, url: string, { proxy }: Transport): Promise<string> {
  const mayHelp = proxy.mode === 'off' && isUnreachable.test(failure) && proxyOfEnvironment(process.env)
  const unused = mayHelp && (await chooseProxy(new URL(url), { mode: 'system' }))
  return unused
    ? `${failure}. The environment names the proxy ${unused.host}, which the settings do not use.`
    : failure
}
