/*
 * Each text ends with a freshly typed dash; the tests check the column `newItemIndent` sends it
 * to, or undefined where it may stay.
 */
import { expect, test } from 'vitest'
import { newItemIndent } from './new-item'

test.each([
  ['a reference', 'a:\n  - $ref: b\n    - ', 2],
  ['the members of an item', 'a:\n  - b: 1\n    c: 2\n\n    # d\n    - ', 2],
  ['what a member holds', 'a:\n  - b: 1\n    c:\n      d: 1\n      - ', 2],
  ['a member that holds more', 'a:\n- b:\n    c: 1\n  - ', 0],
  ['an item of an inner list', 'a:\n  - b:\n      - c: 1\n        - ', 6],
  ['a key that has no value yet', 'a:\n  - b:\n    - ', undefined],
  ['a list at the column of its key', 'a:\n  - b:\n    - 1\n    - ', undefined],
  ['an item', 'a:\n  - b: 1\n  - ', undefined],
  ['members outside of a list', 'a:\n  b: 1\n  - ', undefined],
  ['a list that has ended', 'a:\n  b:\n    - c: 1\n  d: 1\n  - ', undefined],
  ['a block text', '- a: |\n    b: 1\n    - ', undefined],
])('a dash typed below %s', (_, text, indent) => {
  // Lines count from 1 here, so `lines.length` names the last line, the one with the dash, and the
  // stub subtracts one.
  const lines = text.split('\n')
  expect(newItemIndent({ getLineContent: (line) => lines[line - 1]! }, lines.length)).toBe(indent)
})
