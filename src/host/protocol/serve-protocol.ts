import type { TransportOptions } from '../../bridge/services/protocol'
import type { Host } from '../host'
import { readSettings } from '../settings/serve-settings'
import { RequestEngine } from './request-engine'
import { requestUnderWay } from './running-requests'

/** Sends requests for the page. */
export function serveProtocol(host: Host, engine = new RequestEngine()): void {
  host.onShutdown(() => engine.end())

  host.handle('protocol:send', async (options, caller) => {
    const { signal, over } = requestUnderWay(options.sessionId)
    try {
      const order = { ...options, transport: options.transport ?? (await storedTransport(host)) }
      return await engine.send(order, AbortSignal.any([signal, caller.gone]), (event) =>
        caller.send('session:event', event),
      )
    } finally {
      over()
    }
  })
}

/** Without settings from the page the user's own apply: behind a proxy nothing else gets out. */
export async function storedTransport(host: Host): Promise<TransportOptions> {
  const { proxy, tls, strictSSL } = ((await readSettings(host.folder)) ?? {}) as TransportOptions & {
    strictSSL?: boolean
  }
  return { proxy, tls: { ...tls, strictSSL } }
}
