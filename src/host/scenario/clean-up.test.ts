/*
 * Feeds `CleanUp` with answered steps and then asks which deletions it would allow. Only variables
 * extracted from a successful POST count as made by the run.
 */
import { expect, test } from 'vitest'
import type { ScenarioStep } from '../../scenario/model/plan/scenario-plan'
import { CleanUp } from './clean-up'

const remove = (id: string, path = '/pets/{id}'): ScenarioStep => ({
  ref: `DELETE ${path}`,
  request: { values: { path: { id, shop: '{{shop}}' } } },
})
/**
 * Each name gets the same value, since only the names of the extracted variables matter to
 * `CleanUp`.
 */
const answered = (status: number, ...names: string[]) =>
  ({
    response: { status },
    extracted: Object.fromEntries(names.map((name) => [name, '7'])),
  }) as unknown as Parameters<CleanUp['note']>[1]

test('a run that has failed deletes once what it has made, and nothing that was there', () => {
  const run = new CleanUp()
  run.note({ ref: 'POST /pets' }, answered(201, 'pet'))
  run.note({ ref: 'POST /pets' }, answered(409, 'taken'))
  run.note({ ref: 'GET /shops' }, answered(200, 'shop'))
  // A step without an answer has made nothing, and noting it must not throw.
  run.note({ ref: 'POST /pets' }, { response: undefined } as never)

  const mine = remove('{{pet}}')
  const isFor = (step: ScenarioStep) => run.isFor(step)
  expect(isFor(mine)).toBe(true)
  expect(isFor(remove('{{pet}}', '/shops/{shop}/pets/{id}')), 'in a shop of others').toBe(true)
  // The last parameter of the path decides. Here that is `shop`, filled from `{{shop}}`, which
  // came from a GET.
  expect(isFor(remove('{{pet}}', '/pets/{id}/shops/{shop}')), 'a shop of others').toBe(false)
  // A mixed value fails because each of its variables must be ours, and a bare `7` because it
  // names no variable, though `pet` holds just that.
  for (const id of ['{{taken}}', '{{shop}}', '{{shop}}-{{pet}}', '7'])
    expect(isFor(remove(id)), id).toBe(false)
  expect(isFor({ ...mine, ref: 'PUT /pets/{id}' }), 'it only deletes').toBe(false)
  run.note(mine, answered(204))
  expect(isFor(mine), 'once').toBe(false)
})
