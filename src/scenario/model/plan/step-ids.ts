import { type ScenarioDefinition, type ScenarioStep, stepRef } from './scenario-plan'

/** A step that is known by its id. */
export type KnownStep = ScenarioStep & { id: string }
export type KnownPlan = Omit<ScenarioDefinition, 'steps'> & { steps: KnownStep[] }

export const newStepId = (): string =>
  `st_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`

/** Plans are plain data; a member without a value is gone from the copy. */
export const copyOf = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

/** By it a step is found again in a changed plan. */
const matchKey = (step: ScenarioStep): string => stepRef(step).toLowerCase()

/**
 * The plan with an id on every step: that of the nearest earlier step which calls the same operation, else a new one.
 */
export function assignPlanStepIds(
  previous: ScenarioDefinition | undefined | null,
  plan: ScenarioDefinition,
  makeId: () => string = newStepId,
): KnownPlan {
  const pool = (previous?.steps ?? []).flatMap((step, position) =>
    step.id ? [{ id: step.id, key: matchKey(step), position }] : [],
  )
  const copy = copyOf(plan)
  const steps = copy.steps.map((step, index): KnownStep => {
    const key = matchKey(step)
    const distance = (position: number) => Math.abs(position - index)
    const [nearest] = pool
      .filter((candidate) => candidate.key === key)
      .sort((one, other) => distance(one.position) - distance(other.position))
    if (!nearest) return { ...step, id: makeId() }
    pool.splice(pool.indexOf(nearest), 1)
    return { ...step, id: nearest.id }
  })
  return { ...copy, steps }
}

/** What a model is shown: ids tell it nothing. */
export const planWithoutStepIds = (plan: ScenarioDefinition): ScenarioDefinition => {
  const copy = copyOf(plan)
  return { ...copy, steps: copy.steps.map(({ id: _, ...step }) => step) }
}
