import type { OpenApiDocument } from '../../openapi/document'
import { parseOperationRef } from '../../openapi/operation-ref'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { type ScenarioDefinition, type ScenarioStep, stepRef } from '../../scenario/model/plan/scenario-plan'
import { knownHosts } from '../../scenario/model/run/known-hosts'
import type { RunConfig } from '../../scenario/model/run/run-config'
import {
  isFailure,
  notStarted,
  type Repetition,
  type ReportStep,
  type ScenarioEvent,
  type ScenarioReport,
} from '../../scenario/model/run/scenario-report'
import { statusOf, summaryOf } from '../../scenario/model/run/sum-up'
import { BodyRoom } from './body-room'
import { CleanUp } from './clean-up'
import { type Carried, executeStep, type ScenarioRoad } from './execute-step'

export interface ScenarioOrder {
  scenario: ScenarioDefinition
  /** The document whose operations the steps call. */
  spec: OpenApiDocument
  config: RunConfig
  /** As whom each step goes out. */
  signIns?: readonly (AuthConfig | null)[]
}

/** The failure that has ended a run early: what failed, and where, counted from 0. */
interface Halt {
  status: ReportStep['status']
  run: number
  step: number
  row: number
}

const cancelled = 'Scenario cancelled'
const stopped = 'Stopped after'

/**
 * Sends the requests of a scenario one after the other and tells what becomes of each. Every execution that the plan
 * promises ends in one event and one entry of the report, also when it was not run.
 */
export async function runScenario(
  { scenario, spec: document, config, signIns = [] }: ScenarioOrder,
  road: ScenarioRoad,
  signal: AbortSignal,
  tell: (event: ScenarioEvent) => void,
): Promise<ScenarioReport> {
  const { name, data = [], iterations = 1, stopOnFailure = true } = scenario
  const runs = Math.max(data.length, iterations, 1)
  const started = performance.now()
  const steps: ReportStep[] = []
  const bodies = new BodyRoom()
  let carried: Carried = { variables: {}, cookies: [] }
  let halt: Halt | undefined
  /** One that comes after the last answer has ended nothing. */
  let isCancelled = false

  const hosts = { knownHosts: knownHosts(scenario, document, config), grant: once(road.grant) }
  const finish = (type: 'step:skip' | 'step:finish', place: Repetition, execution: ReportStep) => {
    tell({ type, ...place, step: inShort(execution) })
    steps.push({ ...bodies.fit(execution), ...place })
  }
  tell({ type: 'scenario:start', scenario: name, scenarioIterations: runs })
  for (let run = 0; run < runs; run++) {
    const written = { ...scenario.variables, ...data[Math.min(run, data.length - 1)] }
    // Where no other run follows, the variables of the last one stay to be seen.
    if (run === 0 || !(halt || signal.aborted)) {
      carried = { variables: written, cookies: [] }
    }
    const cleanUp = new CleanUp()
    for (const [index, step] of scenario.steps.entries()) {
      const rows = step.request?.data?.length ? step.request.data : [{}]
      const { variables } = carried
      for (const [row, cells] of rows.entries()) {
        const place = {
          scenarioIterations: runs,
          scenarioIteration: run,
          stepIterations: rows.length,
          stepIteration: row,
        }
        const reason =
          (step.skip && 'Skipped by plan') ||
          (halt && !cleanUp.isFor(step) && reasonAfter(halt, run, index)) ||
          (signal.aborted && cancelled)
        if (reason) {
          isCancelled ||= reason === cancelled
          finish('step:skip', place, notRun(index, step, reason))
          continue
        }
        tell({ type: 'step:start', ...place, stepIndex: index })
        // Of several rows the last one has the word.
        const before = { variables, cookies: carried.cookies }
        const execution = await executeStep(
          { step, document, config, cells, written, auth: signIns[index] },
          before,
          { ...road, ...hosts },
          signal,
        )
        const { outcome } = execution
        carried = execution.carried
        cleanUp.note(step, outcome)
        isCancelled ||= signal.aborted && !outcome.response
        const variablesAfter = carried.variables
        finish('step:finish', place, { index, ...namesOf(step), ...outcome, variablesAfter })
        if (stopOnFailure && !halt && isFailure(outcome.status) && !signal.aborted) {
          halt = { status: outcome.status, run, step: index, row }
        }
      }
    }
  }

  const summary = summaryOf(steps, Math.round(performance.now() - started))
  const status = isCancelled ? 'cancelled' : statusOf(summary)
  const wasCut = steps.some(({ notRunReason }) => notRunReason?.startsWith(stopped))
  tell(
    isCancelled
      ? { type: 'scenario:cancel' }
      : { type: 'scenario:finish', status, ...(wasCut && { message: 'halted' }) },
  )
  return {
    name,
    status,
    generatedAt: new Date().toISOString(),
    summary,
    iterations: { scenarioCount: runs },
    variables: carried.variables,
    steps,
  }
}

/** Whoever has answered a question has done so for the whole run. */
function once(grant: ScenarioRoad['grant']): ScenarioRoad['grant'] {
  const answers = new Map<string, Promise<boolean>>()
  return (
    grant &&
    ((wish) => {
      const key = JSON.stringify(wish)
      const answer = answers.get(key) ?? grant(wish)
      answers.set(key, answer)
      return answer
    })
  )
}

function namesOf(step: ScenarioStep): Pick<ReportStep, 'ref' | 'name' | 'method'> {
  const ref = stepRef(step)
  return { ref, name: step.name ?? ref, method: parseOperationRef(ref)?.method.toUpperCase() }
}

const notRun = (index: number, step: ScenarioStep, reason: string): ReportStep => ({
  index,
  ...namesOf(step),
  status: 'skipped',
  notRun: true,
  notRunReason: reason,
  ...(reason === cancelled && { error: notStarted }),
})

/** Names the largest thing that came to its end: the run of all steps, the step, or one of its rows. */
function reasonAfter(halt: Halt, run: number, step: number): string {
  const ended =
    run > halt.run
      ? `run ${halt.run + 1}`
      : step > halt.step
        ? `step ${halt.step + 1}`
        : `iteration ${halt.row + 1}`
  return `${stopped} ${halt.status} ${ended}`
}

/** What a window shows while the run goes on: neither bodies nor what was compared. */
const inShort = ({ request: _, variablesAfter: __, response, assertions, ...step }: ReportStep) => ({
  ...step,
  ...(response && { response: { status: response.status } }),
  ...(assertions && {
    assertions: assertions.map(({ evidence: _, ...assertion }) => assertion),
  }),
})
