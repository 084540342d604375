import { clipped } from '../../base/clipped'
import { firstFailure } from '../../scenario/model/run/failure'
import type { ScenarioReport } from '../../scenario/model/run/scenario-report'

const longestReason = 300

/** A run in one line. */
export function runDigest(report: ScenarioReport, planCardId: string): string {
  const { name, status, summary } = report
  const outcome = `The scenario "${name}" has run: ${status}, ${summary.passed} of ${summary.total} steps passed.`
  const failure = firstFailure(report, planCardId)
  if (!failure) return outcome
  const { ref, error, assertionsFailed: [check] = [] } = failure
  const reason = error || check?.error || check?.name || 'it failed'
  return `${outcome} First failure: ${ref}: ${clipped(reason.replace(/\s+/g, ' '), longestReason)}`
}
