/*
 * Turns the events of a running scenario, and its final report, into lines of text with a level;
 * nothing is printed or kept here. eventLines takes one event at a time and chooses by its type,
 * handing a finished step on to finishLines, while reportLines makes the closing summary. An event
 * with nothing to say gives an empty list, so a caller can append each result as it is.
 */
import type { ScriptRequest } from '../../../request/model/script-report'
import { isFailure, type Repetition, type ScenarioEvent, type ScenarioReport } from './scenario-report'

// The console's English. The run card finds these words again to say them in the user's language.

export interface LogLine {
  level: 'info' | 'dim' | 'pass' | 'fail' | 'warn'
  text: string
}

export const openingLine = (name: string, dataRuns: number): LogLine => ({
  level: 'info',
  text: `RUNS  ${name}${dataRuns > 1 ? ` · ${dataRuns} data runs` : ''}`,
})

/** Which repetition an event belongs to; empty where nothing is repeated. */
export function iterationLabel(event: Repetition): string {
  // Positions count from 0 and are shown from 1: scenarioIteration 1 of 3 with stepIteration 0 of
  // 2 reads [run 2/3 · row 1/2].
  const { scenarioIterations = 1, scenarioIteration = 0, stepIterations = 1, stepIteration = 0 } = event
  const parts = [
    ...(scenarioIterations > 1 ? [`run ${scenarioIteration + 1}/${scenarioIterations}`] : []),
    ...(stepIterations > 1 ? [`row ${stepIteration + 1}/${stepIterations}`] : []),
  ]
  // The two leading spaces belong to the label, so it can be appended to a ref without leaving a
  // gap where it is empty.
  return parts.length > 0 ? `  [${parts.join(' · ')}]` : ''
}

export function eventLines(
  event: ScenarioEvent,
  steps: readonly { index: number; ref: string }[],
): LogLine[] {
  const { step } = event
  const label = iterationLabel(event)
  switch (event.type) {
    case 'scenario:start':
      return [openingLine(event.scenario ?? '', event.scenarioIterations ?? 1)]
    case 'step:start': {
      const { stepIndex } = event
      // Index 0 is a real step, so only undefined turns to the event's own step. An index that
      // steps doesn't have leaves the ref empty.
      const ref = stepIndex === undefined ? step?.ref : steps.find(({ index }) => index === stepIndex)?.ref
      return [{ level: 'dim', text: `  ▸ ${ref ?? ''}${label}` }]
    }
    case 'step:skip': {
      if (!step) return []
      const reason = step.notRunReason ? ` — ${step.notRunReason}` : ''
      return [{ level: 'warn', text: `  ○ ${step.ref}  skipped${label}${reason}` }]
    }
    case 'step:finish':
      return step ? finishLines(step, label) : []
    case 'scenario:cancel':
      return [{ level: 'warn', text: 'CANCELLED' }]
    case 'scenario:finish':
      // Any other status gives no line here, as the verdict with its counts comes from
      // reportLines.
      return event.status === 'error'
        ? [{ level: 'fail', text: 'ERROR  scenario stopped before finishing' }]
        : []
    default:
      return []
  }
}

function finishLines(step: NonNullable<ScenarioEvent['step']>, label: string): LogLine[] {
  const {
    ref,
    status,
    response,
    durationMs,
    assertions = [],
    extracted = {},
    scriptRequests = [],
    error,
  } = step
  const hasFailed = isFailure(status)
  // A response status of 0 is left out, but a duration of 0 is shown, hence the two different
  // tests. Status 404 after 12 ms reads (404) 12ms.
  const detail = [
    ...(response?.status ? [`(${response.status})`] : []),
    ...(durationMs === undefined ? [] : [`${durationMs}ms`]),
  ].join(' ')
  // Only the names of the extracted variables are shown, not their values.
  const names = Object.keys(extracted)
  // An unchecked step is neither passed nor failed, so that is asked before the outcome. The same
  // goes for a single check below.
  return [
    status === 'unchecked'
      ? { level: 'warn' as const, text: `  ? ${ref}${label}${detail && `  ${detail}`}` }
      : outcome(!hasFailed, `  ${mark(!hasFailed)} ${ref}${label}${detail && `  ${detail}`}`),
    ...scriptRequests.map(scriptLine),
    ...assertions.map(({ name, passed, error: problem, unchecked }) =>
      unchecked
        ? { level: 'warn' as const, text: `      ? ${name} — ${unchecked}` }
        : outcome(passed, `      ${mark(passed)} ${name}${!passed && problem ? ` — ${problem}` : ''}`),
    ),
    ...(names.length > 0 ? [{ level: 'dim' as const, text: `      → ${names.join(', ')}` }] : []),
    ...(hasFailed && error ? [outcome(false, `      ${error}`)] : []),
  ]
}

/** What went out beside the plan must not be missed. */
const scriptLine = ({ method, url, status, error }: ScriptRequest): LogLine => ({
  level: 'warn',
  text: `      ⇢ ${method} ${url}  ${status ? `(${status})` : `— ${error}`}`,
})

const mark = (passed: boolean): string => (passed ? '✓' : '✕')
const outcome = (passed: boolean, text: string): LogLine => ({ level: passed ? 'pass' : 'fail', text })

/**
 * A status without an entry, such as failed or error, becomes FAIL in reportLines.
 */
const verdicts: Partial<Record<ScenarioReport['status'], [LogLine['level'], string]>> = {
  passed: ['pass', 'PASS'],
  cancelled: ['warn', 'CANCELLED'],
}

export function reportLines({ status, summary }: ScenarioReport): LogLine[] {
  const { passed, total, durationMs, skipped } = summary
  const [level, word] = verdicts[status] ?? ['fail', 'FAIL']
  // For a failed run with 3 of 4 steps passed in 1234 ms this is: FAIL  3/4 steps · 1.23s.
  const text = `${word}  ${passed}/${total} steps · ${(durationMs / 1000).toFixed(2)}s`
  return [
    { level: 'dim', text: '' },
    { level, text: skipped > 0 ? `${text} · ${skipped} skipped` : text },
  ]
}
