/*
 * Compares the whole list of keys found in a text, so a key wrongly read out of a quoted,
 * bracketed or block text fails a case as surely as a missing one.
 */
import { expect, test } from 'vitest'
import { YamlLineModel } from './line-model'

/**
 * The column is that of the key and not of the dash: `- b: 1` gives column 3.
 */
const keysOf = (text: string) =>
  YamlLineModel.of(text).nodes.map(({ path, line, column }) => `${line}:${column} ${path.join('/')}`)

test.each([
  ['a list at the column of its key', 'a:\n- b: 1\n- c: 2\nd:', ['1:1 a', '2:3 a/0/b', '3:3 a/1/c', '4:1 d']],
  [
    'further members of an item',
    '- name: x\n  v:\n    w: 1\n-\n  z: 2',
    ['1:3 0/name', '2:3 0/v', '3:5 0/v/w', '5:3 1/z'],
  ],
  ['no keys in a block text', 'a: |\n  b: 1\n\n  c: 2\nd: 3', ['1:1 a', '5:1 d']],
  [
    'the member after an item that starts with a block text',
    '- a: >-\n    b: 1\n  c: 2',
    ['1:3 0/a', '3:3 0/c'],
  ],
  ['quotes and comments', `'a: b': "x # y"\n# c: 1\nd: it's # e: 2`, ['1:1 a: b', '3:1 d']],
  ['no keys between brackets', 'a: {\n  b: [1],\n  c: 2 }\nd:\n  - { e: 3 }', ['1:1 a', '4:1 d']],
  [
    'the keys below a bracket that is still open',
    'a:\n  b: {\n    c: 1\n  d: 2',
    ['1:1 a', '2:3 a/b', '4:3 a/d'],
  ],
  [
    'no keys in a text in quotes',
    `a: "x: \\"\n  b: 1 \\\n  c: 2" # "\nd:\n  - 'it''s\n    e: 3'\n  - f: 4`,
    ['1:1 a', '4:1 d', '7:5 d/1/f'],
  ],
  ['any line end', 'a:\r\n  b: 1\r  c: 2', ['1:1 a', '2:3 a/b', '3:3 a/c']],
  ['a document that is half typed', 'a:\n  b\n  c: "\nd: [', ['1:1 a', '3:3 a/c', '4:1 d']],
])('knows %s', (_, text, keys) => expect(keysOf(text)).toEqual(keys))

// Position 0 and key "0" are different segments, so the lookup with the string finds nothing
// although the list has an item with `c`.
test('the first of two equal keys counts', () => {
  const model = YamlLineModel.of('a: 1\na: 2\nb:\n  - c: 1')
  expect(model.findNode(['a'])).toMatchObject({ line: 1 })
  expect(model.findNode(['b', '0', 'c'])).toBeUndefined()
})
