import { isSecretName } from '../../../base/secret-name'
import type { OpenApiDocument } from '../../../openapi/document'
import { buildApiInventory } from '../../../openapi/inventory/build-inventory'
import { asReference } from '../../../openapi/secrets/stand-in'
import { publicExample } from '../../../openapi/secrets/value'
import { analyzeScenarioDataFlow } from '../../../scenario/model/flow/data-flow'
import { normalizeScenarioPlan } from '../../../scenario/model/plan/parse-plan'
import type { ScenarioDefinition, ScenarioStep } from '../../../scenario/model/plan/scenario-plan'
import { englishText } from '../../texts'
import { problemsIn } from '../problems-in'
import { scenarioSchema } from './scenario-schema'

export interface CheckedScenario {
  scenario: ScenarioDefinition
  /** Why it can't run as it is. */
  problems: string[]
  /** Variables that get their value with the run. */
  needs: string[]
  /** Extracted, and never used. */
  unused: string[]
}

/** A scenario as an agent has written it, held against the document. */
export function checkScenario(
  given: unknown,
  document: OpenApiDocument,
  variables: Record<string, string> = {},
): CheckedScenario {
  const wrong = problemsIn(given, scenarioSchema)
  if (wrong.length > 0) throw new Error(`The scenario can't be read: ${wrong.join('; ')}.`)
  const { plan, warnings } = normalizeScenarioPlan(given, englishText)
  const flow = analyzeScenarioDataFlow(plan, buildApiInventory(document)!, variables)
  const unknown = flow.unknownRefs.map(
    ({ index, ref }) => `Step ${index + 1}: there is no operation "${ref}". list_operations knows them all.`,
  )
  return {
    scenario: flow.definition,
    problems: [...warnings, ...unknown],
    needs: flow.dataInputs.map(({ name }) => name),
    unused: flow.unused,
  }
}

/** What is kept on the disk has no secrets: they become variables, which each run is given. */
export function withoutSecretValues(scenario: ScenarioDefinition): ScenarioDefinition {
  const open = (variables: Record<string, string> = {}) =>
    Object.fromEntries(Object.entries(variables).filter(([name]) => !isSecretName(name)))
  const { variables, data, steps } = scenario
  return {
    ...scenario,
    ...(variables && { variables: open(variables) }),
    ...(data && { data: data.map(open) }),
    steps: steps.map(withOpenValues),
  }
}

const withOpenValues = (step: ScenarioStep): ScenarioStep => {
  const { request } = step
  const values = request?.values && publicExample(request.values, asReference)
  return values ? { ...step, request: { ...request, values } } : step
}
