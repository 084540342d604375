import type { ApiInventory, InventoryEndpoint } from '../../../openapi/inventory/api-inventory'
import { resolveEndpointRef } from '../../../openapi/inventory/match-endpoint'
import {
  type ScenarioDefinition,
  type ScenarioExtract,
  type ScenarioStep,
  stepRef,
} from '../plan/scenario-plan'
import { collectPlaceholders } from './placeholders'

/** A step whose operation is in the document. */
export interface ResolvedScenarioStep {
  /** Its position in the plan. */
  index: number
  /** "GET /pets", as the document writes it. */
  ref: string
  stepId?: string
  displayName: string
  raw: ScenarioStep
  endpoint: InventoryEndpoint
}

/** Where a value comes from: the plan itself (position -1), or the answer to a step. */
export type DataProducer =
  | { name: string; stepIndex: -1; via: 'initial' }
  | {
      name: string
      stepIndex: number
      via: 'extract'
      from: ScenarioExtract['from']
      path?: string
      key?: string
    }

type Location = 'path' | 'header' | 'query' | 'body'

export interface DataConsumer {
  name: string
  stepIndex: number
  location: Location
}

/** From -1, the plan, and from -2, the user or the step's own rows. */
export interface DataFlowEdge {
  variable: string
  fromIndex: number
  toIndex: number
  via: 'extract' | 'initial' | 'user'
  location: Location
}

/** A value that a person has to supply. */
export interface DataInput {
  name: string
  label: string
  kind: 'secret' | 'text'
  required: true
  defaultValue?: string
  /** Of the first step that needs it. */
  stepIndex: number
  location: Location
}

/** How the steps of a plan hand values on, read against the document. */
export interface ScenarioDataFlow {
  /** What is run. */
  definition: ScenarioDefinition
  steps: ResolvedScenarioStep[]
  unknownRefs: { index: number; ref: string }[]
  producers: DataProducer[]
  consumers: DataConsumer[]
  missing: DataConsumer[]
  /** Taken out of an answer, and never used. */
  unused: string[]
  edges: DataFlowEdge[]
  dataInputs: DataInput[]
  /** What the user has given already, and may want to correct. */
  givenInputs: DataInput[]
  valid: boolean
}

export function analyzeScenarioDataFlow(
  plan: ScenarioDefinition,
  inventory: ApiInventory,
  userValues: Readonly<Record<string, string>> = {},
): ScenarioDataFlow {
  const { steps, unknownRefs } = resolveSteps(plan, inventory)
  const producers = [...seededBy(plan), ...steps.flatMap(extractedBy)]
  const consumers = [...askedByRows(plan), ...steps.flatMap(consumersOf)]

  const isGiven = ({ name, stepIndex }: DataConsumer) =>
    Object.hasOwn(userValues, name) ||
    (plan.steps[stepIndex]?.request?.data ?? []).some((row) => Object.hasOwn(row, name))
  const edges: DataFlowEdge[] = []
  const missing: DataConsumer[] = []
  const given: DataConsumer[] = []
  for (const consumer of consumers) {
    const source =
      sourceOf(consumer, producers) ?? (isGiven(consumer) && { fromIndex: -2, via: 'user' as const })
    if (!source) {
      missing.push(consumer)
      continue
    }
    const { name, stepIndex, location } = consumer
    if (source.via === 'user' && Object.hasOwn(userValues, name)) given.push(consumer)
    edges.push({ variable: name, ...source, toIndex: stepIndex, location })
  }

  const used = new Set(consumers.map(({ name }) => name))
  const extracted = producers.filter(({ via }) => via === 'extract').map(({ name }) => name)
  return {
    definition: runnableDefinition(plan, steps, userValues),
    steps,
    unknownRefs,
    producers,
    consumers,
    missing,
    unused: [...new Set(extracted)].filter((name) => !used.has(name)),
    edges,
    dataInputs: inputsFor(missing),
    givenInputs: inputsFor(given),
    valid: unknownRefs.length === 0 && plan.steps.length > 0,
  }
}

function resolveSteps(plan: ScenarioDefinition, inventory: ApiInventory) {
  const steps: ResolvedScenarioStep[] = []
  const unknownRefs: ScenarioDataFlow['unknownRefs'] = []
  for (const [index, raw] of plan.steps.entries()) {
    const written = stepRef(raw)
    const ref = written && resolveEndpointRef(inventory, written)
    const endpoint = ref && inventory.endpoints.find(({ id }) => id === ref)
    if (!endpoint) {
      unknownRefs.push({ index, ref: written || '<empty>' })
      continue
    }
    const displayName = endpoint.summary?.trim() || endpoint.operationId?.trim() || endpoint.id
    steps.push({ index, ref: endpoint.id, ...(raw.id && { stepId: raw.id }), displayName, raw, endpoint })
  }
  return { steps, unknownRefs }
}

function seededBy({ variables = {}, data = [] }: ScenarioDefinition): DataProducer[] {
  const names = new Set([...Object.keys(variables), ...data.flatMap((row) => Object.keys(row))])
  return Array.from(names, (name) => ({ name, stepIndex: -1, via: 'initial' }))
}

const extractedBy = ({ index, raw }: ResolvedScenarioStep): DataProducer[] =>
  (raw.request?.extract ?? []).map((extract) => ({ ...extract, stepIndex: index, via: 'extract' }))

/** A cell may stand for a value that its user has yet to give. */
const askedByRows = ({ data }: ScenarioDefinition): DataConsumer[] =>
  collectPlaceholders(data).map((name) => ({ name, stepIndex: 0, location: 'body' }))

const locations: readonly Location[] = ['path', 'header', 'query', 'body']

function consumersOf({ index, raw }: ResolvedScenarioStep): DataConsumer[] {
  const { values = {}, data } = raw.request ?? {}
  return collectPlaceholders([values, data]).map((name) => ({
    name,
    stepIndex: index,
    location: locations.find((place) => collectPlaceholders(values[place]).includes(name)) ?? 'body',
  }))
}

/** The last answer before the step that brings the value, else the plan. */
function sourceOf(
  { name, stepIndex }: DataConsumer,
  producers: readonly DataProducer[],
): Pick<DataFlowEdge, 'fromIndex' | 'via'> | undefined {
  const before = producers.filter((producer) => producer.name === name && producer.stepIndex < stepIndex)
  if (before.length === 0) return undefined
  const fromIndex = Math.max(...before.map((producer) => producer.stepIndex))
  return { fromIndex, via: fromIndex < 0 ? 'initial' : 'extract' }
}

function inputsFor(missing: readonly DataConsumer[]): DataInput[] {
  const inputs = new Map<string, DataInput>()
  for (const { name, stepIndex, location } of missing) {
    if (inputs.has(name)) continue
    const label = humanizeVariableName(name)
    inputs.set(name, { name, label, kind: kindOf(name), required: true, stepIndex, location })
  }
  return [...inputs.values()]
}

/** Whether a value is a number the document says, once it is sent: "number" may be that of a flight. */
const kindOf = (name: string): DataInput['kind'] =>
  /password|secret|api[_-]?key|token|credential|authorization|cookie/i.test(name) ? 'secret' : 'text'

export function humanizeVariableName(name: string): string {
  const words = name
    .replace(/[._-]+/g, ' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .trim()
  return words.slice(0, 1).toUpperCase() + words.slice(1)
}

/** The plan with the document's own names and the user's values. */
function runnableDefinition(
  plan: ScenarioDefinition,
  resolved: readonly ResolvedScenarioStep[],
  userValues: Readonly<Record<string, string>>,
): ScenarioDefinition {
  const byIndex = new Map(resolved.map((step) => [step.index, step]))
  return {
    ...plan,
    variables: { ...plan.variables, ...userValues },
    steps: plan.steps.map((step, index) => {
      const found = byIndex.get(index)
      if (!found) return step
      const { method: _, path: __, ...others } = step
      return { ...others, ref: found.ref, name: found.displayName }
    }),
  }
}
