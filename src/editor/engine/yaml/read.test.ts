/*
 * Pins down what `load` returns for small texts, how the extended schema differs, and how it
 * fails: with a reason and a place counted from 0. The last test feeds it generated texts and
 * accepts no error other than a `YamlError`.
 */
import { expect, test } from 'vitest'
import { load } from './read'
import { extendedSchema } from './tag-types'
import { YamlError } from './yaml-error'

// In the row of numbers a plain `0b11` stays a text while `!!int 0b11` gives 3, because a written
// tag asks its type directly instead of guessing from the text.
test.each([
  ['nested blocks', 'a:\n- x\n- y: 1\n  z:\n    - - 2\n', { a: ['x', { y: 1, z: [[2]] }] }],
  ['brackets', '{a: [1, b: 2, c], "d":e, f}', { a: [1, { b: 2 }, 'c'], d: 'e', f: null }],
  ['JSON', '{"a": [1.5, null, true, "\\u0041"]}', { a: [1.5, null, true, 'A'] }],
  ['numbers', '[0x1F, 0o17, 0b11, !!int 0b11, -3, 1e3]', [31, 15, '0b11', 3, -3, 1000]],
  ['words that YAML 1.1 took for others', '[yes, on, True, FALSE, ~]', ['yes', 'on', true, false, null]],
  ['a literal text without a last line break', 'a: |\n  x', { a: 'x\n' }],
  ['a stripped text', 'a: |-\n  x\n\nb: |+\n  y\n\n', { a: 'x', b: 'y\n\n' }],
  ['a folded text', '>\n  a\n  b\n\n  c\n   d\n', 'a b\nc\n d\n'],
  [
    'quoted texts over several lines',
    "a: \"x \\\n  y\n\n  z\"\nb: 'it''s\n  so'",
    { a: 'x y\nz', b: "it's so" },
  ],
  ['anchors', 'a: &x {b: 1}\nc: *x\n&k d: *k', { a: { b: 1 }, c: { b: 1 }, d: 'd' }],
  ['a merge key as an ordinary one', 'a: &x {b: 1}\nc: {<<: *x}', { a: { b: 1 }, c: { '<<': { b: 1 } } }],
  ['explicit keys', '? a\n: - b\n? c\n', { a: ['b'], c: null }],
  ['comments', '# a: 1\nb: x#y # z\n#c: 2', { b: 'x#y' }],
  ['line ends of all kinds', 'a: 1\r\nb: |\r\n  x\r\n  y\rc: 2', { a: 1, b: 'x\ny\n', c: 2 }],
])('reads %s', (_, text, value) => expect(load(text)).toEqual(value))

test('a key named __proto__ is a key like any other', () => {
  // Compared as entries, because a plain assignment to `__proto__` would set the prototype and
  // leave no key of its own to find.
  expect(Object.entries(load('__proto__: {polluted: 1}') as object)).toEqual([['__proto__', { polluted: 1 }]])
})

test('the extended schema merges and knows what YAML 1.1 readers see', () => {
  // `*a` comes first in the list, so `j` is 1 and not 2, and the mapping's own `i: 0` beats the
  // merged 1.
  const text = 'a: &a {i: 1, j: 1}\nb: &b {j: 2, k: 2}\nc: {<<: [*a, *b], i: 0}\nd: off\ne: 2001-02-03'
  expect(load(text, { schema: extendedSchema })).toMatchObject({
    c: { i: 0, j: 1, k: 2 },
    d: false,
    e: new Date('2001-02-03'),
  })
  // Two keys are copied, `j` and `k`, and the second exceeds the limit of 1.
  expect(() => load(text, { schema: extendedSchema, maxTotalMergeKeys: 1 })).toThrow('maxTotalMergeKeys')
})

test('nesting has a limit', () => {
  const nested = (depth: number) => '['.repeat(depth) + ']'.repeat(depth)
  // 99 lists and the number inside make 100 nodes within each other, which is just allowed.
  expect(load(`${'['.repeat(99)}1${']'.repeat(99)}`)).toBeInstanceOf(Array)
  expect(() => load(nested(101))).toThrow('nesting exceeded maxDepth (100)')
  // Lists opened on a single line count too, and so deep a text must meet the limit rather than a
  // stack overflow.
  expect(() => load('- '.repeat(100_000))).toThrow('nesting exceeded maxDepth (100)')
})

// An unclosed quote is reported where it opens, column 3 in the row with `"x`, but an unclosed
// bracket at the end of the text, column 8.
test.each([
  ['a:\n\t- b', 'tab characters must not be used in indentation', 1, 0],
  ['a: {}\n b: 2', 'bad indentation of a mapping entry', 1, 1],
  ['a: b: c', 'bad indentation of a mapping entry', 0, 4],
  ['a: 1\nfoo\nb: 2', 'can not read a block mapping entry; a multiline key may not be an implicit key', 1, 0],
  ['a: [1, 2', 'unexpected end of the stream within a flow collection', 0, 8],
  ['[1 [2]]', 'missed comma between flow collection entries', 0, 3],
  ['a: "x', 'unexpected end of the stream within a double quoted scalar', 0, 3],
  ['a: "\\q"', 'unknown escape sequence', 0, 4],
  ["a: 'x\x01'", 'expected valid JSON character', 0, 5],
  ['a: 1\nb: 2\na: 3', 'duplicated mapping key "a"', 2, 0],
  ['a: !%ff b', 'the tag holds characters that a tag cannot contain', 0, 3],
  ['a: *b', 'unidentified alias "b"', 0, 3],
  ['a: 1\n---\nb: 2', 'expected a single document in the stream, but found more', 2, 0],
])('%j fails with its place', (text, reason, line, column) => {
  expect(() => load(text)).toThrow(expect.objectContaining({ reason, mark: { line, column } }))
})

test('any text ends in a value or a YAML error', () => {
  const pieces = [
    'a: ',
    '- ',
    '? ',
    ': ',
    '\n',
    '\n  ',
    '"',
    "'",
    '{',
    ']',
    ',',
    '#',
    '|',
    '>',
    '&x ',
    '*x',
    '!',
    '%',
    '\t',
    '\0',
  ]
  // A fixed seed yields the same texts in each run, so a failure can be repeated.
  let seed = 7
  for (let round = 0; round < 20_000; round++) {
    let text = ''
    for (let length = round % 16; length > 0; length--) {
      // `Math.imul` keeps the product within 32 bits, and the mask clears the sign, so the index
      // below cannot be negative. The low bits of such a generator repeat soon, hence the shift.
      seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff
      text += pieces[(seed >> 8) % pieces.length]
    }
    try {
      load(text)
    } catch (error) {
      expect(error, JSON.stringify(text)).toBeInstanceOf(YamlError)
    }
  }
})
