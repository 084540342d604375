/*
 * Holds a scenario written by an agent against the schema and the document before it may run. What
 * can't be read at all throws; what can be read but would fail is returned as problems, beside the
 * variables still needed and the extracted values that go unused. The checks go from shape to
 * meaning: schema, members by kind, normalized plan, data flow, then each resolved step.
 */
import { errorText } from '../../../base/error-text'
import type { OpenApiDocument } from '../../../openapi/document'
import { buildApiInventory } from '../../../openapi/inventory/build-inventory'
import { pathPlaceholders } from '../../../request/model/sending/url-parameters'
import { analyzeScenarioDataFlow, type ResolvedScenarioStep } from '../../../scenario/model/flow/data-flow'
import { normalizeScenarioPlan } from '../../../scenario/model/plan/parse-plan'
import type { ScenarioDefinition } from '../../../scenario/model/plan/scenario-plan'
import { valueAtJsonPath } from '../../../scenario/model/run/json-path'
import { englishText } from '../../texts'
import { unknownOperation } from '../operations'
import { problemsIn } from '../problems-in'
import { neededBy, scenarioSchema } from './scenario-schema'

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
  const malformed = problemsIn(given, scenarioSchema)
  // The second check runs only on a value that fits the schema, since it walks the steps without
  // testing that they are there.
  const wrong = malformed.length > 0 ? malformed : incompleteEntries(given as GivenScenario)
  if (wrong.length > 0) throw new Error(`The scenario can't be read: ${wrong.join('; ')}.`)
  const { plan, warnings } = normalizeScenarioPlan(given, englishText)
  const inventory = buildApiInventory(document)
  if (!inventory)
    throw new Error('The document describes no operations. validate_spec tells what is wrong in it.')
  const flow = analyzeScenarioDataFlow(plan, inventory, variables)
  // Steps count from 1 in these messages, while the flow counts from 0. The paths in the errors
  // above stay at 0, as in "steps/0/request/extract/0".
  const unknown = flow.unknownRefs.map(
    ({ index, ref }) => `Step ${index + 1}: ${unknownOperation(document, ref)}`,
  )
  // Warnings of the normalizing count as problems too, so whatever it remarked on reaches the
  // agent.
  return {
    scenario: flow.definition,
    problems: [...warnings, ...unknown, ...flow.steps.flatMap(problemsOfStep)],
    needs: flow.dataInputs.map(({ name }) => name),
    unused: flow.unused,
  }
}

/** The parts of a scenario that its schema leaves open: what an entry needs depends on its kind. */
interface GivenScenario {
  steps: { request?: { assertions?: GivenEntry[]; extract?: GivenEntry[] } }[]
}
type GivenEntry = Record<string, unknown>

function incompleteEntries({ steps }: GivenScenario): string[] {
  const lacking = (place: string, entries: GivenEntry[] = [], kind: 'assert' | 'from') =>
    entries.flatMap((entry, index) => {
      const member = neededBy[kind][String(entry[kind])]
      // Missing, null and empty text count as lacking, while 0 and false count as given. An
      // extract of {name: "next", from: "header"} lacks "key"; one from "status" needs no member
      // and passes.
      const isThere = member === undefined || (entry[member] ?? '') !== ''
      return isThere ? [] : [`${place}/${index} needs "${member}", being of the kind "${entry[kind]}"`]
    })
  return steps.flatMap(({ request }, index) => [
    ...lacking(`steps/${index}/request/assertions`, request?.assertions, 'assert'),
    ...lacking(`steps/${index}/request/extract`, request?.extract, 'from'),
  ])
}

/** What the run would fail of, told before anything is sent. */
function problemsOfStep({ index, endpoint, raw }: ResolvedScenarioStep): string[] {
  // A skipped step sends nothing, so its gaps don't matter.
  if (raw.skip) return []
  const { values, extract = [], assertions = [] } = raw.request ?? {}
  // For "/pets/{id}" without values.path.id the first step reports: Step 1: values.path has no
  // "id". Object.hasOwn keeps inherited names such as "constructor" from passing as values.
  const missing = pathPlaceholders(endpoint.path)
    .filter((name) => !Object.hasOwn(values?.path ?? {}, name))
    .map((name) => `values.path has no "${name}".`)
  const unreadable = [...extract, ...assertions].flatMap((entry) => {
    try {
      // Called for its error alone: there is no answer yet, so the value is undefined and the
      // result is dropped. Entries without a path have nothing to check.
      if ('path' in entry) valueAtJsonPath(undefined, entry.path)
      return []
    } catch (error) {
      return [errorText(error)]
    }
  })
  return [...missing, ...unreadable].map((problem) => `Step ${index + 1}: ${problem}`)
}
