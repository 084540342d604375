/*
 * Runs placeAmong over a table: the orders as listed, the index of the moved sibling and the
 * orders expected back.
 */
import { expect, test } from 'vitest'
import { placeAmong } from './place-among'

const none = undefined
// Moving index 2 of [0, 1, 5, 2, 3] drops the 5; the floored middle of 1 and 2 is 1, so 1.5 is
// taken.
test.each<[string, (number | undefined)[], number, (number | undefined)[]]>([
  ['the first of some without a place', [none, none, none], 0, [0, none, none]],
  ['between two without a place', [none, none, none, none], 1, [0, 10, none, none]],
  ['between two with room', [10, none, 20, none], 1, [10, 15, 20, none]],
  ['between two of earlier times', [0, 1, 5, 2, 3], 2, [0, 1, 1.5, 2, 3]],
  ['above all', [40, 0, 10], 0, [-10, 0, 10]],
  ['below all that have a place', [0, 10, 5], 2, [0, 10, 20]],
  ['between two of the same place', [4, none, 4], 1, [4, 14, 24]],
])('%s: only what needs a number gets one', (_, orders, moved, expected) => {
  expect(placeAmong(orders, moved)).toEqual(expected)
})
