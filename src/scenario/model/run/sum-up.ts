import type { ReportStep, ReportSummary, ScenarioReport } from './scenario-report'

/** Counts executions. What was not run is among the skipped and never among the passed. */
export function summaryOf(steps: readonly ReportStep[], durationMs: number): ReportSummary {
  const count = (status: ReportStep['status']) => steps.filter((step) => step.status === status).length
  const passed = count('passed')
  return {
    total: steps.length,
    passed,
    failed: count('failed'),
    errors: count('error'),
    skipped: count('skipped'),
    refused: count('refused'),
    unchecked: count('unchecked'),
    // 199 of 200 are not all of them.
    passRate: steps.length > 0 ? Math.floor((passed / steps.length) * 100) : 0,
    durationMs,
  }
}

/** How many executions did not go as they should. */
export const failuresIn = ({ failed, errors, refused = 0 }: ReportSummary): number =>
  failed + errors + refused

/** A run in which nothing went wrong has passed, unless nothing ran at all. */
export const statusOf = (summary: ReportSummary): ScenarioReport['status'] =>
  failuresIn(summary) > 0 || summary.passed + (summary.unchecked ?? 0) === 0 ? 'failed' : 'passed'
