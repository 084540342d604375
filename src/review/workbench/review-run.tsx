/*
 * Draws the button that starts or stops the review, the button that opens the packet, and the
 * progress below them. The counts come from useReviewState, while the run itself and its error
 * live in the live review store, so this component keeps no state of its own. A click changes the
 * stores, and their new values come back as other labels, icons and disabled buttons.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Activity, Check, Send } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { choose } from '../progress/triage'
import { useReviewProject } from '../project/review-project'
import { startReview, stopReview, useLiveReview } from '../run/live-review'
import { openPacket, useReviewView } from './review-view'
import { UpgradeButton } from './upgrade-button'
import { useFindings } from './use-findings'
import { useReviewState } from './use-review-state'
import '../../platform/progress.css'

interface ReviewRunProps {
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
}

/** Starts and stops the review by a model, and tells how far it is. */
export function ReviewRun({ snapshot, workspace }: ReviewRunProps) {
  const { t } = useTranslation()
  const loading = useReviewProject((state) => state.loading)
  const { awaitsSymbols } = snapshot
  const error = useLiveReview((state) => state.error)
  const { visible, chosen } = useFindings()
  const state = useReviewState(workspace)
  const { running, stopping, isDone, isBegun, processed, total } = state

  // The first pair that applies wins, so the order matters: while a running review is being
  // stopped, the text is that of stopping, not of stop. The last pair always applies, so the
  // search below cannot come back empty.
  const labels: [boolean, string][] = [
    [stopping, 'scanFlow.stopping'],
    [running, 'qualityReview.stop'],
    [isDone, 'qualityReview.state_done'],
    [isBegun, 'qualityReview.continueReview'],
    [true, 'qualityReview.review'],
  ]
  // Failed files count as processed: with 3 done and 1 failed of 5, this tells 4 of 5.
  const progress = t('qualityReview.processed', { done: processed, count: total })
  return (
    <section className="kr-review-run">
      <Button
        variant={running ? 'secondary' : 'primary'}
        leadingIcon={running ? <Activity /> : isDone && <Check />}
        // A model is shown what belongs to a change, too.
        title={awaitsSymbols ? t('qualityReview.scanPhase.analyze') : undefined}
        disabled={loading || awaitsSymbols || stopping || (!running && (isDone || total === 0))}
        onClick={() => {
          // The same button does both, so the return keeps a stop from going on to start a review.
          if (running) return stopReview()
          // Set before the start, because followReview ignores places as long as this flag is off.
          useReviewView.setState({ isFollowing: true })
          void startReview(snapshot, workspace)
        }}
      >
        {t(labels.find(([applies]) => applies)![1])}
      </Button>
      <div className="kr-review-state">
        <span role="status">{state.label}</span>
        <Button
          size="xs"
          leadingIcon={<Send />}
          disabled={visible.length === 0}
          onClick={() => {
            // With nothing ticked, all visible findings are ticked before the packet opens; a
            // selection already made stays as it is.
            if (chosen.length === 0) choose(visible.map(({ id }) => id))
            openPacket()
          }}
        >
          {t('qualityReview.packet')} · {chosen.length}
        </Button>
      </div>
      {(running || isBegun) && (
        <>
          <progress className="kr-progress" max={total || 1} value={processed} aria-label={progress} />
          <small>{progress}</small>
          <small>
            {(['done', 'failed', 'pending'] as const)
              .map((name) => {
                // The three counts add up to the total: of 5 changes with 3 done and 1 failed, 1
                // is pending.
                const count = { done: state.completed, failed: state.failed, pending: state.pending }[name]
                return `${t(`qualityReview.state_${name}`)} ${count}`
              })
              .join(' · ')}
          </small>
        </>
      )}
      {error && (
        <Notice variant="danger">
          {error}
          {error === t('qualityErrors.quotaExhausted') && <UpgradeButton />}
        </Notice>
      )}
    </section>
  )
}
