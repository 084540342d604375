/*
 * Checks what each cut leaves of a text, which values count as no text, and that a surrogate pair
 * is never split.
 */
import { expect, test } from 'vitest'
import { clip, clipLine, clipValue, cutOff, startOf } from './cut-text'

test('each cut says in its own way that there was more', () => {
  expect([
    startOf('abcdef', 4),
    clip('abcdef', 4),
    cutOff('abcdef', 4),
    cutOff('abcdef', 4, '[more]'),
  ]).toEqual(['abcd', 'abc…', 'abcd…', 'abcd[more]'])
  // The limit itself still fits: only a longer text is cut and marked.
  for (const cut of [startOf, clip, cutOff, clipValue, clipLine]) expect(cut('abcd', 4)).toBe('abcd')
})

test('a value from outside is trimmed first, and blank ones are none', () => {
  expect([clipValue('  abcd ', 4), clipValue(' \n', 4), clipValue(12, 4)]).toEqual([
    'abcd',
    undefined,
    undefined,
  ])
  // Each run of blanks becomes one space before the trim, so the first text shrinks to three
  // characters and passes the limit of 4 uncut.
  expect([clipLine(' a\n\t b ', 4), clipLine('', 4), clipLine(null, 4)]).toEqual([
    'a b',
    undefined,
    undefined,
  ])
})

test('no cut leaves half a character', () => {
  expect([startOf('ab😀', 3), clip('ab😀cd', 4), cutOff('ab😀', 3)]).toEqual(['ab', 'ab…', 'ab…'])
})
