/*
 * Checks how far smart Enter indents a new line, and where a line ends for someone writing inside
 * closed brackets or quotes. Each text carries its cursor as a `|`, which is cut out before the
 * call and turned into positions counted from 1. An expected `undefined` means that Enter is left
 * to the editor.
 */
import { expect, test } from 'vitest'
import { endForWriter, smartEnterIndent } from './smart-enter'

test.each([
  ['a key without value', 'a:\n  b:|', 4],
  ['a key with a value', 'a:\n  b: 1|', 2],
  ['a key of a block text', 'a: >-|', 2],
  ['an anchor', 'a: &a|', 2],
  ['an item with a member', '  - b: 1|', 4],
  ['an item with an open member', '  - b:|', 6],
  ['an item with a block text', '- b: |-|', 4],
  ['a dash', '  -|', 4],
  ['a plain item', '  - b|', 2],
  ['blanks behind the cursor', 'a:|  ', 2],
  ['a key in a block text', 'a: |\n  b:|', 2],
  ['a key behind a block text', '- a: |\n    x\n  b:|', 4],
  ['an open bracket', 'a: {|', undefined],
  ['a comment', '  # a:|', undefined],
  ['a blank line', '  |', undefined],
  ['the middle of a line', 'a:| 1', undefined],
])('behind %s', (_, text, indent) => {
  // The last `|` is the cursor, as earlier ones may be block text headers.
  const end = text.lastIndexOf('|')
  const lines = (text.slice(0, end) + text.slice(end + 1)).split('\n')
  const line = text.slice(0, end).split('\n').length
  // On the first line `lastIndexOf` gives -1, so a cursor at index 2 becomes column 3.
  const column = end - text.lastIndexOf('\n', end)
  expect(smartEnterIndent({ getLineContent: (number) => lines[number - 1]! }, { line, column })).toBe(indent)
})

test.each([
  ['tags: [a|]', 'tags: [a]|'],
  ["- 'a|'", "- 'a'|"],
  ['a: [{ b: "c|"}]', 'a: [{ b: "c"}]|'],
  ['a: [b,|]', 'a: [b,|]'],
  ['a: {|}', 'a: {|}'],
  ['a: [b|, c]', 'a: [b|, c]'],
  ['a: see (b) [c|]', 'a: see (b) [c|]'],
])('whoever writes at %j is done at %j', (text, expected) => {
  const raw = text.replace('|', '')
  const end = endForWriter(raw, text.indexOf('|') + 1)
  expect(`${raw.slice(0, end - 1)}|${raw.slice(end - 1)}`).toBe(expected)
})
