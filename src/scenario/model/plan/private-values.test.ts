/*
 * Checks on one row of harmless cells and one of private ones that `shownRow` hides exactly the
 * private cells and that `privateCells` collects the same ones.
 */
import { expect, test } from 'vitest'
import { removed } from '../../../openapi/secrets/stand-in'
import { privateCells, shownRow } from './private-values'

test('of test data a model sees what each column holds, and nobody in it', () => {
  // Both dates consist of digits and separators like a phone number, and have to stay visible all
  // the same. The empty note stays too, as there is nothing in it to hide.
  const open = { city: 'Berlin', count: '12', status: 'paid', note: '', date: '2026-01-31', due: '31.1.2026' }
  // "x" is hidden for its column's name alone, the phone and account numbers for their form under
  // names that tell nothing.
  const people = {
    firstName: 'Ann',
    'E-Mail': 'x',
    // Whatever the column is called.
    contact2: 'ann@example.org',
    reachedAt: '+49 (170) 123 45-67',
    refund: 'DE89370400440532013000',
    token: 'q7Rt9vBx',
  }
  const row = { ...open, ...people }
  expect(shownRow(row)).toEqual({
    ...open,
    ...Object.fromEntries(Object.keys(people).map((name) => [name, removed])),
  })
  // The cells come back unchanged, in the order of their columns, and the second row adds none.
  expect(privateCells([row, open])).toEqual(Object.values(people))
})
