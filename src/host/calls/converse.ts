import { status } from '@grpc/grpc-js'
import { isRecord } from '../../base/record'
import type { SessionEvent, SessionOpenOptions } from '../../bridge/services/session'
import type { Routed } from '../../request/model/transport-options'
import { unlessAborted, withinTime } from '../abort-signals'
import { openSession } from '../sessions/open-session'
import { RpcRefusal, type Session } from '../sessions/session'
import { SessionLog } from '../sessions/session-log'
import { type Reply, type Said, sayResponse } from './reply'

/** A WebSocket doesn't say which message answers which: after so much silence the answer is complete. */
const silenceMs = 500
const longestWait = 110_000

/**
 * Connects, says one thing, and takes what comes until the other side has ended or the time is over. Fails when no
 * connection stands.
 */
export async function converse(
  order: Routed<SessionOpenOptions>,
  message: unknown,
  folder: string,
  signal: AbortSignal,
): Promise<Reply> {
  const patienceMs = order.timeoutMs || longestWait
  const ending = new AbortController()
  const closed = AbortSignal.any([signal, ending.signal])
  let hear = (_: SessionEvent) => {}
  const log = new SessionLog(order.sessionId, (event) => hear(event), closed, order.maxEvents)
  try {
    const session = await unlessAborted(
      withinTime(closed, patienceMs),
      openSession(order, log, closed, folder),
    )
    // How long the answer took: neither the way there nor the silence after it.
    const started = performance.now()
    let heardAt = started
    const complete = new Promise<void>((done) => {
      const listen = listenerFor(order, patienceMs, done)
      hear = (event) => {
        heardAt = performance.now()
        listen(event)
      }
    })
    const result = await unlessAborted(signal, say(session, message))
    // An answer over MCP is complete by itself.
    if (order.kind !== 'mcp') await unlessAborted(signal, complete)
    const events = log.events()
    const said =
      order.kind === 'mcp' ? result : order.kind === 'grpc' ? grpcAnswer(events, session) : lastFrame(events)
    return { response: sayResponse(said, addressOf(order), heardAt - started), events, warnings: [] }
  } finally {
    ending.abort()
  }
}

/** Calls `done` once nothing more is to be expected. */
function listenerFor({ kind, maxEvents = 500 }: SessionOpenOptions, patienceMs: number, done: () => void) {
  let silence = setTimeout(done, patienceMs).unref()
  let heard = 0
  return ({ direction, state }: SessionEvent) => {
    if (direction === 'in') heard++
    if (state || heard >= maxEvents) done()
    if (direction !== 'in' || kind !== 'websocket') return
    clearTimeout(silence)
    silence = setTimeout(done, silenceMs).unref()
  }
}

/** Says the message, and that no other follows. A refusal in words of the protocol is an answer, too. */
async function say(session: Session, message: unknown): Promise<Said> {
  try {
    const result = await session.send(message)
    // How the call ended stands among the events.
    session.finish?.().catch(() => {})
    return { status: 200, body: result }
  } catch (error) {
    if (!(error instanceof RpcRefusal)) throw error
    const { code, message } = error
    return { status: 400, statusText: message, body: { error: { code, message } } }
  }
}

/** The status of HTTP that says the same. */
const httpStatus: Partial<Record<status, number>> = {
  [status.OK]: 200,
  [status.CANCELLED]: 499,
  [status.INVALID_ARGUMENT]: 400,
  [status.DEADLINE_EXCEEDED]: 504,
  [status.NOT_FOUND]: 404,
  [status.ALREADY_EXISTS]: 409,
  [status.PERMISSION_DENIED]: 403,
  [status.RESOURCE_EXHAUSTED]: 429,
  [status.FAILED_PRECONDITION]: 400,
  [status.ABORTED]: 409,
  [status.OUT_OF_RANGE]: 400,
  [status.UNIMPLEMENTED]: 501,
  [status.UNAVAILABLE]: 503,
  [status.UNAUTHENTICATED]: 401,
}

/** The message, or for a stream the list of them. */
function grpcAnswer(events: readonly SessionEvent[], { methodKind = 'unary' }: Session): Said {
  const dataOf = (kind: string) =>
    events.filter((event) => event.kind === kind && event.direction !== 'out').map(({ data }) => data)
  const messages = dataOf('message')
  const streams = methodKind === 'server_streaming' || methodKind === 'bidi_streaming'
  const [ended] = dataOf('status') as { code: status; details: string }[]
  // Our patience may end a moment before the call does.
  const unended = {
    code: messages.length > 0 ? status.OK : status.DEADLINE_EXCEEDED,
    details: 'Deadline exceeded',
  }
  const { code, details } = ended ?? unended
  // A stream without an end is no failure: it was heard for as long as was wanted.
  const isFine = code === status.OK || (code === status.DEADLINE_EXCEEDED && streams && messages.length > 0)
  return {
    status: isFine ? 200 : (httpStatus[code] ?? 500),
    statusText: isFine ? 'OK' : `${status[code]}: ${details}`,
    headers: Object.assign({}, ...dataOf('metadata')),
    body: streams ? messages : messages[0],
  }
}

/** What a server says first is often a greeting. */
function lastFrame(events: readonly SessionEvent[]): Said {
  const frame = events.findLast(({ kind }) => kind === 'text' || kind === 'binary')?.data
  return { status: 101, body: isRecord(frame) ? frame.base64 : frame }
}

function addressOf(order: SessionOpenOptions): string {
  switch (order.kind) {
    case 'websocket':
      return order.url
    case 'grpc':
      return order.address
    case 'mcp':
      return order.endpoint || (order.command ?? '')
  }
}
