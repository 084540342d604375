import { errorText } from '../../base/error-text'
import { newId } from '../../base/id'
import type { Opaque } from '../../bridge/answers'
import type { SessionEvent } from '../../bridge/services/session'
import type { FormFieldRow } from '../../request/model/form-rows'
import { a2aCall } from '../../request/model/sending/a2a-call'
import { checkRequest } from '../../request/model/sending/check-request'
import { httpOrder } from '../../request/model/sending/http-order'
import { callContext, type OperationCall } from '../../request/model/sending/operation-call'
import { parseMessage } from '../../request/model/sending/parse-message'
import { prepareRequest } from '../../request/model/sending/prepare-request'
import type { PreparedRequest } from '../../request/model/sending/prepared-request'
import {
  filledJson,
  isSessionProtocol,
  type RequestContext,
  withGenerated,
} from '../../request/model/sending/request-context'
import { sessionOrder } from '../../request/model/sending/session-order'
import type { SentRequest } from '../../request/model/sent-request'
import type { Routed } from '../../request/model/transport-options'
import { unlessAborted } from '../abort-signals'
import type { MayReach, RequestEngine } from '../protocol/request-engine'
import { englishText } from '../texts'
import { converse } from './converse'
import { type Reply, sayResponse } from './reply'

/** What a call needs of the program that makes it. */
export interface CallRoad extends Routed<object> {
  engine: Pick<RequestEngine, 'send'>
  /** Of the user's data, where the policy for local programs lies. */
  folder: string
  /** Those of earlier calls, where no others may be seen. */
  cookies?: Opaque[]
  /** Where scripts that somebody else wrote may send without a question; anywhere if they are missing. */
  knownHosts?: string[]
  /** Asked for all others. */
  mayReach?: MayReach
}

/** What became of a call: a reply, or the reason why there is none. */
export interface CallOutcome extends Partial<Reply> {
  /** Absent when it could not even be prepared. */
  request?: SentRequest
  error?: string
  /** For the next call, where the road has brought some. */
  cookies?: Opaque[]
}

/**
 * Sends one request of an operation, whatever protocol it speaks, and waits for its whole answer. Never fails: what
 * went wrong is part of the outcome.
 */
export async function callOperation(
  call: OperationCall,
  road: CallRoad,
  signal: AbortSignal,
): Promise<CallOutcome> {
  let request: SentRequest | undefined
  try {
    // The call has no word of its own in this.
    const strictSSL = road.network.tls?.strictSSL !== false
    const settings = { strictSSL, ...call.settings }
    const { context: given, parsed } = callContext({ ...call, settings }, englishText)
    const context = given.isLiteral ? given : await withGenerated(given)
    checkRequest(context)
    const prepared = prepareRequest(context)
    request = sentRequest(prepared, context)
    if (isSessionProtocol(context.protocol)) {
      const order = { ...sessionOrder(prepared, context), sessionId: newId(), network: road.network }
      return { request, ...(await converse(order, messageOf(prepared, context), road.folder, signal)) }
    }
    if (context.protocol === 'a2a' && context.request.protocolConfig.binding === 'GRPC') {
      return {
        request,
        ...(await askAgent({ ...a2aCall(prepared, context), network: road.network }, signal)),
      }
    }
    const answer = await road.engine.send(
      {
        ...httpOrder(prepared, context, parsed),
        sessionId: newId(),
        network: road.network,
        keptCookies: road.cookies,
        knownHosts: road.knownHosts,
        endsStreams: true,
      },
      signal,
      () => {},
      road.mayReach,
    )
    const { request: sent = request, response, scripts, keptCookies: cookies } = answer.result
    if (!response) return { request: sent, error: answer.error, scripts }
    return { request: sent, response, warnings: answer.warnings, events: answer.events, scripts, cookies }
  } catch (error) {
    return { request, error: errorText(error) }
  }
}

const sentRequest = (
  { method, url, headers, payload }: PreparedRequest,
  { request }: RequestContext,
): SentRequest => ({
  method,
  url: url || String(request.protocolConfig.command ?? ''),
  headers,
  ...(payload !== undefined && { body: typeof payload === 'string' ? payload : formText(payload) }),
})

const formText = (rows: FormFieldRow[]): string =>
  new URLSearchParams(rows.map(({ key, value }): [string, string] => [key, value])).toString()

/** What is said over a connection once it stands. */
function messageOf({ payload }: PreparedRequest, context: RequestContext): unknown {
  // A request to a local program has no payload, but what it is asked stands in the body all the same.
  const text = String(payload ?? filledJson(context.request.body, context))
  return context.protocol === 'websocket' ? text : parseMessage(text, context.protocol, context.t)
}

/** Of a stream the last message is the answer, the others are events. */
async function askAgent(call: Routed<ReturnType<typeof a2aCall>>, signal: AbortSignal): Promise<Reply> {
  const { callAgent } = await import('../sessions/a2a')
  const started = performance.now()
  const events: SessionEvent[] = []
  const tell = (data: unknown) =>
    events.push({ sessionId: '', seq: events.length, at: Date.now(), direction: 'in', kind: 'message', data })
  const answer = callAgent({ ...call, callId: '' }, tell, signal).catch((error) => {
    // A stream without an end is no failure: it was heard for as long as was wanted.
    if (events.length === 0 || !errorText(error).includes('DEADLINE_EXCEEDED')) throw error
    return events.at(-1)!.data
  })
  const body = await unlessAborted(signal, answer)
  const response = sayResponse({ status: 200, body }, call.endpoint, performance.now() - started)
  return { response, events, warnings: [] }
}
