/*
 * Condenses the analysis of a scenario into one plain object that describes its plan.
 * `scenarioPlanCard` takes what it shows from `analysis.definition` and the analysed steps, which
 * `cardStep` shortens one by one, and passes the given plan on untouched as `raw`. Optional fields
 * that these two fill are left out when there is nothing to tell, not set to undefined.
 */
import type { DataInput, ScenarioDataFlow } from '../flow/data-flow'
import { collectPlaceholders } from '../flow/placeholders'
import type { ScenarioDefinition, ScenarioExtract } from '../plan/scenario-plan'

/** What will run, what is missing for it, and whether it can run. */
export type ScenarioPlanCard = {
  type: 'scenario-plan'
  cardId: string
  name: string
  description?: string
  stopOnFailure: boolean
  /** Those whose operation is in the document. */
  steps: PlanCardStep[]
  /** How many rows the plan has, and their columns. */
  dataRows?: number
  dataColumns?: string[]
  /**
   * Present only above 1, so a card without it stands for a single run.
   */
  iterations?: number
  dataNeeded: Pick<DataInput, 'name' | 'label' | 'kind' | 'location'>[]
  unknownRefs: string[]
  unused: string[]
  dataReady: boolean
  /**
   * Needs a valid analysis as well as `dataReady`, which the caller decides. `stale` has no
   * influence on it.
   */
  ready: boolean
  raw: ScenarioDefinition
  /** What it was before a model has changed it. */
  before?: ScenarioDefinition
  specVersion?: number
  /** The document has changed since. */
  stale?: true
}

export type PlanCardStep = {
  index: number
  id?: string
  ref: string
  method: string
  path: string
  name: string
  protocol: string
  extracts: ScenarioExtract[]
  /** How many. */
  assertions: number
  consumes: string[]
  dataRows?: number
  skip: boolean
}

export function scenarioPlanCard(
  cardId: string,
  analysis: ScenarioDataFlow,
  dataReady: boolean,
  plan: ScenarioDefinition,
  { specVersion, stale }: { specVersion?: number; stale?: boolean } = {},
): ScenarioPlanCard {
  const { name, description, stopOnFailure, data = [], iterations = 1 } = analysis.definition
  // Rows may differ in their keys: `{a, b}` and `{b, c}` give `a, b, c`, in the order of first
  // appearance.
  const columns = [...new Set(data.flatMap((row) => Object.keys(row)))]
  return {
    type: 'scenario-plan',
    cardId,
    name,
    ...(description && { description }),
    stopOnFailure: stopOnFailure !== false,
    steps: analysis.steps.map(cardStep),
    ...(data.length > 0 && { dataRows: data.length }),
    ...(columns.length > 0 && { dataColumns: columns }),
    ...(iterations > 1 && { iterations }),
    dataNeeded: analysis.dataInputs.map(({ name, label, kind, location }) => ({
      name,
      label,
      kind,
      location,
    })),
    unknownRefs: analysis.unknownRefs.map(({ ref }) => ref),
    unused: analysis.unused,
    dataReady,
    ready: analysis.valid && dataReady,
    raw: plan,
    ...(specVersion !== undefined && { specVersion }),
    ...(stale && { stale }),
  }
}

function cardStep({
  index,
  stepId,
  ref,
  displayName,
  raw,
  endpoint,
}: ScenarioDataFlow['steps'][number]): PlanCardStep {
  const { values, extract = [], assertions = [], data = [] } = raw.request ?? {}
  // `GET /pets` splits into `GET` and `/pets`. Without a blank the index is -1: the path is then
  // the whole `ref`, and `Math.max` keeps the method empty, where `slice(0, -1)` would return all
  // but the last character.
  const blank = ref.indexOf(' ')
  return {
    index,
    ...(stepId && { id: stepId }),
    ref,
    method: ref.slice(0, Math.max(blank, 0)),
    path: ref.slice(blank + 1),
    name: displayName,
    protocol: endpoint.protocol,
    extracts: extract.map((each) => ({ ...each })),
    assertions: assertions.length,
    consumes: collectPlaceholders(values),
    ...(data.length > 0 && { dataRows: data.length }),
    skip: raw.skip === true,
  }
}
