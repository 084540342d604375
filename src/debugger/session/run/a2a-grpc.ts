/*
 * Passes one agent call to the desktop bridge: events go to the run's list while the call is under
 * way, and the final answer becomes the result.
 */
import { newId } from '../../../base/id'
import type { Services } from '../../../bridge/services'
import { requestError } from '../../../request/model/request-error'
import { a2aCall } from '../../../request/model/sending/a2a-call'
import type { Sending } from './sending'

/** Calls an agent over gRPC. Fails before anything is sent for what this road can't carry. */
export async function callAgentOverGrpc(
  sending: Sending,
  a2aApi: Services['a2aApi'] | undefined,
): Promise<void> {
  if (!a2aApi) throw new Error('A2A gRPC requires the current Korrindal desktop application.')
  const { run, store, events, context, request, isCurrent } = sending
  const call = a2aCall(request, context)
  const callId = newId()
  let count = 0
  // Listens before sending, so that early events aren't missed. The listener hears the events of
  // other calls as well, hence the comparison of ids.
  const unsubscribe = a2aApi.onEvent((event) => {
    if (event.callId === callId) events.push({ id: `${callId}:${count++}`, data: event.data })
  })
  run.onEnd(unsubscribe)
  // A cancel that fails is ignored, as nobody waits for its promise.
  run.signal.addEventListener('abort', () => void a2aApi.cancel(callId).catch(() => {}))

  const started = performance.now()
  const answer = await a2aApi.send({ ...call, callId, home: sending.home })
  // Comes before the checks of the answer, so a run that is no longer current reports neither
  // result nor failure.
  if (!isCurrent()) return
  if (answer.code === 'CREDENTIALS_KEPT') throw requestError('credentials_kept', answer.error)
  if (!answer.success) throw new Error(answer.error || 'A2A gRPC request failed.')
  store.setState({
    result: {
      headers: {},
      body: JSON.stringify(answer.result, null, 2),
      durationMs: Math.round(performance.now() - started),
    },
    state: 'Complete',
  })
}
