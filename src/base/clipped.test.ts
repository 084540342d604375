/*
 * Runs the cuts on texts at and over their limit, on blank or non-text values, and on an emoji
 * that straddles the cut.
 */
import { expect, test } from 'vitest'
import { clipped, clippedLine, clippedValue, cutOff, startOf } from './clipped'

test('each cut says in its own way that there was more', () => {
  expect([
    startOf('abcdef', 4),
    clipped('abcdef', 4),
    cutOff('abcdef', 4),
    cutOff('abcdef', 4, '[more]'),
  ]).toEqual(['abcd', 'abc…', 'abcd…', 'abcd[more]'])
  for (const cut of [startOf, clipped, cutOff, clippedValue, clippedLine]) expect(cut('abcd', 4)).toBe('abcd')
})

test('a value from outside is trimmed first, and blank ones are none', () => {
  expect([clippedValue('  abcd ', 4), clippedValue(' \n', 4), clippedValue(12, 4)]).toEqual([
    'abcd',
    undefined,
    undefined,
  ])
  expect([clippedLine(' a\n\t b ', 4), clippedLine('', 4), clippedLine(null, 4)]).toEqual([
    'a b',
    undefined,
    undefined,
  ])
})

test('no cut leaves half a character', () => {
  // The emoji takes two units, so a cut after 3 would keep its first half; `clipped` with 4 also
  // cuts there, as "…" takes one place.
  expect([startOf('ab😀', 3), clipped('ab😀cd', 4), cutOff('ab😀', 3)]).toEqual(['ab', 'ab…', 'ab…'])
})
