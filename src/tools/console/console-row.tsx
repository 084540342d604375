/*
 * Draws one console entry: time, level, source if wanted, and a block for each message, which
 * folds when it is long. The row is memoized on the entry object. Since bounding returns the same
 * copy for an entry it knows, new output leaves the older rows undrawn.
 */
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { numberText } from '../../locales/written'
import { Button } from '../../ui-kit/button'
import type { ConsoleEntry } from './console-entry'
import {
  type ConsoleValuePart,
  consoleSourceLabel,
  formatConsoleTime,
  formatConsoleValue,
} from './format-entry'

interface ConsoleRowProps {
  entry: ConsoleEntry
  showSource?: boolean
}

/** When it was printed, how serious it is, by which request, and what. */
export const ConsoleRow = memo(function ConsoleRow({ entry, showSource }: ConsoleRowProps) {
  const { t } = useTranslation()
  // Either `false` or an empty label leaves the element out.
  const source = showSource && consoleSourceLabel(entry.source)
  return (
    <>
      <time>{formatConsoleTime(entry.at)}</time>
      <strong>{t(`console.level.${entry.level}`)}</strong>
      {source && <span title={source}>{source}</span>}
      <div>
        {entry.leftOut !== undefined && (
          <small>{t('console.leftOut', { number: numberText(entry.leftOut) })}</small>
        )}
        {entry.messages.map((message, place) => (
          <ConsolePart key={place} part={formatConsoleValue(message)} />
        ))}
      </div>
    </>
  )
})

/** Both: a long line wraps into few, and short lines are soon read. */
const isLong = ({ text }: ConsoleValuePart) => text.length > 800 && text.split('\n', 13).length > 12

/**
 * Folds only what is long in both ways: 900 characters on one line stay open, as do 13 lines of 10
 * characters. The split stops at 13 pieces, enough to tell that there are more than 12.
 */
function ConsolePart({ part }: { part: ConsoleValuePart }) {
  const { t } = useTranslation()
  // Held by each part, so opening one message leaves the others of its entry folded.
  const [isOpen, setOpen] = useState(false)
  const canFold = isLong(part)
  return (
    <div>
      <pre data-type={part.type} data-folded={canFold && !isOpen}>
        {part.text}
      </pre>
      {canFold && (
        <Button variant="ghost" size="xs" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t(isOpen ? 'console.showLess' : 'console.showMore')}
        </Button>
      )}
    </div>
  )
}
