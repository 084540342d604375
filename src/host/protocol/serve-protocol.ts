import type { CookieJar } from 'tough-cookie'
import type { ProtocolSendOptions, TransportOptions } from '../../bridge/services/protocol'
import type { Host } from '../host'
import { readSettings } from '../settings/serve-settings'
import { failureText } from './http/failure-text'
import { RequestFailure } from './http/request'
import { type HttpLimits, sendHttp } from './http/send-http'
import { transportFrom } from './http/transport'
import { prepareRequest } from './prepare-request'
import { requestUnderWay } from './running-requests'

const defaultTimeoutMs = 30_000
const defaultResponseSize = 2 * 1024 * 1024
const largestResponse = 32 * 1024 * 1024
const defaultRedirects = 10

/** Sends requests for the page. */
export function serveProtocol(host: Host): void {
  let cookies: CookieJar | undefined

  host.handle('protocol:send', async (options, caller) => {
    const missing = notBuiltYet(options)
    if (missing) return { success: false, error: missing }
    const request = requestUnderWay(options.sessionId)
    try {
      // Its list of public domains would slow down the program's start.
      cookies ??= new (await import('tough-cookie')).CookieJar()
      const transport = transportFrom(options.transport ?? (await storedTransport(host)), options.runner)
      const signal = AbortSignal.any([request.signal, caller.gone])
      const { response, warnings } = await sendHttp(
        prepareRequest(options),
        transport,
        limitsOf(options),
        signal,
        options.runner?.requester?.disableCookies ? undefined : cookies,
      )
      return { success: true, result: { response: { ...response } }, warnings }
    } catch (error) {
      if (!(error instanceof RequestFailure)) return { success: false, error: failureText(error) }
      // The page would take a refusal for trouble with the network.
      const { code, message } = error
      return { success: true, result: { error: { code, message } } }
    } finally {
      request.over()
    }
  })
}

function limitsOf({ timeoutMs, maxResponseSize, runner }: ProtocolSendOptions): HttpLimits {
  const { followRedirects, maxRedirects } = runner?.requester ?? {}
  return {
    timeoutMs: timeoutMs ?? defaultTimeoutMs,
    maxResponseSize: Math.min(maxResponseSize ?? defaultResponseSize, largestResponse),
    followRedirects: followRedirects !== false,
    maxRedirects: maxRedirects ?? defaultRedirects,
  }
}

/** Without settings from the page the user's own apply: behind a proxy nothing else gets out. */
async function storedTransport(host: Host): Promise<TransportOptions> {
  const { proxy, tls, strictSSL } = ((await readSettings(host.folder)) ?? {}) as TransportOptions & {
    strictSSL?: boolean
  }
  return { proxy, tls: { ...tls, strictSSL } }
}

/** What a request asks for beyond plain HTTP is refused: sending it without would be another request. */
function notBuiltYet({ scripts, auth, values }: ProtocolSendOptions): string | undefined {
  if (/\S/.test(`${scripts?.before ?? ''}${scripts?.after ?? ''}`))
    return 'Request scripts are not built yet.'
  if (auth && auth.type !== 'none') return 'Authentication by the host is not built yet.'
  if (/\{\{[^{}]+\}\}/.test(JSON.stringify(values ?? {}))) return 'Variables in requests are not built yet.'
  return undefined
}
