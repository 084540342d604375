/*
 * Turns the text of a model's answer into a plan of usable parts. The JSON is read and unwrapped,
 * named tables are replaced by their rows, and then the steps, iterations, variables and rows are
 * normalized one after the other. Problems that can be passed over may add a sentence to one
 * shared list of warnings, while an answer without a list of steps, or without one usable step in
 * it, throws. Tables have to be filled in before the normalizing, because that is where the row
 * limit is handed on.
 */
import { extractModelJson } from '../../../ai/model/model-json'
import { isRecord, type JsonObject, listOf } from '../../../base/record'
import { readText } from '../../../openapi/navigation/read-members'
import type { Translate } from '../../../request/model/translate'
import { writtenValue } from '../written-value'
import { normalizeDataRows } from './data-rows'
import { normalizeScenarioStep } from './normalize-step'
import { type PlanTable, rowsMeant } from './plan-tables'
import { planLimits, type ScenarioDefinition, type ScenarioStep } from './scenario-plan'

/** A plan, and what of it could not be used, in English sentences. */
export interface ReadPlan {
  plan: ScenarioDefinition
  warnings: string[]
}

/**
 * The plan in what a model has written. Fails with a message that lets the model be asked again.
 *
 * @param tables whose rows it may name in place of its own
 */
export function parseScenarioPlan(text: string, t: Translate, tables: readonly PlanTable[] = []): ReadPlan {
  const value = extractModelJson(text)
  // Accepts the plan bare or wrapped as {"scenario": {…}}. A `scenario` that is absent or null
  // falls back to the whole value.
  const plan = (isRecord(value) ? value.scenario : undefined) ?? value
  return normalizeScenarioPlan(withRows(plan, tables), t)
}

/**
 * Resolves `data` in the two places where a plan may hold it, at the top and in the request of a
 * step. It builds new objects and leaves what was parsed unchanged. An error of `rowsMeant`, for a
 * word that no row holds, passes through to the caller.
 */
function withRows(plan: unknown, tables: readonly PlanTable[]): unknown {
  if (tables.length === 0 || !isRecord(plan)) return plan
  // The member is written only if it was there, so a holder without `data` doesn't gain one.
  const filled = <Holder extends JsonObject>(holder: Holder) => ({
    ...holder,
    ...(holder.data !== undefined && { data: rowsMeant(holder.data, tables) }),
  })
  const steps = listOf(plan.steps).map((step) =>
    isRecord(step) && isRecord(step.request) ? { ...step, request: filled(step.request) } : step,
  )
  // `steps` is replaced only where it was a list. Anything else stays as it came, so that
  // `normalizeScenarioPlan` still refuses it.
  return { ...filled(plan), ...(Array.isArray(plan.steps) && { steps }) }
}

export function normalizeScenarioPlan(value: unknown, t: Translate): ReadPlan {
  if (!isRecord(value) || !Array.isArray(value.steps)) throw new Error(t('aiChat.scenarioFlow.stepsArray'))
  const warnings: string[] = []
  const steps = stepsOf(value.steps, warnings, t)
  const description = readText(value.description)
  const iterations = iterationsOf(value.iterations, warnings)
  const variables = variablesOf(value.variables)
  const data = normalizeDataRows(value.data, planLimits.scenarioRows, 'Scenario', warnings)
  // Optional members are left out rather than set to undefined. Of `stopOnFailure` only a literal
  // false turns it off; any other value that is present, even null, gives true.
  return {
    plan: {
      name: readText(value.name) ?? t('aiChat.scenarioFlow.untitled'),
      ...(description && { description }),
      ...(value.stopOnFailure !== undefined && { stopOnFailure: value.stopOnFailure !== false }),
      ...(iterations && { iterations }),
      ...(variables && { variables }),
      ...(data && { data }),
      steps,
    },
    warnings,
  }
}

function stepsOf(given: unknown[], warnings: string[], t: Translate): ScenarioStep[] {
  const steps: ScenarioStep[] = []
  for (const [index, entry] of given.entries()) {
    // Counts the steps kept and not the entries read, so an unusable entry takes no place: if
    // entry 3 of 30 is skipped, the reading goes on through entry 25 to reach 24 steps.
    if (steps.length === planLimits.steps) break
    // The number passed on is the position in the model's own list, counted from 1, so that
    // warnings still point at the right entry after others were skipped.
    const step = normalizeScenarioStep(entry, warnings, index + 1, t)
    if (step) steps.push(step)
    else if (isRecord(entry)) {
      warnings.push(`Step ${index + 1} was missing an endpoint reference and was skipped.`)
    }
  }
  if (given.length > planLimits.steps) {
    warnings.push(`Only the first ${planLimits.steps} of ${given.length} steps were kept.`)
  }
  if (steps.length === 0) throw new Error(t('aiChat.scenarioFlow.noUsableSteps'))
  return steps
}

/** How often the plan is to run; nothing for once. */
function iterationsOf(given: unknown, warnings: string[]): number | undefined {
  if (given === undefined || given === null || given === '') return undefined
  // Numbers written as text count too. Booleans, lists and objects become 0 and so end in the
  // warning below, as do texts that are no number.
  const number = typeof given === 'number' || typeof given === 'string' ? Number(given) : 0
  if (!Number.isFinite(number) || number <= 0) {
    warnings.push('Scenario: the declared iteration count was not a positive number and was ignored.')
    return undefined
  }
  const count = Math.trunc(number)
  const most = planLimits.iterations
  if (count > most) {
    warnings.push(`Scenario: only the first ${most} of ${count} requested iterations were kept.`)
  }
  // A single run is expressed by absence, so 1 and 0.5 (cut to 0) both give undefined. "2.9" gives
  // 2, and 40 gives 25 with a warning.
  return count > 1 ? Math.min(count, most) : undefined
}

/**
 * Keeps texts, numbers and booleans, all written as text, and drops null, lists and objects
 * without a warning. An empty text stays, since the prompt has a model declare that way a variable
 * which a script will fill.
 */
function variablesOf(given: unknown): (JsonObject & Record<string, string>) | undefined {
  const kept = Object.entries(isRecord(given) ? given : {}).filter(
    ([, value]) => value !== undefined && value !== null && typeof value !== 'object',
  )
  return kept.length > 0
    ? Object.fromEntries(kept.map(([name, value]) => [name, writtenValue(value)]))
    : undefined
}
