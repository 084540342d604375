import { newId } from '../../../base/id'
import type { Services } from '../../../bridge/services'
import { type AnswerPart, answerPart } from '../../../bridge/services/protocol'
import type { SessionEvent } from '../../../bridge/services/session'
import { isSessionProtocol } from '../../../request/model/sending/request-context'
import { classifySseEvent } from '../model/classify-sse-event'
import type { Sending } from './sending'

/** What the host does for one run, known by an id. */
export interface HostLink {
  id: string
  take: (event: SessionEvent) => void
  /** The connection has ended by itself. */
  hasEnded: boolean
}

const frames: readonly unknown[] = ['text', 'binary', 'message']

/** Follows the host's events until the run ends, and tells the host when it does. */
export function linkToHost(sending: Sending, sessionApi: Services['sessionApi']): HostLink {
  const { run, store, events, reply, context } = sending
  const { protocol } = context

  const link: HostLink = {
    id: newId(),
    hasEnded: false,
    take(event) {
      if (event.kind === answerPart) return takePart(event.data as AnswerPart, sending)
      const { sessionId, seq, at, direction, data, error, meta, state } = event
      const kind = event.kind || event.event || ''
      const isFrame = protocol === 'websocket' && direction === 'in' && frames.includes(event.event || kind)
      if (isFrame) reply.take(data)
      events.push({
        id: `${sessionId}:${seq}`,
        at,
        direction: protocol === 'grpc' && kind === 'metadata' && direction === 'meta' ? 'in' : direction,
        kind: isSessionProtocol(protocol) ? kind : streamKind(event),
        data: data ?? error ?? meta,
      })
      if (!isSessionProtocol(protocol)) return
      if (state !== 'closed' && state !== 'error' && event.kind !== 'close') return
      link.hasEnded = true
      reply.forget()
      store.setState({ connected: false, running: false, state: state || 'Closed' })
    },
  }
  run.onEnd(sessionApi.onEvent((event) => event.sessionId === link.id && link.take(event)))
  run.signal.addEventListener('abort', () => void sessionApi.close(link.id).catch(() => {}))
  return link
}

/** Shows what has come of an answer that takes its time. */
function takePart({ head, text, size }: AnswerPart, { run, store }: Sending): void {
  const { result } = store.getState()
  const begun = head ? { ...head, body: '' } : result
  if (!begun) return
  run.hasBegun = true
  // What scripts and headers told of the last answer says nothing about this one.
  const others = head && {
    sent: null,
    scriptReport: null,
    consoleEntries: [],
    state: `HTTP ${head.status}`,
  }
  store.setState({ ...others, result: { ...begun, body: begun.body + text, size } })
}

/** Servers name their events, or say inside of them what they are. */
function streamKind({ kind = '', event = '', data, meta }: SessionEvent): string {
  const text = data ?? meta
  const isNamed = kind !== '' && kind !== 'message'
  return isNamed || typeof text !== 'string' ? kind : classifySseEvent(event || kind, text)
}
