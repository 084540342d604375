import { useVirtualizer } from '@tanstack/react-virtual'
import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { ArrowDownToLine, SquareTerminal, Trash2 } from '../../ui-kit/icons'
import type { ConsoleEntry } from './console-entry'
import { ConsoleRow } from './console-row'
import './console-log-view.css'

interface ConsoleLogViewProps {
  /** The oldest first. */
  entries: readonly ConsoleEntry[]
  /** Says of each entry which request has printed it. */
  showSource?: boolean
  /** Given: the log has a toolbar. */
  onClear?: () => void
  emptyTitle: string
  emptyDescription?: string
}

/** What scripts have printed, in a list that follows the newest. */
export function ConsoleLogView({ entries, onClear, ...props }: ConsoleLogViewProps) {
  const { t } = useTranslation()
  return (
    <div className="kr-console">
      {onClear && (
        <header>
          <span>{t('console.entryCount', { count: entries.length })}</span>
          <IconButton
            icon={<Trash2 />}
            label={t('console.clear')}
            disabled={entries.length === 0}
            onClick={onClear}
          />
        </header>
      )}
      {entries.length > 0 ? (
        <Entries entries={entries} showSource={props.showSource} />
      ) : (
        <EmptyState icon={<SquareTerminal />} title={props.emptyTitle} description={props.emptyDescription} />
      )}
    </div>
  )
}

/** This near to the end, whoever scrolls wants to see what comes next. */
const nearEnd = 48

function Entries({ entries, showSource }: Pick<ConsoleLogViewProps, 'entries' | 'showSource'>) {
  const { t } = useTranslation()
  const frame = useRef<HTMLDivElement>(null)
  const [isFollowing, setFollowing] = useState(true)
  const virtualizer = useVirtualizer({
    count: entries.length,
    getScrollElement: () => frame.current,
    // Another function makes it add up all heights again.
    getItemKey: useCallback((place: number) => entries[place]!.id, [entries]),
    estimateSize: () => 30,
    overscan: 14,
    // Who reads keeps the place, also when the oldest entries make room.
    anchorTo: 'end',
    followOnAppend: true,
    scrollEndThreshold: nearEnd,
  })
  useLayoutEffect(() => virtualizer.scrollToEnd(), [virtualizer])

  return (
    <>
      <div
        ref={frame}
        className="kr-console-log"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll it
        tabIndex={0}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) =>
          setFollowing(scrollHeight - scrollTop - clientHeight < nearEnd)
        }
      >
        <ol aria-label={t('console.aria')} style={{ height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().map(({ key, index, start }) => (
            <li
              key={key}
              ref={virtualizer.measureElement}
              data-index={index}
              data-level={entries[index]!.level}
              aria-posinset={index + 1}
              aria-setsize={entries.length}
              style={{ translate: `0 ${start}px` }}
            >
              <ConsoleRow entry={entries[index]!} showSource={showSource} />
            </li>
          ))}
        </ol>
      </div>
      {!isFollowing && (
        <Button size="xs" leadingIcon={<ArrowDownToLine />} onClick={() => virtualizer.scrollToEnd()}>
          {t('console.follow')}
        </Button>
      )}
    </>
  )
}
