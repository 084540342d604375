import { mediaTypeOf } from '../../base/media-type'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import { type ServerSentEvent, SseParser } from '../../request/model/sse-parser'
import { headerOf } from '../../scenario/model/run/answer'

/** The events of a stream, as far as they were heard; undefined for any other answer. */
export function eventsIn({
  headers,
  body,
}: Pick<ProtocolResponse, 'headers' | 'body'>): ServerSentEvent[] | undefined {
  if (mediaTypeOf(headerOf(headers, 'content-type') ?? '') !== 'text/event-stream') return undefined
  const events: ServerSentEvent[] = []
  new SseParser((event) => events.push(event)).push(body)
  return events
}
