/*
 * Expresses the change between two plans as a list of operations and applies such a list to a
 * plan. Merging joins the two: the incoming steps first get the ids of the known ones, the
 * difference is taken by these ids, and the result is applied to the base. Operations depend on
 * their order, since each one refers to the plan as the earlier ones have left it. Ids therefore
 * have to be unique within a plan.
 */
import type { Translate } from '../../../request/model/translate'
import type { ScenarioDefinition, ScenarioStep } from './scenario-plan'
import { assignPlanStepIds, copyOf, type KnownPlan, newStepId } from './step-ids'

/** What stands in `afterStepId` for the first position is null. */
type Place = { afterStepId?: string | null }

/** One change to a plan. */
export type ScenarioPlanOp =
  | ({ op: 'setMeta' } & Partial<
      Pick<ScenarioDefinition, 'name' | 'description' | 'stopOnFailure' | 'variables' | 'data'>
    >)
  | ({ op: 'addStep'; step: ScenarioStep } & Place)
  | { op: 'updateStep'; stepId: string; step: ScenarioStep }
  | { op: 'removeStep'; stepId: string }
  | ({ op: 'moveStep'; stepId: string } & Place)

/**
 * Compares by written JSON, so the order of members counts: {a, b} and {b, a} are different.
 * Members that are undefined don't count.
 */
const areSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

/** What turns one plan into the other. How often it runs is the user's own and no part of it. */
export function diffScenarioPlans(base: KnownPlan, next: KnownPlan): ScenarioPlanOp[] {
  const ops: ScenarioPlanOp[] = [...changedMeta(base, next)]
  const before = new Map(base.steps.map((step) => [step.id, step]))
  // The first step has none before it, which gives null, the sign for the first position.
  const idBefore = (index: number) => next.steps[index - 1]?.id ?? null

  for (const [index, step] of next.steps.entries()) {
    const { id, ...content } = step
    const known = before.get(id)
    if (!known) {
      // The step named here is already in place when this is applied: it is either a known one
      // that stays or one added just before. Removals come later and concern none of these.
      ops.push({ op: 'addStep', step: copyOf(step), afterStepId: idBefore(index) })
      continue
    }
    const { id: _, ...knownContent } = known
    if (!areSame(content, knownContent)) ops.push({ op: 'updateStep', stepId: id, step: copyOf(step) })
  }
  const kept = new Set(next.steps.map(({ id }) => id))
  for (const { id } of base.steps) if (!kept.has(id)) ops.push({ op: 'removeStep', stepId: id })

  // Plays the additions and removals through on a list of ids, so that moves are worked out
  // against the order that will really exist when they are applied.
  const order = base.steps.map(({ id }) => id)
  for (const op of ops) {
    if (op.op === 'addStep')
      order.splice(op.afterStepId ? order.indexOf(op.afterStepId) + 1 : 0, 0, op.step.id!)
    if (op.op === 'removeStep') order.splice(order.indexOf(op.stepId), 1)
  }
  for (const [index, { id }] of next.steps.entries()) {
    // Up to `index` the two orders agree already, so a misplaced id stands further back and taking
    // it out doesn't shift the place where it goes in. From ABC to CBA, C moves to the front
    // (CAB), then B behind C (CBA), and A needs no move.
    if (order[index] === id) continue
    ops.push({ op: 'moveStep', stepId: id, afterStepId: idBefore(index) })
    order.splice(order.indexOf(id), 1)
    order.splice(index, 0, id)
  }
  return ops
}

function changedMeta(base: KnownPlan, next: KnownPlan): ScenarioPlanOp[] {
  // The defaults make an absent member equal to its plain meaning: no `stopOnFailure` is the same
  // as true, no variables the same as an empty object. Rows that are gone are reported as an empty
  // list. A differing `iterations` is not reported.
  const { name, description, stopOnFailure = true, variables = {}, data = [] } = next
  const changes = {
    ...(name !== base.name && { name }),
    ...((description ?? null) !== (base.description ?? null) && { description }),
    ...(stopOnFailure !== (base.stopOnFailure ?? true) && { stopOnFailure }),
    ...(!areSame(variables, base.variables ?? {}) && { variables: copyOf(variables) }),
    ...(!areSame(data, base.data ?? []) && { data: copyOf(data) }),
  }
  return Object.keys(changes).length > 0 ? [{ op: 'setMeta', ...changes }] : []
}

/** Fails for an operation on a step that the plan does not hold. */
export function applyScenarioPlanOps(
  base: ScenarioDefinition,
  ops: readonly ScenarioPlanOp[],
  t: Translate,
  makeId: () => string = newStepId,
): ScenarioDefinition {
  const plan = copyOf(base)
  const { steps } = plan
  // Looked up anew for each operation, because earlier ones shift the positions.
  const positionOf = (id: string): number => {
    const position = steps.findIndex((step) => step.id === id)
    if (position < 0) throw new Error(t('aiChat.scenarioFlow.unknownStepId', { id }))
    return position
  }
  const insert = (step: ScenarioStep, { afterStepId }: Place) => {
    // Undefined and null differ here: without `afterStepId` the step goes to the end, with null to
    // the front.
    const position =
      afterStepId === undefined ? steps.length : afterStepId === null ? 0 : positionOf(afterStepId) + 1
    steps.splice(position, 0, step)
  }
  for (const op of ops) {
    switch (op.op) {
      case 'setMeta': {
        const { op: _, data, ...changes } = copyOf(op)
        Object.assign(plan, changes)
        // An empty list removes the rows, whereas an operation without `data` leaves them as they
        // are.
        if (data?.length) plan.data = data
        else if (data) delete plan.data
        break
      }
      case 'addStep':
        // An id that is missing or empty is replaced by a new one; a given one is kept, so that
        // later operations can refer to it.
        insert({ ...copyOf(op.step), id: op.step.id || makeId() }, op)
        break
      case 'updateStep':
        // The id of the operation wins over one inside the new step, so an update can't change
        // which step this is.
        steps[positionOf(op.stepId)] = { ...copyOf(op.step), id: op.stepId }
        break
      case 'removeStep':
        steps.splice(positionOf(op.stepId), 1)
        break
      case 'moveStep':
        // The step is taken out before the place is looked up, so the position found fits the
        // shortened list. A step can't be placed after itself: its id is no longer found, and this
        // throws.
        insert(steps.splice(positionOf(op.stepId), 1)[0]!, op)
        break
    }
  }
  return plan
}

/** The current plan with everything that a model has changed in it, each step known by the id that it had. */
export function mergeScenarioPlan(
  base: KnownPlan,
  incoming: ScenarioDefinition,
  t: Translate,
  makeId: () => string = newStepId,
): { plan: KnownPlan; ops: ScenarioPlanOp[] } {
  // The ids must be assigned first. Without them the difference would see each incoming step as
  // new and each known one as removed.
  const ops = diffScenarioPlans(base, assignPlanStepIds(base, incoming, makeId))
  return { plan: applyScenarioPlanOps(base, ops, t, makeId) as KnownPlan, ops }
}
