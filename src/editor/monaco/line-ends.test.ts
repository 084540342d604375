/*
 * Runs changeWithin on texts that mix line ends or begin with a byte-order mark, and compares the
 * whole outcome.
 */
import { expect, test } from 'vitest'
import { changeWithin } from './line-ends'

const range = (startLineNumber: number, startColumn: number, endLineNumber: number, endColumn: number) => ({
  startLineNumber,
  startColumn,
  endLineNumber,
  endColumn,
})

test.each([
  [
    'mixed line ends',
    'a: 1\r\nb: 2\nc: 3\r\n',
    [{ range: range(2, 4, 2, 5), text: '20' }],
    'a: 1\r\nb: 20\nc: 3\r\n',
  ],
  ['a lone carriage return', 'a\rb\nc', [{ range: range(3, 1, 3, 2), text: 'd' }], 'a\rb\nd'],
  ['a byte-order mark', '\uFEFFa: 1\n', [{ range: range(1, 1, 1, 2), text: 'b' }], '\uFEFFb: 1\n'],
  [
    'several cursors, last change first',
    'a\r\nb\nc',
    [
      { range: range(2, 2, 3, 2), text: '' },
      { range: range(1, 1, 1, 1), text: 'x\n' },
    ],
    'x\r\na\r\nb',
  ],
])('an edit keeps %s', (_, before, changes, after) => {
  expect(changeWithin(before, changes)).toBe(after)
})
