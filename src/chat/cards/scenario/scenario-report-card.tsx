/*
 * Shows how a run ended: a verdict beside the title, a sentence, the figures, the steps, and
 * buttons for what can follow. All of it is derived from `card`. A cancelled run is treated apart
 * throughout: it shows no pass rate, no count of failures and no button to debug them. `report`
 * may be absent; then the download and the way to Test are left out, while the rest is drawn from
 * `summary` and `steps`.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { shortSeconds } from '../../../locales/written'
import { parseOperationRef } from '../../../openapi/operation-ref'
import type { ReportCardStep } from '../../../scenario/model/cards/report-card'
import { isFailure, notStarted } from '../../../scenario/model/run/scenario-report'
import { failuresIn } from '../../../scenario/model/run/sum-up'
import { StepMark } from '../../../scenario/step-mark'
import { Button } from '../../../ui-kit/button'
import { Bug, Download, FileText, FlaskConical, Repeat2, RotateCcw } from '../../../ui-kit/icons'
import type { CardProps } from '../card-actions'
import { CardFrame } from '../card-frame'
import { EndpointChip } from './endpoint-chip'
import './scenario-cards.css'

/** The outcome of a run, and what can follow. */
export default memo(function ScenarioReportCard({ card, act }: CardProps<'scenario-report'>) {
  const { t } = useTranslation()
  const say = (key: string, values?: object) => t(`aiChat.cards.scenario.${key}`, { ...values })
  const { name, status, summary, steps, report } = card
  const isCancelled = status === 'cancelled'
  const failed = failuresIn(summary)
  /** Test asks for what its server wants to see first. */
  const refused = report?.steps.find(({ status, response }) => isFailure(status) && response?.status === 401)
  // The button for Test hangs on this value and not on `refused`, so a ref that yields no place
  // gives no button.
  const refusedPlace = refused && parseOperationRef(refused.ref)
  // One step that ran more than once is enough to make the total count executions instead of
  // steps. A step without `totalIterations` counts as run once.
  const isRepeated = steps.some(({ totalIterations = 1 }) => totalIterations > 1)
  // The label is both the key of the translation and the React key, so it must differ between
  // figures. A tone is dropped where the value is 0, so "0 failed" isn't coloured as a failure.
  // The time is turned from milliseconds into seconds first: 1500 becomes 1.5.
  const figures = [
    { label: isRepeated ? 'statExecutions' : 'statSteps', value: summary.total },
    { label: 'statPassed', value: summary.passed, tone: 'passed' },
    ...(isCancelled ? [] : [{ label: 'statFailed', value: failed, tone: 'failed' }]),
    { label: 'statTime', value: shortSeconds(summary.durationMs / 1000, 1) },
  ]
  // A run can have the status 'passed' without all of its steps having passed. With 3 of 4 passed,
  // the sentence is the one that nothing failed, with both numbers, and not the one that
  // everything passed.
  return (
    <CardFrame
      icon={<StepMark status={status} />}
      title={name}
      aside={
        <span className="kr-scenario-verdict" data-status={status}>
          {isCancelled ? say('status.cancelled') : `${summary.passRate}%`}
        </span>
      }
    >
      <p className="kr-scenario-remark">
        {isCancelled
          ? say('runCancelled')
          : status !== 'passed'
            ? say('didNotPass', { count: failed })
            : summary.passed === summary.total
              ? say('allPassed')
              : say('nothingFailed', { passed: summary.passed, total: summary.total })}
      </p>
      <dl className="kr-scenario-figures">
        {figures.map(({ label, value, tone }) => (
          <div key={label} data-tone={value === 0 ? undefined : tone}>
            <dt>{say(label)}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <ol className="kr-scenario-steps">
        {steps.map((step) => (
          <li key={step.index}>
            <StepMark status={isCancelled && step.error === notStarted ? 'cancelled' : step.status} />
            <EndpointChip value={step.ref} onOpen={(ref) => act({ open: ref })} />
            <Executions step={step} />
            {step.assertionsFailed > 0 && (
              <small data-failed>
                {say('checks', { failed: step.assertionsFailed, count: step.assertions })}
              </small>
            )}
          </li>
        ))}
      </ol>
      <footer>
        <Button size="xs" leadingIcon={<RotateCcw />} onClick={() => act('rerun')}>
          {say('rerun')}
        </Button>
        {refusedPlace && (
          <Button size="xs" leadingIcon={<FlaskConical />} onClick={() => act({ test: refusedPlace })}>
            {t('docsViewer.openInTest')}
          </Button>
        )}
        {!isCancelled && failed > 0 && (
          <Button size="xs" leadingIcon={<Bug />} onClick={() => act('debug')}>
            {say('debugFailure')}
          </Button>
        )}
        <Button size="xs" leadingIcon={<FileText />} onClick={() => act('show')}>
          {say('openReport')}
        </Button>
        {report && (
          <Button size="xs" leadingIcon={<Download />} onClick={() => act('export')}>
            {say('downloadHtmlReport')}
          </Button>
        )}
      </footer>
    </CardFrame>
  )
})

/** How often a step ran, where it was more than once. */
function Executions({ step: { totalIterations = 1, iterations, status } }: { step: ReportCardStep }) {
  const { t } = useTranslation()
  // A missing total has become 1 by now, so a step that ran once gets no tag.
  if (totalIterations <= 1) return null
  // `scenarioIteration` counts from 0 and is shown from 1, so iteration 0 reads as 1. Without
  // `iterations` this stays undefined, and the title falls back to the plain number of executions.
  const runs = iterations?.map(({ scenarioIteration, passed, stepIterations: total }) =>
    t('aiChat.cards.scenario.iterationTitle', { iteration: scenarioIteration + 1, passed, total }),
  )
  // The tag is marked as failed by the status of the whole step, not by the counts of its single
  // iterations, which appear in the title, one to a line.
  return (
    <span
      className="kr-scenario-tag"
      data-failed={isFailure(status) || undefined}
      title={runs?.join('\n') ?? t('aiChat.cards.scenario.executionsCount', { count: totalIterations })}
    >
      <Repeat2 aria-hidden="true" />×{totalIterations}
    </span>
  )
}
