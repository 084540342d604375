/*
 * Lets the page send calls to an agent, cancel them and hear their events. The caller picks a
 * callId, and the cancel request and each event carry it, so a listener has to sort out events of
 * other calls.
 */
import type { CredentialHome } from '../../request/model/credentials/credential-home'
import type { Answer, TextMap } from '../answers'
import { type Ask, field, operationsOver, runsLong, same } from '../invoker'
import type { Line } from '../line'

export interface A2aRequests {
  'a2a:send': (ask: {
    callId: string
    /** Whose credentials it takes along. */
    home?: CredentialHome
    endpoint: string
    method: string
    params: unknown
    headers: TextMap
    timeoutMs: number
    maxResponseSize: number
    maxEvents: number
  }) => Answer<{ result: unknown }>
  'a2a:cancel': (ask: { callId: string }) => Answer
}

export interface A2aEvents {
  'a2a:event': { callId: string; data: unknown }
}

export function a2aApi(line: Line) {
  // Only the send is marked as long-running; the cancel keeps the default.
  const { invoker, subscriber } = operationsOver<A2aRequests, A2aEvents>(line, { 'a2a:send': runsLong })
  return {
    send: invoker('a2a:send', same<Ask<A2aRequests, 'a2a:send'>>),
    cancel: invoker('a2a:cancel', field('callId')<string>),
    onEvent: subscriber('a2a:event'),
  }
}
