import { SquareTerminal } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { previewText } from '../../request/model/preview/preview-text'
import { EmptyState } from '../../ui-kit/empty-state'
import type { ConsoleEntry } from './console-entry'
import './console-log-view.css'

export interface ConsoleLogViewProps {
  /** The oldest first. */
  entries: readonly ConsoleEntry[]
  emptyTitle: string
  emptyDescription?: string
}

/** Beyond these a plain list would make the page slow. */
const mostShown = 300

/** What scripts have printed. */
export function ConsoleLogView({ entries, emptyTitle, emptyDescription }: ConsoleLogViewProps) {
  const { t } = useTranslation()
  if (entries.length === 0) {
    return <EmptyState icon={<SquareTerminal />} title={emptyTitle} description={emptyDescription} />
  }
  return (
    <ul className="kr-console-log" aria-label={t('console.aria')}>
      {entries.slice(-mostShown).map(({ id, at, level, messages }) => (
        <li key={id} data-level={level}>
          <time>{new Date(at).toLocaleTimeString()}</time>
          <strong>{t(`console.level.${level}`)}</strong>
          <pre>{messages.map(previewText).join(' ')}</pre>
        </li>
      ))}
    </ul>
  )
}
