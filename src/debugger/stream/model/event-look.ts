import { indentJson } from '../../../request/model/preview/json-text'
import { parseJsonLoose } from '../../session/model/classify-sse-event'
import { payloadText } from '../../session/model/cut-payload'
import type { StreamEvent } from '../../session/model/stream-event'

/** They tell about the connection, never about a message. */
const statusKinds = ['open', 'end', 'close', 'closed']
const knownKinds = [...statusKinds, 'error', 'status', 'metadata', 'message', 'data', 'text', 'binary']

/** Empty text is a message, too. */
export function hasStreamPayload({ data }: Pick<StreamEvent, 'data'>): boolean {
  if (data === undefined || data === null) return false
  return typeof data !== 'object' || Object.keys(data).length > 0
}

/** Whether there is more of an event than its line. */
export const isSelectable = (event: StreamEvent): boolean =>
  !statusKinds.includes(event.kind) && hasStreamPayload(event)

/** The newest event to show in full: an answer comes before its trailers, and before the line that it went well. */
export const newestToRead = (events: readonly StreamEvent[]): StreamEvent | undefined =>
  events.findLast((event) => isSelectable(event) && !['status', 'metadata'].includes(event.kind)) ??
  events.findLast(isSelectable)

/** The name that a server gave its event. */
export const customKind = ({ kind }: StreamEvent): string | undefined =>
  kind && !knownKinds.includes(kind) ? kind : undefined

export interface EventLook {
  /** Of a text, or the text itself where nobody but the server knows the kind. */
  label: { key: string } | string
  tone: 'in' | 'out' | 'neutral' | 'error'
}

export function streamEventLook({ kind, direction }: StreamEvent): EventLook {
  const tone = direction === 'meta' ? 'neutral' : direction
  const text = (name: string, itsTone: EventLook['tone'] = 'neutral'): EventLook => ({
    label: { key: `debug.stream.${name}` },
    tone: itsTone,
  })
  switch (kind) {
    case 'open':
      return text('connOpened')
    case 'end':
      return text(direction === 'out' ? 'streamFinished' : 'streamEndedServer')
    case 'close':
    case 'closed':
      return text('connClosed')
    case 'error':
      return text('rowError', 'error')
    case 'status':
      return text('rowStatus')
    case 'metadata':
      return text(direction === 'in' ? 'respMetadata' : 'reqMetadata', tone)
  }
  if (direction === 'meta') return { label: kind, tone }
  return text(direction === 'in' ? 'receivedMessage' : 'sentMessage', tone)
}

/** What fits into a line of the list. */
export const previewLine = ({ data }: StreamEvent): string =>
  payloadText(data ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 200)

const searched = new WeakMap<StreamEvent, string>()

/** @param filter as typed @param label the event's, in the user's language */
export function matchesFilter(event: StreamEvent, filter: string, label: string): boolean {
  if (!filter.trim()) return true
  const payload = searched.get(event) ?? payloadText(event.data).toLowerCase()
  searched.set(event, payload)
  return `${label} ${event.kind} `.toLowerCase().concat(payload).includes(filter.toLowerCase())
}

/** A payload to be read in full. */
export function payloadToRead(data: unknown): { text: string; isJson: boolean } {
  const text = payloadText(data)
  const isJson = parseJsonLoose(text) !== undefined
  return { text: isJson ? indentJson(text) : text, isJson }
}
