/*
 * Turns evidence and out-of-scope changes into one status with a sentence for it, and apart from
 * that into counts and durations. `verdictOf` takes the status from `judged` and adds the ids it
 * rests on and the time; `evidenceMetrics` looks at the evidence alone.
 */
import type { DriftItem } from './change-set'
import type { Evidence } from './records'

export interface Verdict {
  status: 'pass' | 'partial' | 'fail' | 'inconclusive'
  summary: string
  evidenceIds: string[]
  /** Paths of what nobody has approved. */
  driftIds: string[]
  generatedAt: string
}

export interface VerificationMetrics {
  total: number
  passed: number
  failed: number
  errored: number
  /**
   * From 0 to 1, as a share of all items, those still running included.
   */
  failureRate: number
  totalDurationMs: number
  slowestDurationMs: number
}

/** What all evidence together says. That nothing was found proves nothing. */
export function verdictOf(evidence: readonly Evidence[], drift: readonly DriftItem[]): Verdict {
  return {
    ...judged(evidence, drift),
    evidenceIds: evidence.map(({ id }) => id),
    driftIds: drift.map(({ path }) => path),
    generatedAt: new Date().toISOString(),
  }
}

function judged(
  evidence: readonly Evidence[],
  drift: readonly DriftItem[],
): Pick<Verdict, 'status' | 'summary'> {
  const counted = (count: number, what: string) => `${count} ${what}${count === 1 ? '' : 's'}`
  // Comes before any look at the evidence, so one drifting path fails even a full pass.
  if (drift.length > 0) {
    return { status: 'fail', summary: `${counted(drift.length, 'out-of-scope change')} detected.` }
  }
  const failed = evidence.filter(({ status }) => status === 'fail' || status === 'error').length
  if (failed > 0) return { status: 'fail', summary: `${counted(failed, 'evidence item')} failed.` }
  // A pass that is not verified counts neither here nor as a failure: beside a verified one it
  // makes the whole partial, alone it leaves it inconclusive.
  const passing = evidence.filter(
    ({ status, verification }) => status === 'pass' && verification === 'verified',
  ).length
  if (passing === 0) {
    const summary = evidence.some(({ status }) => status === 'running')
      ? 'Evidence collection is still running.'
      : 'No verified evidence; an empty result is not a pass.'
    return { status: 'inconclusive', summary }
  }
  return passing < evidence.length
    ? {
        status: 'partial',
        summary: `${passing}/${evidence.length} evidence items verified and passing.`,
      }
    : { status: 'pass', summary: 'All evidence verified and passing within scope.' }
}

export function evidenceMetrics(evidence: readonly Evidence[]): VerificationMetrics {
  const count = (wanted: Evidence['status']) => evidence.filter(({ status }) => status === wanted).length
  const [total, passed, failed, errored] = [evidence.length, count('pass'), count('fail'), count('error')]
  // An item without an end adds no duration. A date that can't be parsed gives NaN, which becomes
  // 0, and so does an end before the start.
  const durations = evidence.flatMap(({ startedAt, finishedAt }) =>
    finishedAt ? [Math.max(0, Date.parse(finishedAt) - Date.parse(startedAt) || 0)] : [],
  )
  // The extra 0 for the slowest keeps `Math.max` from giving -Infinity for an empty list.
  return {
    total,
    passed,
    failed,
    errored,
    failureRate: total > 0 ? (failed + errored) / total : 0,
    totalDurationMs: durations.reduce((sum, one) => sum + one, 0),
    slowestDurationMs: Math.max(0, ...durations),
  }
}
