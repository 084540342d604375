/*
 * Lists the events of a run, rendering only the rows near the view, and shows the selected one
 * beside them. What new events do depends on isFollowing: while it is set, the list scrolls to its
 * end and selects the newest event to read, otherwise the reader's place is restored. Scrolling
 * and selecting switch it, and the button below the list sets it again. The place, the cause of
 * the last scroll and the wish for focus live in refs, as changing them needs no render.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import {
  type KeyboardEvent,
  memo,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { numberText } from '../../locales/written'
import { Button } from '../../ui-kit/button'
import { ArrowDownToLine } from '../../ui-kit/icons'
import { Splitter, SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { TextInput } from '../../ui-kit/text-input'
import { useCompactWidth } from '../../ui-kit/use-compact-width'
import { useSteadyCallbacks } from '../../ui-kit/use-steady-callbacks'
import type { StreamEvent } from '../session/model/stream-event'
import { EventDetail } from './event-detail'
import { EventRow } from './event-row'
import { isSelectable, matchesFilter, newestToRead, streamEventLook } from './model/event-look'
import './stream.css'

export interface StreamMessageListProps {
  /** The oldest first. */
  messages: readonly StreamEvent[]
  /** How many older ones have made way for these. */
  forgotten?: number
  /**
   * Without it the button is disabled.
   */
  onClear?: () => void
}

/** This near to the end, whoever scrolls wants to see what comes next. */
const nearEnd = 40

/** The events of a run in a list that follows the newest, with the chosen one in full beside it. */
export const StreamMessageList = memo(function StreamMessageList({
  messages,
  forgotten = 0,
  onClear,
}: StreamMessageListProps) {
  const { t } = useTranslation()
  const { ref, compact } = useCompactWidth(480)
  const [filter, setFilter] = useState('')
  const [selectedId, setSelectedId] = useState<string>()
  const [isFollowing, setFollowing] = useState(true)
  // A blank filter passes the very same array on, so a render for another reason does not set off
  // the layout effect below.
  const shown = useMemo(() => {
    const labelOf = (event: StreamEvent) => {
      const { label } = streamEventLook(event)
      return typeof label === 'string' ? label : t(label.key)
    }
    return filter.trim() ? messages.filter((event) => matchesFilter(event, filter, labelOf(event))) : messages
  }, [messages, filter, t])

  const list = useRef<HTMLDivElement>(null)
  const virtualizer = useVirtualizer({
    count: shown.length,
    getScrollElement: () => list.current,
    // Another function makes it add up all heights again.
    getItemKey: useCallback((place: number) => shown[place]!.id, [shown]),
    // No row is measured later, so positions rest on these heights and the styles have to agree
    // with them. A message, an 'open' and a message start at 0, 48 and 78, and make 126 in all.
    estimateSize: (place) => (isSelectable(shown[place]!) ? 48 : 30),
    overscan: 6,
  })

  /** The event at the top of the view, and how far it is scrolled out of it. */
  const reading = useRef<{ id: string; hidden: number }>(undefined)
  // With a content of 1000 and a view of 600, a scrollTop of 361 leaves 39 and counts as the end,
  // while 360 leaves 40 and does not.
  const isAtEnd = () => {
    const { scrollHeight, scrollTop, clientHeight } = list.current!
    return scrollHeight - scrollTop - clientHeight < nearEnd
  }
  // Chooses among the filtered events, so a filter that nothing matches clears the selection.
  const follow = () => {
    list.current!.scrollTop = list.current!.scrollHeight
    setSelectedId(newestToRead(shown)?.id)
  }
  // Runs before the browser paints, so the rows are not seen to jump. A changed height of the view
  // needs it as well, since that moves the end.
  useLayoutEffect(() => {
    if (isFollowing) return follow()
    // The oldest events make room for new ones; who reads keeps the place.
    const place = shown.findIndex(({ id }) => id === reading.current?.id)
    // If the top row started at 480 with 12 hidden and three messages of 48 above it have gone, it
    // now starts at 336 and scrollTop becomes 348. A row that is gone itself has place -1 and no
    // start, and the scroll position is left alone.
    const top = virtualizer.measurementsCache[place]?.start
    if (top !== undefined) list.current!.scrollTop = top + reading.current!.hidden
  }, [shown, virtualizer.scrollRect?.height])

  // The height tells a list that became shorter from one that was scrolled, and byKey marks a
  // scroll that a key brought about.
  const lastScroll = useRef({ height: 0, byKey: false })
  function onScroll() {
    const { scrollTop, scrollHeight: height } = list.current!
    const first = virtualizer.getVirtualItemForOffset(scrollTop)
    reading.current = first && { id: String(first.key), hidden: scrollTop - first.start }
    // A list that a filter made short is at its end without anybody having gone there.
    const isUsers = !lastScroll.current.byKey && height >= lastScroll.current.height
    lastScroll.current = { height, byKey: false }
    // Leaving the end stops following whatever the cause, but reaching it starts following only
    // when the user scrolled there.
    if (!isAtEnd()) setFollowing(false)
    else if (isUsers) setFollowing(true)
  }
  function select(event: StreamEvent) {
    // Choosing the newest at the end goes on following; any other choice has to stop it, or the
    // next event would take the selection away.
    setFollowing(isAtEnd() && event === newestToRead(shown))
    setSelectedId(event.id)
  }
  // Rows are memoised, and a new function on each render would draw all of them again.
  const actions = useSteadyCallbacks({ select })

  const wantsFocus = useRef(false)
  // Has no dependencies on purpose: the row that a key leads to may be rendered only after the
  // list has scrolled to it. The wish therefore stays until a pressed row is found.
  useLayoutEffect(() => {
    const row = wantsFocus.current && list.current!.querySelector<HTMLElement>('[aria-pressed="true"]')
    if (!row) return
    wantsFocus.current = false
    row.focus({ preventScroll: true })
  })
  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    // With nothing selected the index is -1, so ArrowDown starts at 0, while ArrowUp gets -2,
    // finds no row and does nothing.
    let place = shown.findIndex(({ id }) => id === selectedId) + step
    while (shown[place] && !isSelectable(shown[place]!)) place += step
    if (!shown[place]) return
    wantsFocus.current = true
    // Set before the scroll that it explains, or onScroll would take that for the user's and might
    // start following.
    lastScroll.current.byKey = true
    virtualizer.scrollToIndex(place)
    select(shown[place]!)
  }

  // Who reads an event keeps it, whatever has taken its place in the list.
  const read = useRef<StreamEvent>(undefined)
  // Looked up in all messages and not in the filtered ones, so a filter does not take the event
  // from the detail. The remembered one counts only if older events were dropped; after a plain
  // clearing it must not come back.
  const selected =
    messages.find(({ id }) => id === selectedId) ??
    (forgotten > 0 && read.current?.id === selectedId ? read.current : undefined)
  useEffect(() => {
    read.current = selected
  }, [selected])
  return (
    <div ref={ref} className="kr-stream">
      <header>
        <span>
          {forgotten > 0
            ? t('debug.stream.countOfAll', {
                shown: numberText(messages.length),
                all: numberText(messages.length + forgotten),
              })
            : t('debug.stream.countLabel', { count: messages.length })}
        </span>
        <TextInput
          type="search"
          size="xs"
          aria-label={t('debug.stream.filterAria')}
          placeholder={t('debug.stream.filterPh')}
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
        />
        <Button
          variant="ghost"
          size="xs"
          disabled={!onClear}
          onClick={() => {
            setSelectedId(undefined)
            onClear?.()
          }}
        >
          {t('debug.stream.clear')}
        </Button>
      </header>
      <Splitter
        storageKey="korrindal.split.streamMessages"
        defaultSizes={[32, 68]}
        orientation={compact ? 'vertical' : 'horizontal'}
        panels={[
          { id: 'list', minSize: 18 },
          { id: 'detail', minSize: 30 },
        ]}
      >
        <SplitterPanel id="list" className="kr-stream-list">
          {/* biome-ignore lint/a11y/noStaticElementInteractions: keys lead from row to row, each of which is a button */}
          <div ref={list} onScroll={onScroll} onKeyDown={onKeyDown}>
            <ol style={{ height: virtualizer.getTotalSize() }}>
              {virtualizer.getVirtualItems().map(({ index, key, start }) => (
                <EventRow
                  key={key}
                  event={shown[index]!}
                  top={start}
                  isSelected={key === selectedId}
                  onSelect={actions.select}
                />
              ))}
            </ol>
          </div>
          {!isFollowing && shown.length > 0 && (
            <Button
              size="xs"
              leadingIcon={<ArrowDownToLine />}
              onClick={() => {
                // The layout effect does not depend on isFollowing, so setting it alone would move
                // nothing until the next event; follow does it now.
                setFollowing(true)
                follow()
              }}
            >
              {t('debug.stream.latest')}
            </Button>
          )}
        </SplitterPanel>
        <SplitterHandle id="list:detail" />
        <SplitterPanel id="detail">
          <EventDetail event={selected} />
        </SplitterPanel>
      </Splitter>
    </div>
  )
})
