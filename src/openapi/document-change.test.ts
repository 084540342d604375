/*
 * Checks that a change computed from two documents rebuilds the second from the first. Random
 * pairs cover the result, and a fixed pair covers what must stay shared and out of the change.
 */
import { expect, test } from 'vitest'
import { randomSequence } from '../base/test/random-sequence'
import { applyChange, compareDocuments } from './document-change'

const next = randomSequence(2027)
const below = (end: number) => Math.floor(next() * end)
/**
 * "10" is a key that objects list before other names, and "toString" is inherited by every plain
 * object, so it must not pass for a member that was there before.
 */
const names = ['a', 'b', '10', 'toString', 'x y']
function randomValue(depth: number): unknown {
  // At depth 0 only the three plain values can be drawn, which ends the recursion.
  const kind = depth > 0 ? below(5) : below(3)
  if (kind < 3) return [1, 'a', null][kind]
  const items = Array.from({ length: below(4) }, () => randomValue(depth - 1))
  return kind === 3 ? items : Object.fromEntries(items.map((item) => [names[below(names.length)], item]))
}

test('what a change makes of one document is the other, with all members in their order', () => {
  for (let round = 0; round < 2000; round++) {
    const [before, after] = [randomValue(4), randomValue(4)]
    // As it travels.
    const change = JSON.parse(JSON.stringify(compareDocuments(before, after)))
    // Compared as text because `toEqual` would overlook a different order of members.
    expect(JSON.stringify(applyChange(before, change))).toBe(JSON.stringify(after))
  }
})

test('what has not changed is the same object, and does not travel', () => {
  const before = { paths: { '/a': { get: {} }, '/b': { get: {} } }, tags: [{ name: 'x' }] }
  const after = structuredClone(before)
  expect(compareDocuments(before, after)).toBeNull()
  after.paths['/b'].get = { summary: 'New' }
  const change = compareDocuments(before, after)
  expect(JSON.stringify(change)).not.toContain('"x"')
  const changed = applyChange(before, change) as typeof before
  expect(changed.tags).toBe(before.tags)
  expect(changed.paths['/a']).toBe(before.paths['/a'])
})
