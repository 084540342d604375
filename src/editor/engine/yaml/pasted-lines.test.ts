/*
 * Checks how pasted lines are shifted to the cursor's column and how tabs in the indentation turn
 * into spaces.
 */
import { expect, test } from 'vitest'
import { indentPasted, withoutTabs } from './pasted-lines'

test.each([
  ['whole lines', '    get:\n      a: 1\n\n    put:\n', '  get:\n    a: 1\n\n  put:\n'],
  [
    'lines copied from behind their indentation',
    'get:\n      a: 1\n    put:\n',
    '  get:\n    a: 1\n  put:\n',
  ],
  ['an item', '- a: 1\n        b: 2\n', '  - a: 1\n    b: 2\n'],
  ['a text for a description', 'What it does:\n- first\n- second', '  What it does:\n  - first\n  - second'],
  ['what ends further out', '      a: 1\n  b: 2', '  a: 1\nb: 2'],
  ['a single line', '  a: 1\n', '    a: 1\n'],
])('%s move behind the cursor as a block', (_, copied, pasted) => {
  // The two spaces before the cursor are in the document already and `indentPasted` doesn't add
  // them, so they are put in front here.
  expect(`  ${indentPasted(copied, 2)}`).toBe(pasted)
})

test('tabs that indent become levels; others stay', () => {
  expect(withoutTabs('a:\n\tb:\n\t\tc: 1\t2')).toBe('a:\n  b:\n    c: 1\t2')
})
