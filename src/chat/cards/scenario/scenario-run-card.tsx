/*
 * Shows a run while it goes on and after it has ended: its phase, the state of its steps, the
 * console and a possible error. The card is the only source, so progress appears as new versions
 * of it arrive, and the component keeps nothing between them. While the phase is 'running' it
 * offers to cancel; after a run that didn't pass it offers to run the plan again, provided that
 * the card knows which plan it came from.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { unitText } from '../../../base/unit-text'
import { said } from '../../../locales/said'
import type { RunCardStep } from '../../../scenario/model/cards/run-card'
import { notStarted } from '../../../scenario/model/run/scenario-report'
import { StepMark } from '../../../scenario/step-mark'
import { Button } from '../../../ui-kit/button'
import { Repeat2, RotateCcw, TriangleAlert } from '../../../ui-kit/icons'
import type { CardProps } from '../card-actions'
import { CardFrame } from '../card-frame'
import { EndpointChip } from './endpoint-chip'
import { RunConsole } from './run-console'
import './scenario-cards.css'

/** A run as it goes on, and what is left of it. It can be stopped whatever else the assistant does. */
export default memo(function ScenarioRunCard({ card, act }: CardProps<'scenario-run'>) {
  const { t } = useTranslation()
  const { name, phase, steps, logs, error, scenarioIterations, halted } = card
  const say = (key: string, values?: object) => t(`aiChat.cards.scenario.${key}`, { ...values })
  // 'passed' is left out on purpose of the footer: it has a sentence for a run that was cancelled,
  // halted or failed, and none for success.
  const isOver = phase === 'failed' || phase === 'error' || phase === 'cancelled'
  // The order matters: a cancelled run is reported as cancelled even if `halted` is set too. This
  // is worked out in any phase but shown only when `isOver` holds.
  const outcome = phase === 'cancelled' ? 'runCancelled' : halted ? 'runHalted' : 'runFailedSome'
  // Outside 'running' the aside is `false`, which CardFrame takes as no aside at all.
  return (
    <CardFrame
      icon={<StepMark status={phase} />}
      title={name}
      aside={
        phase === 'running' && (
          <Button size="xs" onClick={() => act('cancel')}>
            {t('common.cancel')}
          </Button>
        )
      }
    >
      <p className="kr-scenario-remark">
        {phase === 'running' ? say('runningLabel') : say('phaseLabel', { phase: say(`status.${phase}`) })}
        {scenarioIterations && (
          <span className="kr-scenario-tag" title={say('dataRunsTitle')}>
            <Repeat2 aria-hidden="true" />
            {say('dataRuns', { count: scenarioIterations })}
          </span>
        )}
      </p>
      <ol className="kr-scenario-steps">
        {steps.map((step) => (
          <Step
            key={step.index}
            step={step}
            isCancelled={phase === 'cancelled'}
            onOpen={(ref) => act({ open: ref })}
          />
        ))}
      </ol>
      {/* A run that never began has no more to tell than why. */}
      {(!error || steps.some(({ status }) => status !== 'pending')) && <RunConsole logs={logs} />}
      {error && (
        <p className="kr-card-alert" role="alert">
          <TriangleAlert aria-hidden="true" />
          {said(error)}
        </p>
      )}
      {isOver && card.planCardId && (
        <footer>
          <p>{say(outcome)}</p>
          <Button size="xs" leadingIcon={<RotateCcw />} onClick={() => act('rerun')}>
            {say('runAgain')}
          </Button>
        </footer>
      )}
    </CardFrame>
  )
})

interface StepProps {
  step: RunCardStep
  /** The run was. */
  isCancelled: boolean
  /**
   * Gets the ref of the step; the card wraps it as { open: ref } for `act`.
   */
  onOpen: (ref: string) => void
}

/**
 * One step of the run with its mark, its operation and, where there is something to tell, its
 * progress, duration and error.
 */
function Step({ step, isCancelled, onOpen }: StepProps) {
  const { t, i18n } = useTranslation()
  // The defaults stand for "nothing to show": a duration of 0 hides the time, and a total of 1
  // hides the progress tag.
  const { ref, status, durationMs = 0, error, totalIterations = 1, completedIterations = 0 } = step
  // `notStarted` serves as a marker here. In a cancelled run it means that the step's turn didn't
  // come, so the step is shown as cancelled and not as failed; in any other phase the same text is
  // shown as an error.
  const wasCancelled = isCancelled && error === notStarted
  // A pending step shows 0 whatever count it carries, and the count can't exceed the total: 4
  // completed of 3 is shown as 3/3.
  const completed = status === 'pending' ? 0 : Math.min(completedIterations, totalIterations)
  return (
    <li>
      <StepMark status={wasCancelled ? 'cancelled' : status} />
      <EndpointChip value={ref} onOpen={onOpen} />
      {totalIterations > 1 && (
        <span
          className="kr-scenario-tag"
          data-failed={(step.failedIterations ?? 0) > 0 || undefined}
          title={t('aiChat.cards.scenario.executionsTitle')}
        >
          <Repeat2 aria-hidden="true" />
          {completed}/{totalIterations}
        </span>
      )}
      {durationMs > 0 && <small>{unitText(durationMs, 'millisecond', i18n.language)}</small>}
      {error && (
        <p data-failed={!wasCancelled || undefined}>
          {wasCancelled ? t('aiChat.cards.scenario.runCancelled') : said(error)}
        </p>
      )}
    </li>
  )
}
