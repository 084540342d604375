import type { Host } from '../host'
import { requestUnderWay } from '../network/running-requests'
import { routed } from '../settings/stored-transport'
import type { RequestEngine } from './request-engine'

/** Sends requests for the page. */
export function serveProtocol(host: Host, engine: RequestEngine): void {
  host.handle('protocol:get-ready', ({ withScripts }) => engine.getReady(withScripts))

  host.handle('protocol:send', async (options, caller) => {
    const { signal, over } = requestUnderWay(options.sessionId)
    try {
      return await engine.send(
        await routed(options, host.folder),
        AbortSignal.any([signal, caller.gone]),
        (event) => caller.send('session:event', event),
        async (wish) => 'documentId' in wish && host.askForCredentials(caller, wish),
      )
    } finally {
      over()
    }
  })
}
