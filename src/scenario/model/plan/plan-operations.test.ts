/*
 * Checks that steps keep their ids across a new version of a plan, that the operations found
 * between two plans rebuild the second from the first, and that merging keeps what belongs to the
 * user. Plans are made from short strings, one letter for each step, so that an order such as
 * "CAB" can be read directly.
 */
import { expect, test } from 'vitest'
import { i18n } from '../../../locales/i18n'
import { applyScenarioPlanOps, diffScenarioPlans, mergeScenarioPlan } from './plan-operations'
import type { ScenarioDefinition } from './scenario-plan'
import { assignPlanStepIds, type KnownPlan } from './step-ids'

/**
 * The real translations are used because the last test compares the text of an error.
 */
const { t } = i18n

/** Steps by their names, each with its name as id. */
const plan = (names: string, others: Partial<ScenarioDefinition> = {}): KnownPlan => ({
  name: 'Plan',
  ...others,
  steps: [...names].map((id) => ({ id, ref: `GET /${id}` })),
})
const calling = (...refs: string[]): ScenarioDefinition => ({
  name: 'Plan',
  steps: refs.map((ref) => ({ ref })),
})
/**
 * Replaces the default maker of ids with a predictable one: new1, new2 and so on, starting afresh
 * with each counter.
 */
const counter = () => {
  let count = 0
  return () => `new${++count}`
}

test('a step keeps the id of the nearest one that called the same operation', () => {
  const known: KnownPlan = {
    name: 'Plan',
    steps: ['GET /x', 'GET /a', 'GET /y', 'GET /a'].map((ref, index) => ({ id: `${index}`, ref })),
  }
  const ids = (next: ScenarioDefinition) =>
    assignPlanStepIds(known, next, counter()).steps.map(({ id }) => id)
  // The third step lies as far from the old position 1 as from 3, and the earlier one wins. The
  // method's case makes no difference.
  expect(ids(calling('GET /b', 'GET /c', 'get /a'))).toEqual(['new1', 'new2', '1'])
  // An old id is given out once: with both known calls taken, the third step gets a new id.
  expect(ids(calling('GET /a', 'GET /a', 'GET /a'))).toEqual(['1', '3', 'new1'])
})

test.each([
  ['ABC', 'ABC', []],
  ['ABC', 'CAB', [{ op: 'moveStep', stepId: 'C', afterStepId: null }]],
  [
    'ABC',
    'CBA',
    [
      { op: 'moveStep', stepId: 'C', afterStepId: null },
      { op: 'moveStep', stepId: 'B', afterStepId: 'C' },
    ],
  ],
  ['AB', 'AXB', [{ op: 'addStep', step: { id: 'X', ref: 'GET /X' }, afterStepId: 'A' }]],
])('from %s to %s', (before, after, expected) => {
  const ops = diffScenarioPlans(plan(before), plan(after))
  expect(ops).toEqual(expected)
  // Applying has to undo the difference completely, so each row of the table tests both directions
  // of the pair.
  expect(applyScenarioPlanOps(plan(before), ops, t)).toEqual(plan(after))
})

test('a refined plan takes over all but the number of runs and a description that it lacks', () => {
  const base = plan('AB', {
    description: 'Old',
    iterations: 3,
    stopOnFailure: false,
    variables: { a: '1', b: '2' },
    data: [{ c: '1' }],
  })
  // Steps without ids, as a model sends them. The variables have the same values in another order,
  // and `stopOnFailure` and `data` are absent.
  const incoming = { ...calling('GET /B', 'POST /new'), iterations: 9, variables: { b: '2', a: '1' } }
  const merged = mergeScenarioPlan(base, incoming, t, counter())
  // The absent `stopOnFailure` counts as true and the absent rows are removed, while 3 runs stay
  // in spite of the 9 that came in.
  expect(merged.plan).toEqual({
    name: 'Plan',
    description: 'Old',
    iterations: 3,
    stopOnFailure: true,
    variables: { b: '2', a: '1' },
    steps: [
      { id: 'B', ref: 'GET /B' },
      { id: 'new1', ref: 'POST /new' },
    ],
  })
  // No move is needed: A, B becomes A, B, new1 by the addition, and removing A leaves the wanted
  // order.
  expect(merged.ops.map(({ op }) => op)).toEqual(['setMeta', 'addStep', 'removeStep'])
  const lost = () => applyScenarioPlanOps(base, [{ op: 'removeStep', stepId: 'Z' }], t)
  expect(lost).toThrow('Scenario patch references unknown step id "Z".')
})
