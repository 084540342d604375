/*
 * Checks which characters are shown by their code and which of them turn the direction of the
 * text.
 */
import { expect, test } from 'vitest'
import { turnsDirection, visiblePieces } from './hidden-characters'

// A joiner is shown behind a Latin letter, as in the third row, but stays part of Persian words
// and joined emoji in the last.
test.each([
  ['if (isAdmin) {', false, 'if (isAdmin) {'],
  [
    'access = "user\u202e \u2066// check\u2069 \u2066"',
    true,
    'access = "user[U+202E] [U+2066]// check[U+2069] [U+2066]"',
  ],
  ['pass\u200bword = user\u200dname\0', false, 'pass[U+200B]word = user[U+200D]name[U+0000]'],
  ['می‌خواهم 👩‍💻 é\t', false, 'می‌خواهم 👩‍💻 é\t'],
])('%j', (text, turns, shown) => {
  const pieces = visiblePieces(text).map((piece) => (typeof piece === 'string' ? piece : `[${piece.code}]`))
  expect([turnsDirection(text), pieces.join('')]).toEqual([turns, shown])
})
