/*
 * Draws an event as a row of the list, and its label for the row and for the detail view alike. A
 * row does not find its own place: the list hands it an offset, and the row hands its event back
 * when it is pressed. The model decides between a button and a plain line, so a row can be pressed
 * only if there is something to read in it.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { timeText } from '../../locales/written'
import { ArrowDown, ArrowUp, CircleAlert, CircleDot } from '../../ui-kit/icons'
import type { StreamEvent } from '../session/model/stream-event'
import { customKind, isSelectable, previewLine, streamEventLook } from './model/event-look'

/**
 * Keyed by the tones of EventLook. A tone without an entry here would leave EventLabel with no
 * icon component to render.
 */
const toneIcons = { in: ArrowDown, out: ArrowUp, neutral: CircleDot, error: CircleAlert }

/** What an event is called, with the sign of its direction. */
export function EventLabel({ event }: { event: StreamEvent }) {
  const { t } = useTranslation()
  const { label, tone } = streamEventLook(event)
  const Icon = toneIcons[tone]
  return (
    <>
      <Icon aria-hidden="true" data-tone={tone} />
      <strong>{typeof label === 'string' ? label : t(label.key)}</strong>
    </>
  )
}

interface EventRowProps {
  event: StreamEvent
  /**
   * In pixels from the start of the whole list, not of the visible part.
   */
  top: number
  isSelected: boolean
  /**
   * Has to stay the same function between renders, or memo no longer spares the row.
   */
  onSelect: (event: StreamEvent) => void
}

export const EventRow = memo(function EventRow({ event, top, isSelected, onSelect }: EventRowProps) {
  const { t } = useTranslation()
  const kind = customKind(event)
  const time = <time>{timeText(event.at, 'clock')}</time>
  const line = previewLine(event)
  const style = { transform: `translateY(${top}px)` }
  // An 'open' event with the text 'x' shows that text after its label. A message with the data {}
  // comes here as well, but shows its label alone, as its data is no string.
  if (!isSelectable(event)) {
    return (
      <li style={style} className="kr-stream-status">
        {time}
        <EventLabel event={event} />
        {typeof event.data === 'string' && <span>{line}</span>}
      </li>
    )
  }
  return (
    <li style={style}>
      <button type="button" aria-pressed={isSelected} onClick={() => onSelect(event)}>
        <span>
          <EventLabel event={event} />
          {kind && <small title={t('debug.stream.eventChip', { kind })}>{kind}</small>}
          {time}
        </span>
        <span>{line}</span>
      </button>
    </li>
  )
})
