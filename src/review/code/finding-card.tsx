/*
 * Shows one finding: a header with its checkbox, priority and title, and once opened the evidence,
 * the recommendation, the agent reports and the buttons to judge it. The card keeps no state of
 * its own. Whether it is open lives in the review view store, and choice, judgement and reports
 * live in the triage store, so they outlast a card that is taken off the page. Each button writes
 * to a store, and the card redraws from what it reads there.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { Check, ChevronRight, Send, Sparkles, X } from '../../ui-kit/icons'
import type { ReviewFinding } from '../model/findings'
import { closeFinding } from '../progress/progress-store'
import { judge, setChosen, useTriage } from '../progress/triage'
import { openPacket, toggleOpen, useReviewView } from '../workbench/review-view'
import { AgentReportDetails } from './agent-report-details'
import './finding-card.css'

/**
 * Turns an id such as 'f1' into 'finding:f1', which keeps findings apart from other keys in the
 * shared record of what is open. Reading and toggling must use the same key.
 */
export const findingKey = (id: string): string => `finding:${id}`

/** What a model says of the line above, and what the user thinks of it. */
export function FindingCard({ finding }: { finding: ReviewFinding }) {
  const { t, i18n } = useTranslation()
  const { id, priority, title, evidence, recommendation, hasChanged } = finding
  // A finding without an entry counts as closed.
  const isOpen = useReviewView(({ open }) => open[findingKey(id)] ?? false)
  const isChosen = useTriage(({ chosen }) => chosen.includes(id))
  // No entry means that nobody has judged it yet. The value also picks the translated label, so
  // each disposition needs a text.
  const disposition = useTriage(({ dispositions }) => dispositions[id]) ?? 'pending'
  // Filtered outside the selector, because a selector that filters returns a new array each time
  // and never equals its last result. One finding can have several reports, so their id cannot
  // serve as the key in the list below.
  const reports = useTriage(({ reports }) => reports).filter((report) => report.id === id)
  // Blocks the checkbox and the way to the agent, but not the two judgements, so a dismissed
  // finding can still be confirmed.
  const isDismissed = disposition === 'dismissed'
  // The card takes the direction of the interface language, while evidence and recommendation each
  // find theirs from their own text.
  return (
    <article className="kr-finding" dir={i18n.dir()} data-priority={priority} data-disposition={disposition}>
      <header>
        <Checkbox
          aria-label={title}
          title={t('qualityReview.toAgent')}
          checked={isChosen}
          disabled={isDismissed}
          onChange={({ target }) => setChosen(id, target.checked)}
        />
        <button type="button" aria-expanded={isOpen} onClick={() => toggleOpen(findingKey(id), !isOpen)}>
          <ChevronRight className="kr-directional" />
          <Sparkles aria-label={t('qualityReview.annotations')} />
          <b>{priority}</b>
          <bdi>{title}</bdi>
        </button>
        <small>
          {t(`qualityReview.${disposition}`)}
          {hasChanged && ` · ${t('qualityReview.lineChanged')}`}
        </small>
      </header>
      {isOpen && (
        <div>
          <dl>
            <dt>{t('qualityReview.reason')}</dt>
            <dd dir="auto">{evidence}</dd>
            <dt>{t('qualityReview.recommendation')}</dt>
            <dd dir="auto">{recommendation}</dd>
          </dl>
          {reports.map((report, index) => (
            <AgentReportDetails key={index} report={report} />
          ))}
          <footer>
            <Button
              size="xs"
              leadingIcon={<Check />}
              aria-pressed={disposition === 'confirmed'}
              onClick={() => judge(id, 'confirmed')}
            >
              {t('qualityReview.confirm')}
            </Button>
            <Button
              size="xs"
              leadingIcon={<X />}
              aria-pressed={isDismissed}
              onClick={() => judge(id, 'dismissed')}
            >
              {t('qualityReview.dismiss')}
            </Button>
            <Button
              size="xs"
              leadingIcon={<Send />}
              disabled={isDismissed}
              onClick={() => {
                // Chosen before the packet opens, so that the finding is already selected there.
                // Setting it to true, not toggling it, keeps a finding that was chosen before.
                setChosen(id, true)
                openPacket()
              }}
            >
              {t('qualityReview.toAgent')}
            </Button>
            {hasChanged && (
              <Button size="xs" leadingIcon={<X />} onClick={() => closeFinding(finding)}>
                {t('qualityReview.close')}
              </Button>
            )}
            <small>{t('qualityReview.aiCaution')}</small>
          </footer>
        </div>
      )}
    </article>
  )
}
