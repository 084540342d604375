import { isSecretName } from '../../../base/secret-name'
import type { OpenApiDocument } from '../../../openapi/document'
import { buildApiInventory } from '../../../openapi/inventory/build-inventory'
import { asReference } from '../../../openapi/secrets/stand-in'
import { publicExample } from '../../../openapi/secrets/value'
import { analyzeScenarioDataFlow } from '../../../scenario/model/flow/data-flow'
import { normalizeScenarioPlan } from '../../../scenario/model/plan/parse-plan'
import type {
  ScenarioDefinition,
  ScenarioStep,
  ScenarioValues,
} from '../../../scenario/model/plan/scenario-plan'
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
  const { variables = {}, data, steps } = scenario
  return {
    ...scenario,
    variables: openCells(variables),
    ...(data && { data: data.map(openCells) }),
    steps: steps.map(withOpenValues),
  }
}

const openCells = (cells: Record<string, string>): Record<string, string> =>
  Object.fromEntries(Object.entries(cells).filter(([name]) => !isSecretName(name)))

function withOpenValues(step: ScenarioStep): ScenarioStep {
  if (!step.request) return step
  const { values, data, ...request } = step.request
  return {
    ...step,
    request: {
      ...request,
      ...(values && { values: publicExample(values, asReference) as ScenarioValues }),
      ...(data && { data: data.map(openCells) }),
    },
  }
}
