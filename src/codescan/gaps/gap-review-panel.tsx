/*
 * Shows a run of proposals and turns clicks into calls on it. The run's store holds what the model
 * said and what was decided; the panel itself keeps only which operation is open and which dialog
 * is up. While the model is asked or a stop is pending, the footer's buttons are locked and the
 * header offers to stop. Finishing passes through a confirmation when proposals are still
 * undecided, and going back through another when answers would be lost.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { roughTimeText } from '../../locales/written'
import { Button } from '../../ui-kit/button'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { Sparkles } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { Spinner } from '../../ui-kit/spinner'
import { type GapReviewRun, isBusy, isDecided, isOpen, isReady, routeOf } from './gap-review'
import { GiveUpDialog } from './give-up-dialog'
import { RouteCard } from './route-card'
import { RouteNavigator } from './route-navigator'
import './gap-review-panel.css'
import '../../platform/progress.css'

interface GapReviewPanelProps {
  review: GapReviewRun
  /** Goes back with nothing taken over. */
  onBack: () => void
  /** What was accepted has been taken over. */
  onDone?: () => void
}

/** A model's proposals for what the code alone did not tell, one operation at a time. */
export function GapReviewPanel({ review, onBack, onDone }: GapReviewPanelProps) {
  const { t } = useTranslation()
  const state = useStore(review.store)
  const { reviews } = review
  const [activeId, setActiveId] = useState(reviews[0]?.id)
  // The run must bring at least one review: the `!` relies on it, and `active.id` is read below
  // without a check.
  const active = reviews.find(({ id }) => id === activeId) ?? reviews[0]!
  const [isGivingUp, setIsGivingUp] = useState(false)
  const [isFinishing, setIsFinishing] = useState(false)
  // An answer with an `outcome`, such as `no-change`, leaves nothing to accept, so it is no loss.
  // A rejected proposal keeps its `resolution` and still counts.
  const hasAnswers = Object.values(state.routes).some(({ resolution }) => resolution && !resolution.outcome)
  // A stop is pending until the host has answered it, so finishing and going back stay locked for
  // that time as well.
  const isWaiting = isBusy(state) || state.stop === 'stopping'
  // Operations not asked about, and those whose proposal could not be applied, are left out: the
  // warning is for proposals that could be accepted as they are.
  const undecided = reviews.filter((each) => isReady(routeOf(state, each))).length
  // Counts over the whole project, not just the operations under review: three operations with one
  // gap each give 3.
  const remaining = state.operations.reduce((sum, { gaps }) => sum + gaps.length, 0)

  // The run's `finalize` answers false instead of throwing and puts its failure into
  // `state.error`, so the panel stays open with the notice and the decisions.
  const finalize = async () => {
    if (await review.finalize()) onDone?.()
  }

  // `key` gives each operation a fresh card, so no local state of one moves to the next. The
  // routes are `inert` during finalizing because the run copies the operations at its start, and a
  // later decision would not reach that copy.
  return (
    <div className="kr-gap-review">
      <header>
        <Sparkles aria-hidden="true" />
        <strong>{t('codeScan.reviewTitle')}</strong>
        <span>{review.model}</span>
        <span>
          {t('codeScan.reviewProgress', {
            decided: reviews.filter((each) => isDecided(routeOf(state, each))).length,
            total: reviews.length,
          })}
        </span>
        {isWaiting ? (
          <Button size="xs" loading={state.stop === 'stopping'} onClick={() => void review.stop()}>
            {t(state.stop === 'stopping' ? 'scanFlow.stopping' : 'scanFlow.stopReview')}
          </Button>
        ) : (
          reviews.length > 1 && (
            <Button
              size="xs"
              disabled={state.isFinalizing || !reviews.some((each) => isOpen(routeOf(state, each)))}
              onClick={() => void review.proposeAll()}
            >
              {t('scanFlow.reviewSelected', { count: reviews.length })}
            </Button>
          )
        )}
      </header>
      <Progress review={review} />
      {state.error && <Notice variant="danger">{state.error}</Notice>}
      <div className="kr-gap-review-routes" inert={state.isFinalizing}>
        {reviews.length > 1 && (
          <RouteNavigator review={review} activeId={active.id} onActivate={setActiveId} />
        )}
        <RouteCard key={active.id} run={review} review={active} />
      </div>
      <details className="kr-scan-details">
        <summary>{t('scanFlow.reviewNotes')}</summary>
        <p>{t('codeScan.reviewSubtitle')}</p>
        <p>{t('codeScan.reviewSteps')}</p>
        <p>{t('scanFlow.privacy')}</p>
      </details>
      <footer>
        <span>
          {isWaiting
            ? t('codeScan.reviewGoesOn')
            : remaining > 0 && t('codeScan.reviewRemaining', { count: remaining })}
        </span>
        <Button
          disabled={isWaiting || state.isFinalizing}
          onClick={() => (hasAnswers ? setIsGivingUp(true) : onBack())}
        >
          {t('codeScan.cancel')}
        </Button>
        <Button
          variant="primary"
          loading={state.isFinalizing}
          disabled={isWaiting}
          onClick={() => (undecided > 0 ? setIsFinishing(true) : void finalize())}
        >
          {t(state.isFinalizing ? 'codeScan.reviewFinalizing' : 'codeScan.reviewFinalize')}
        </Button>
      </footer>
      <GiveUpDialog open={isGivingUp} onClose={() => setIsGivingUp(false)} onConfirm={onBack} />
      <ConfirmActionDialog
        open={isFinishing}
        title={t('codeScan.undecidedTitle')}
        description={t('codeScan.undecidedText', { count: undecided })}
        confirmLabel={t('codeScan.reviewFinalize')}
        onClose={() => setIsFinishing(false)}
        onConfirm={() => {
          setIsFinishing(false)
          void finalize()
        }}
      />
    </div>
  )
}

/** Goes when the model has been asked about everything. */
function Progress({ review }: { review: GapReviewRun }) {
  const { t } = useTranslation()
  const state = useStore(review.store)
  const isWorking = isBusy(state)
  const total = review.reviews.length
  // A set of ids, so an operation asked about twice counts once; failed ones count as well.
  const count = state.processed.size
  // Hidden at rest before the first answer and after the last; a run halted at 3 of 9 keeps
  // showing its 33%.
  if (!isWorking && state.stop !== 'stopping' && (count === total || count === 0)) return null

  const text = isWorking
    ? 'scanFlow.analysisRunning'
    : state.stop === 'stopped'
      ? 'scanFlow.analysisStopped'
      : 'scanFlow.analysisProgress'
  return (
    <div className="kr-gap-review-progress">
      <span role="status">
        {isWorking && <Spinner />}
        {state.stop === 'stopping' ? t('scanFlow.stopping') : t(text, { count, total })}
      </span>
      <span>
        {state.isAskingAll && state.msLeft
          ? `${t('codeScan.reviewTimeLeft', { time: roughTimeText(state.msLeft) })} · `
          : ''}
        {Math.round((count / total) * 100)}%
      </span>
      <progress
        className="kr-progress"
        value={count}
        max={total}
        aria-label={t('scanFlow.analysisProgress', { count, total })}
      />
    </div>
  )
}
