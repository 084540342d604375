/*
 * Draws the steps of a lookup as a list that folds, with the number of steps and of failures in
 * its summary line.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { Check, X } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import './tool-trace-card.css'

/** What the assistant looked up for its answer. */
export default memo(function ToolTraceCard({ card: { steps, title } }: CardProps<'tool-trace'>) {
  const { t } = useTranslation()
  // A single failure starts the list open, however long it is. Without one, 3 steps start open and
  // 4 start folded.
  const failed = steps.filter(({ ok }) => !ok).length
  // No steps also count as at most 3, so without this line an empty list would stand open.
  if (steps.length === 0) return null
  return (
    <details className="kr-tool-trace" open={failed > 0 || steps.length <= 3}>
      <summary>
        {title ?? t('aiChat.cards.toolTrace.defaultTitle')}
        <small>
          {t('aiChat.cards.toolTrace.step', { count: steps.length })}
          {failed > 0 && ` · ${t('aiChat.cards.toolTrace.failed', { count: failed })}`}
        </small>
      </summary>
      <ul>
        {steps.map(({ label, ok }, index) => (
          <li key={index} data-failed={!ok || undefined}>
            {ok ? <Check aria-hidden="true" /> : <X aria-hidden="true" />}
            {label}
          </li>
        ))}
      </ul>
    </details>
  )
})
