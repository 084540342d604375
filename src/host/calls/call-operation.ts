import { errorText } from '../../base/error-text'
import { newId } from '../../base/id'
import type { Opaque } from '../../bridge/answers'
import type { SessionEvent } from '../../bridge/services/session'
import type { CredentialHome } from '../../request/model/credentials/credential-home'
import type { FormFieldRow } from '../../request/model/form-rows'
import { a2aCall } from '../../request/model/sending/a2a-call'
import { checkRequest } from '../../request/model/sending/check-request'
import { httpOrder } from '../../request/model/sending/http-order'
import { callContext, type OperationCall, OwnFile } from '../../request/model/sending/operation-call'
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
import { CredentialGuard } from '../network/credential-guard'
import type { RequestEngine } from '../protocol/request-engine'
import type { Grant } from '../protocol/wish'
import { leavingWith } from '../sessions/opening'
import { englishText } from '../texts'
import { converse } from './converse'
import { withOwnFiles } from './own-files'
import { type Reply, sayResponse } from './reply'

/** What a call needs of the program that makes it. */
export interface CallRoad extends Routed<object> {
  engine: Pick<RequestEngine, 'send'>
  /** Of the user's data, where the policy for local programs lies. */
  folder: string
  /** Those of earlier calls, where no others may be seen. */
  cookies?: Opaque[]
  /** Whose credentials it carries. */
  home?: CredentialHome
  /** Where scripts that somebody else wrote may send without a question; anywhere if they are missing. */
  knownHosts?: string[]
  /** Asked for all others, and for credentials that would leave their home; nobody allows it without. */
  grant?: Grant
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
    const body = await withOwnFiles(call.values?.body)
    const values = call.values && { ...call.values, body }
    const { context: given, parsed } = callContext({ ...call, values, settings }, englishText)
    const context = given.isLiteral ? given : await withGenerated(given)
    checkRequest(context)
    const prepared = prepareRequest(context)
    request = sentRequest(prepared, context)
    const guard = new CredentialGuard(road.home, road.grant ?? (async () => false))
    if (isSessionProtocol(context.protocol)) {
      const { network, home } = road
      const order = { ...sessionOrder(prepared, context), sessionId: newId(), network, home }
      await guard.letPass({ ...leavingWith(order), text: String(prepared.payload ?? '') })
      return { request, ...(await converse(order, messageOf(prepared, context), road.folder, signal)) }
    }
    if (context.protocol === 'a2a' && context.request.protocolConfig.binding === 'GRPC') {
      const call = { ...a2aCall(prepared, context), network: road.network }
      await guard.letPass({ ...leavingWith(call), text: String(prepared.payload ?? '') })
      return { request, ...(await askAgent(call, signal)) }
    }
    const order = httpOrder(prepared, context, parsed)
    const file = body instanceof OwnFile && {
      header: { ...order.values.header, 'Content-Type': context.request.bodyType },
      body: { __file: body.path },
    }
    const answer = await road.engine.send(
      {
        ...order,
        values: { ...order.values, ...file },
        sessionId: newId(),
        network: road.network,
        keptCookies: road.cookies,
        home: road.home,
        knownHosts: road.knownHosts,
        endsStreams: true,
      },
      signal,
      () => {},
      road.grant,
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
