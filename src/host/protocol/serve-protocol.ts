/*
 * Serves two page requests through the host: getting the engine ready and sending. A send is first
 * routed for the host's folder, passes its events to the caller while it runs, and answers with a
 * response whose unread text, if any, has become an ordinary body.
 */
import type { ProtocolSendAnswer } from '../../bridge/services/protocol'
import { FileText } from '../file-text'
import type { Host } from '../host'
import { requestUnderWay } from '../network/running-requests'
import { routed } from '../settings/stored-transport'
import type { UnreadResponse } from './engine/response-of'
import type { RequestEngine } from './request-engine'

/** Sends requests for the page. */
export function serveProtocol(host: Host, engine: RequestEngine): void {
  host.handle('protocol:get-ready', ({ withScripts }) => engine.getReady(withScripts))

  host.handle('protocol:send', async (options, caller) => {
    const { signal, over } = requestUnderWay(options.sessionId)
    try {
      // Whichever signal fires first aborts the send: the session's or that of the caller being
      // gone. A wish without a `documentId` is answered with false, and nobody is asked.
      const answer = await engine.send(
        { ...(await routed(options, host.folder)), takesUnread: true },
        AbortSignal.any([signal, caller.gone]),
        (event) => caller.send('session:event', event),
        async (wish) => 'documentId' in wish && host.askForCredentials(caller, wish),
      )
      return forPage(answer)
    } finally {
      // In `finally`, so it also runs when routing or sending throws.
      over()
    }
  })
}

/** A long text goes on to the page as it came. */
function forPage(answer: ProtocolSendAnswer): ProtocolSendAnswer {
  if (!answer.success) return answer
  // Taken out here, so that `unread` doesn't travel beside the body made from it.
  const { unread, ...response } = answer.result.response as UnreadResponse
  if (!unread) return answer
  const body = new FileText(unread).asPayload()
  return { ...answer, result: { ...answer.result, response: { ...response, body } } }
}
