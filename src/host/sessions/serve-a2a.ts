/*
 * Lets a window call an agent over gRPC and call it off again. A call first has to pass the
 * credential guard, then its stored transport settings are looked up and the client is loaded;
 * what the agent says meanwhile goes to the caller under the same `callId`. The two handlers share
 * the map of running calls, in which canceling finds the controller.
 */
import { unlessAborted } from '../abort-signals'
import type { Host } from '../host'
import { CredentialGuard } from '../network/credential-guard'
import { failureOf } from '../network/failure-text'
import { routed } from '../settings/stored-transport'
import { leavingWith } from './opening'

/** Calls of agents over gRPC. Those over HTTP go out as ordinary requests. */
export function serveA2a(host: Host): void {
  const running = new Map<string, AbortController>()

  host.handle('a2a:send', async (call, caller) => {
    const { callId } = call
    const canceling = new AbortController()
    running.set(callId, canceling)
    const stopped = AbortSignal.any([canceling.signal, caller.gone])
    try {
      // The parameters go to the guard as text, so it judges the message along with address and
      // headers.
      const leaving = { ...leavingWith(call), text: JSON.stringify(call.params) }
      await unlessAborted(
        stopped,
        new CredentialGuard(call.home, (wish) => host.askForCredentials(caller, wish)).letPass(leaving),
      )
      const { callAgent } = await import('./a2a')
      const tell = (data: unknown) => caller.send('a2a:event', { callId, data })
      return {
        success: true,
        result: await unlessAborted(stopped, callAgent(await routed(call, host.folder), tell, stopped)),
      }
    } catch (error) {
      return failureOf(error)
    } finally {
      running.delete(callId)
      // The agent's client was given this signal too, so whatever still listens to it stops when
      // the call is over, however it ended.
      canceling.abort()
    }
  })

  host.handle('a2a:cancel', ({ callId }) => {
    // An id that is not running is passed over, and the answer is still a success.
    running.get(callId)?.abort(new Error('Request cancelled.'))
    return { success: true }
  })
}
