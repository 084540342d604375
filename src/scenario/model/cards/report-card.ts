import { isFailure, type ReportStep, type ScenarioReport, type StepStatus } from '../run/scenario-report'

/** The outcome of a run. */
export type ScenarioReportCard = {
  type: 'scenario-report'
  cardId: string
  runCardId: string
  planCardId?: string
  name: string
  status: ScenarioReport['status']
  summary: ScenarioReport['summary']
  steps: ReportCardStep[]
  /** All of it, with its credentials masked. */
  report: ScenarioReport
  /** What a model may know of it, without what its user has typed. */
  digest?: string
}

/** All executions of one step. */
export type ReportCardStep = {
  index: number
  ref: string
  name: string
  status: StepStatus
  durationMs?: number
  error?: string
  /** How many, and how many of them did not hold. */
  assertions: number
  assertionsFailed: number
  totalIterations?: number
  iterations?: RunOfStep[]
}

/** The executions of a step in one run of the plan. */
export type RunOfStep = {
  scenarioIteration: number
  /** How many. */
  stepIterations: number
  passed: number
  failed: number
  skipped: number
  status: StepStatus
}

/** From best to worst. */
const statuses: readonly string[] = [
  'passed',
  'unchecked',
  'skipped',
  'refused',
  'failed',
  'error',
] satisfies StepStatus[]
export const worse = (one: StepStatus, other: StepStatus): StepStatus =>
  statuses.indexOf(other) > statuses.indexOf(one) ? other : one

/** What was not run is skipped, whatever else is said of it. */
export const effectiveStatus = ({ notRun, status }: ReportStep): StepStatus => (notRun ? 'skipped' : status)

export function scenarioReportCard(
  cardId: string,
  report: ScenarioReport,
  runCardId: string,
  planCardId?: string,
): ScenarioReportCard {
  const { name, status, summary } = report
  return {
    type: 'scenario-report',
    cardId,
    runCardId,
    ...(planCardId && { planCardId }),
    name,
    status,
    summary,
    steps: Array.from(executionsByStep(report).values(), cardStep),
    report,
  }
}

/** In the order in which the steps were first executed. */
export function executionsByStep({ steps }: Pick<ScenarioReport, 'steps'>): Map<number, ReportStep[]> {
  const groups = new Map<number, ReportStep[]>()
  for (const step of steps) {
    const group = groups.get(step.index)
    if (group) group.push(step)
    else groups.set(step.index, [step])
  }
  return groups
}

function cardStep(executions: ReportStep[]): ReportCardStep {
  const { index, ref, name } = executions[0]!
  const checks = executions.flatMap(({ assertions = [] }) => assertions)
  const durationMs = executions.reduce((sum, execution) => sum + (execution.durationMs ?? 0), 0)
  const error = executions.find((execution) => execution.error)?.error
  const runs = runsOf(executions)
  return {
    index,
    ref,
    name,
    status: runs.reduce<StepStatus>((worst, run) => worse(worst, run.status), 'passed'),
    ...(durationMs > 0 && { durationMs }),
    ...(error && { error }),
    assertions: checks.length,
    assertionsFailed: checks.filter(({ passed }) => !passed).length,
    ...(executions.length > 1 && { totalIterations: executions.length, iterations: runs }),
  }
}

function runsOf(executions: readonly ReportStep[]): RunOfStep[] {
  const runs = new Map<number, RunOfStep>()
  for (const execution of executions) {
    const { scenarioIteration = 0 } = execution
    const status = effectiveStatus(execution)
    const run = runs.get(scenarioIteration) ?? {
      scenarioIteration,
      stepIterations: 0,
      passed: 0,
      failed: 0,
      skipped: 0,
      status: 'passed',
    }
    run.stepIterations++
    if (status === 'passed' || status === 'skipped') run[status]++
    else if (isFailure(status)) run.failed++
    run.status = worse(run.status, status)
    runs.set(scenarioIteration, run)
  }
  return [...runs.values()].sort((one, other) => one.scenarioIteration - other.scenarioIteration)
}
