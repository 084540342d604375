/*
 * Shows a report as a row of figures, a virtual list of its steps and the final variables. A
 * figure sets the filter, the filter picks the steps, and one step at most is open at a time. A
 * new report object resets both choices, and the region is scrolled to the first failure.
 */
import { useCallback, useLayoutEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { shortSeconds } from '../../locales/written'
import { VirtualList } from '../../ui-kit/virtual-list'
import { effectiveStatus } from '../model/cards/report-card'
import {
  isFailure,
  type ScenarioReport,
  type ReportStep as Step,
  type StepStatus,
} from '../model/run/scenario-report'
import { ReportStep } from './report-step'
import { ValueViewer } from './value-viewer'

/**
 * Used by the virtual list and by the scrolling below, in pixels; both go wrong if the height of a
 * closed row changes without it.
 */
const rowHeight = 37

const hasFailed = (step: Step) => isFailure(effectiveStatus(step))
const isOne =
  (...statuses: StepStatus[]) =>
  (step: Step) =>
    statuses.includes(effectiveStatus(step))
/**
 * The keys are the filters that the figures set. "failed" takes in errors, as its figure adds the
 * two: 1 failed and 1 error are listed under 2.
 */
const shown = {
  all: () => true,
  passed: isOne('passed'),
  failed: isOne('failed', 'error'),
  refused: isOne('refused'),
  unchecked: isOne('unchecked'),
}

interface ReportViewProps {
  report: ScenarioReport
  /** The element that scrolls. */
  region: HTMLElement
}

/** Every execution of a run; its figures choose which are listed. */
export function ReportView({ report, region }: ReportViewProps) {
  const { t } = useTranslation()
  const { summary, steps, variables } = report
  const [filter, setFilter] = useState<keyof typeof shown>('all')
  const [open, setOpen] = useState(() => steps.find(hasFailed))
  // Another report is read from its own beginning.
  const [shownReport, setShownReport] = useState(report)
  // Set while rendering, so React renders again before it shows the old choices with the new
  // report. The condition stops this from repeating without end.
  if (shownReport !== report) {
    setShownReport(report)
    setFilter('all')
    setOpen(steps.find(hasFailed))
  }
  // Steps are compared by identity. As the old value comes from the updater, the callback needs no
  // dependencies and stays the same, which keeps memoized rows from rendering again.
  const toggle = useCallback((step: Step) => setOpen((old) => (old === step ? undefined : step)), [])
  // The key is the place in the whole report, taken before filtering, so a step keeps its key
  // under each filter.
  const listed = useMemo(
    () =>
      steps.map((step, index) => ({ step, key: String(index) })).filter((item) => shown[filter](item.step)),
    [steps, filter],
  )

  // Of many executions the one that matters may be far down.
  useLayoutEffect(() => {
    // Counts in all steps, which fits because a new report starts unfiltered. Place 20 scrolls to
    // 740; places up to 8, and -1 for no failure, scroll to the top.
    const place = steps.findIndex(hasFailed)
    region.scrollTop = place > 8 ? place * rowHeight : 0
  }, [steps, region])

  const { total, passed, failed, errors, refused = 0, unchecked = 0 } = summary
  const figures = [
    { label: 'statSteps', value: total, filter: 'all' },
    { label: 'statPassed', value: passed, filter: 'passed' },
    { label: 'statFailed', value: failed + errors, filter: 'failed' },
    ...(refused > 0 ? [{ label: 'statRefused', value: refused, filter: 'refused' } as const] : []),
    ...(unchecked > 0 ? [{ label: 'statUnchecked', value: unchecked, filter: 'unchecked' } as const] : []),
  ] as const
  return (
    <>
      <div className="kr-report-figures">
        {figures.map((figure) => (
          <button
            key={t(`scenario.${figure.label}`)}
            type="button"
            data-tone={figure.value === 0 ? undefined : figure.filter}
            aria-pressed={filter === figure.filter}
            onClick={() => setFilter(figure.filter)}
          >
            <strong>{figure.value}</strong>
            {t(`scenario.${figure.label}`)}
          </button>
        ))}
        <p>
          <strong>{shortSeconds(summary.durationMs / 1000, 1)}</strong>
          {t('scenario.statTime')}
        </p>
      </div>
      <VirtualList
        items={listed}
        keyOf={({ key }) => key}
        rowHeight={rowHeight}
        label={t('scenario.titleReport')}
        region={region}
      >
        {({ step }) => <ReportStep step={step} isOpen={step === open} onToggle={toggle} />}
      </VirtualList>
      {Object.keys(variables).length > 0 && (
        <details className="kr-report-variables">
          <summary>{t('scenario.finalVariables')}</summary>
          <ValueViewer value={variables} />
        </details>
      )}
    </>
  )
}
