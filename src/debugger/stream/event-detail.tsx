/*
 * Shows one event in full: a header with its label, the kind a server made up for it if there is
 * one, and its time, above an editor that cannot be typed in. What is shown derives from the
 * deferred event and not from the prop, so header, payload and schema fit together even while a
 * newer choice waits. Without a readable event, a hint to select one takes their place.
 */
import { useDeferredValue, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../editor'
import { timeText } from '../../locales/written'
import { useDebugSchemas } from '../../request/editor-schemas/debug-schema-context'
import type { StreamEvent } from '../session/model/stream-event'
import { EventLabel } from './event-row'
import { customKind, isSelectable, payloadToRead } from './model/event-look'

/** These carry no message that a schema describes. */
const aboutTheCall = ['metadata', 'status', 'error']

/** One event in full, checked against what the operation says of its messages. */
export function EventDetail({ event: chosen }: { event: StreamEvent | undefined }) {
  const { t } = useTranslation()
  // Where hundreds arrive in a second, the list goes first.
  const event = useDeferredValue(chosen)
  const schemas = useDebugSchemas()
  // Parsing and indenting a long payload costs time, so it is done again only when the deferred
  // event is another one.
  const payload = useMemo(() => event && payloadToRead(event.data), [event])
  if (!event || !payload || !isSelectable(event)) {
    return <p className="kr-stream-nothing">{t('debug.stream.selectToInspect')}</p>
  }
  const kind = customKind(event)
  const isSent = event.direction === 'out'
  // Whatever is not sent counts as an answer, so a direction of 'meta' falls on the response side,
  // too.
  const schema = schemas.grouped
    ? isSent
      ? schemas.streamRequest
      : schemas.streamResponse
    : isSent
      ? schemas.request
      : schemas.response
  return (
    <article className="kr-stream-detail">
      <header>
        <EventLabel event={event} />
        {kind && <small>{t('debug.stream.eventChip', { kind })}</small>}
        <time>{timeText(event.at, 'toTheSecond')}</time>
      </header>
      <LazyCodeEditor
        readOnly
        mode={payload.isJson ? 'json' : 'text'}
        value={payload.text}
        schema={aboutTheCall.includes(event.kind) ? undefined : schema}
      />
    </article>
  )
}
