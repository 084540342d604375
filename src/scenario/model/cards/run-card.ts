import type { RunStep, ScenarioRunState } from '../run/run-state'
import { notStarted } from '../run/scenario-report'

/** A run as it goes on, and what is left of it. */
export type ScenarioRunCard = {
  type: 'scenario-run'
  cardId: string
  planCardId: string
  name: string
  phase: ScenarioRunState['phase']
  steps: RunCardStep[]
  logs: ScenarioRunState['logs']
  error?: string
  /** How often the whole plan runs, when more than once. */
  scenarioIterations?: number
  halted?: true
}

/** The counters are there for a step that is repeated. */
export type RunCardStep = Pick<RunStep, 'index' | 'ref' | 'name' | 'status' | 'durationMs' | 'error'> &
  Partial<
    Pick<
      RunStep,
      | 'totalIterations'
      | 'completedIterations'
      | 'passedIterations'
      | 'failedIterations'
      | 'skippedIterations'
    >
  >

export function scenarioRunCard(
  cardId: string,
  state: ScenarioRunState,
  planCardId: string,
): ScenarioRunCard {
  const { name, phase, logs, error, halted, report } = state
  const scenarioIterations = report?.iterations?.scenarioCount ?? state.scenarioCount
  return {
    type: 'scenario-run',
    cardId,
    planCardId,
    name,
    phase,
    steps: state.steps.map(({ stepId: _, ...step }) =>
      step.totalIterations > 1 ? step : withoutCounters(step),
    ),
    logs,
    ...(error && { error }),
    ...(scenarioIterations > 1 && { scenarioIterations }),
    ...(halted && { halted }),
  }
}

const withoutCounters = ({ index, ref, name, status, durationMs, error }: RunCardStep): RunCardStep => ({
  index,
  ref,
  name,
  status,
  durationMs,
  error,
})

/** What is left of a run that ended with the program. */
export const asCancelled = (card: ScenarioRunCard): ScenarioRunCard => ({
  ...card,
  phase: 'cancelled',
  halted: true,
  steps: card.steps.map((step) =>
    step.status === 'running' ? { ...step, status: 'skipped', error: step.error ?? notStarted } : step,
  ),
})
