import { knownSecrets } from '../../../base/known-secrets'
import { type ScenarioDefinition, stepRef } from '../plan/scenario-plan'
import { eventLines, type LogLine, openingLine, reportLines } from './console-lines'
import { mask } from './mask-secrets'
import { isFailure, type ReportStatus, type ScenarioEvent, type ScenarioReport } from './scenario-report'

export interface RunStep {
  /** In the plan. */
  index: number
  stepId?: string
  ref: string
  name?: string
  status: 'pending' | 'running' | 'passed' | 'failed' | 'skipped' | 'unchecked'
  /** How often it is expected to be executed. */
  totalIterations: number
  completedIterations: number
  passedIterations: number
  failedIterations: number
  skippedIterations: number
  /** Of all executions so far. */
  durationMs?: number
  /** The first that came. */
  error?: string
}

/** What is known of a run while it goes on. Never changed in place. */
export interface ScenarioRunState {
  jobId: string
  name: string
  phase: 'running' | ReportStatus
  /** How often the whole plan runs. */
  scenarioCount: number
  steps: RunStep[]
  /** The newest lines of the console. */
  logs: (LogLine & { id: number })[]
  report: ScenarioReport | null
  error: string | null
  /** It has ended before every step could run. */
  halted: boolean
}

export type RunAction =
  | { type: 'start'; jobId: string; name: string }
  | { type: 'event'; event: ScenarioEvent }
  | { type: 'report'; report: ScenarioReport }
  | { type: 'fail'; error: string }

const mostLines = 400

export function createRunState(jobId: string, plan: ScenarioDefinition): ScenarioRunState {
  const scenarioCount = plan.data?.length || 1
  return {
    jobId,
    name: plan.name,
    phase: 'running',
    scenarioCount,
    steps: plan.steps.map((step, index) => ({
      index,
      stepId: step.id,
      ref: stepRef(step),
      name: step.name,
      status: 'pending',
      totalIterations: scenarioCount * (step.request?.data?.length || 1),
      completedIterations: 0,
      passedIterations: 0,
      failedIterations: 0,
      skippedIterations: 0,
    })),
    logs: [{ id: 0, ...openingLine(plan.name, scenarioCount) }],
    report: null,
    error: null,
    halted: false,
  }
}

export function reduceRunState(state: ScenarioRunState, action: RunAction): ScenarioRunState {
  switch (action.type) {
    case 'start': {
      const { jobId, name } = action
      return { ...state, jobId, name, phase: 'running', error: null, halted: false }
    }
    case 'event':
      return afterEvent(state, action.event)
    case 'report': {
      const { report } = action
      const isCut = state.halted && report.steps.some(({ notRun }) => notRun)
      return withLines(
        { ...state, report, phase: report.status, halted: report.status === 'cancelled' || isCut },
        reportLines(report),
      )
    }
    case 'fail': {
      const { error } = action
      return withLines({ ...state, phase: 'error', error, halted: true }, [
        { level: 'dim', text: '' },
        { level: 'fail', text: `ERROR  ${error}` },
      ])
    }
    default:
      return state
  }
}

function afterEvent(state: ScenarioRunState, event: ScenarioEvent): ScenarioRunState {
  const isKnown = (line: LogLine) => state.logs.some(({ text }) => text === line.text)
  const lines = eventLines(event, state.steps)
  return withLines(
    { ...state, ...changesBy(event, state) },
    // The run has said so when it was made.
    event.type === 'scenario:start' ? lines.filter((line) => !isKnown(line)) : lines,
  )
}

function changesBy(
  event: ScenarioEvent,
  { steps, scenarioCount: expected }: ScenarioRunState,
): Partial<ScenarioRunState> {
  const change = (index: number | undefined, next: (step: RunStep) => RunStep) => ({
    steps: steps.map((step) => (step.index === index ? next(step) : step)),
  })
  switch (event.type) {
    case 'scenario:start': {
      // The runner knows how often it will repeat the plan.
      const { scenarioIterations: scenarioCount = expected } = event
      const repeated = steps.map((step) => ({
        ...step,
        totalIterations: (step.totalIterations / expected) * scenarioCount,
      }))
      return { phase: 'running', halted: false, scenarioCount, steps: repeated }
    }
    case 'step:start':
      return change(event.stepIndex, (step) =>
        step.status === 'pending' ? { ...step, status: 'running' } : step,
      )
    case 'step:finish':
    case 'step:skip':
      return event.step ? change(event.step.index, (step) => afterExecution(step, event)) : {}
    case 'scenario:finish':
    case 'scenario:cancel': {
      const { type, status, message } = event
      const isOutcome = status === 'passed' || status === 'failed' || status === 'error'
      return {
        phase: isOutcome ? status : 'cancelled',
        halted: type === 'scenario:cancel' || message === 'halted',
      }
    }
    default:
      return {}
  }
}

function afterExecution(step: RunStep, { type, step: execution }: ScenarioEvent): RunStep {
  const { status, notRun, ref, name, durationMs = 0, error } = execution!
  const hasFailed = isFailure(status)
  const count = (before: number, happened: unknown) => before + (happened ? 1 : 0)
  const next: RunStep = {
    ...step,
    ref: ref || step.ref,
    name: name ?? step.name,
    completedIterations: Math.min(step.totalIterations, step.completedIterations + 1),
    passedIterations: count(step.passedIterations, status === 'passed'),
    failedIterations: count(step.failedIterations, hasFailed),
    skippedIterations: count(step.skippedIterations, type === 'step:skip' || notRun),
    durationMs: (step.durationMs ?? 0) + durationMs,
    error: step.error || error,
  }
  return { ...next, status: statusOf(next, hasFailed) }
}

function statusOf(step: RunStep, hasFailed: boolean): RunStep['status'] {
  const { completedIterations, totalIterations, passedIterations, failedIterations, skippedIterations } = step
  if (completedIterations < totalIterations) return hasFailed ? 'failed' : 'running'
  if (failedIterations > 0) return 'failed'
  // A repeated plan may execute it more often than was expected. What was only ever skipped has not passed.
  if (skippedIterations >= totalIterations && passedIterations === 0) return 'skipped'
  return passedIterations + skippedIterations < completedIterations ? 'unchecked' : 'passed'
}

function withLines(state: ScenarioRunState, lines: readonly LogLine[]): ScenarioRunState {
  if (lines.length === 0) return state
  const next = (state.logs.at(-1)?.id ?? -1) + 1
  const added = lines.map((line, index) => ({ id: next + index, ...line }))
  return { ...state, logs: [...state.logs, ...added].slice(-mostLines) }
}

/** What was told of a run before anybody could know what it would give away. */
export function openRunState(state: ScenarioRunState, secrets: Iterable<string>): ScenarioRunState {
  const known = knownSecrets(secrets)
  const open = (text: string) => known.without(text, () => mask)
  return {
    ...state,
    error: state.error && open(state.error),
    steps: state.steps.map((step) => (step.error ? { ...step, error: open(step.error) } : step)),
    logs: state.logs.map((line) => ({ ...line, text: open(line.text) })),
  }
}
