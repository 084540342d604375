/*
 * Checks `dump` against exact texts for single styles and options, then against `load` for
 * generated texts. The exact cases pin the layout; the round trip shows that no choice of style
 * changes a value.
 */
import { expect, test } from 'vitest'
import { load } from './read'
import { extendedSchema } from './tag-types'
import { dump } from './write'

// The first row holds strings that would read as another type if they were plain, so each needs
// quotes.
test.each([
  [
    ['yes', 'true', 'null', '12', '0x1F', '2025-01-01'],
    "- 'yes'\n- 'true'\n- 'null'\n- '12'\n- '0x1F'\n- '2025-01-01'\n",
  ],
  [{ a: [{ b: 1, c: [] }, ['x']], d: {} }, 'a:\n  - b: 1\n    c: []\n  - - x\nd: {}\n'],
  ['plain', 'plain\n'],
  [['a\nb', 'a\nb\n', 'a\n\n'], '- |-\n  a\n  b\n- |\n  a\n  b\n- |+\n  a\n\n'],
  [['   ', 'a\tb\nc', 'a: b', "it's: so"], `- "   "\n- "a\\tb\\nc"\n- 'a: b'\n- 'it''s: so'\n`],
  [new Set(['a']), '!!set\na: null\n'],
])('writes %j', (value, text) => expect(dump(value)).toBe(text))

// The text has 149 characters, so at the default width of 80 it has to fold.
test('long lines fold unless the width is -1', () => {
  const words = 'word '.repeat(30).trim()
  const folded = dump({ words })
  expect(folded.split('\n').every((line) => line.length <= 80)).toBe(true)
  expect(load(folded)).toEqual({ words })
  expect(dump({ words }, { lineWidth: -1 })).toBe(`words: ${words}\n`)
})

// The rows share one value. Without a space after the colon the keys need quotes, since `b:x`
// would read as one plain text.
test.each([
  [{ forceQuotes: true }, 'b: \'x\'\na:\n  - 1\n  - "l\\nm"\n'],
  [{ flowLevel: 0 }, '{b: x, a: [1, "l\\nm"]}\n'],
  [{ flowLevel: 0, flowSkipColonSpace: true, flowSkipCommaSpace: true }, '{"b":x,"a":[1,"l\\nm"]}\n'],
  [{ sortKeys: true }, 'a:\n  - 1\n  - |-\n    l\n    m\nb: x\n'],
  [{ seqNoIndent: true, indent: 4 }, 'b: x\na:\n- 1\n- |-\n    l\n    m\n'],
])('options %j', (options, text) => expect(dump({ b: 'x', a: [1, 'l\nm'] }, options)).toBe(text))

test('an object that is met twice gets an anchor', () => {
  const shared = { x: 1 }
  const loop: unknown[] = [shared, shared]
  expect(dump(loop)).toBe('- &ref_0\n  x: 1\n- *ref_0\n')
  expect(dump(loop, { noRefs: true })).toBe('- x: 1\n- x: 1\n')
  // Now the list holds itself. An anchor can express that, but writing it out in full would never
  // end.
  loop.push(loop)
  expect(dump(loop)).toContain('&ref_')
  expect(() => dump(loop, { noRefs: true })).toThrow('contains itself')
})

// With `skipInvalid` the undefined item vanishes and the list gets shorter; no null takes its
// place.
test('what has no form in YAML fails or is left out', () => {
  const value = { a: 1, b: () => 1, c: [undefined, 2] }
  expect(() => dump(value)).toThrow('function')
  expect(dump(value, { skipInvalid: true })).toBe('a: 1\nc:\n  - 2\n')
  expect(dump(undefined, { skipInvalid: true })).toBe('')
})

test('every text reads back, in every place and with every option', () => {
  const pieces = [
    'a',
    'b c',
    ' ',
    '  ',
    '\n',
    '\n\n',
    '\t',
    ':',
    ': ',
    '#',
    ' #',
    '- ',
    "'",
    '"',
    '\\',
    '{',
    ',',
    '|',
    '---',
    '...',
    '~',
    '1',
    '0x',
    'é',
    '\u2028',
    '\x07',
    '😀',
    '\ud800',
  ]
  // The fixed seed yields the same texts on every run, so a failure can be repeated.
  let seed = 11
  const random = (limit: number) => {
    seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff
    // The lowest bits of such a generator repeat after few steps, so they are shifted out.
    return (seed >> 8) % limit
  }
  const text = () => Array.from({ length: random(9) }, () => pieces[random(pieces.length)]).join('')
  for (let round = 0; round < 10_000; round++) {
    const value = { [text()]: text(), list: [text(), [text()], { [text()]: text() }] }
    // Width 5 forces folding almost everywhere, and `flowLevel` 1 puts the list in brackets below
    // a block mapping.
    const options = {
      lineWidth: [80, 5, -1][random(3)],
      flowLevel: [-1, -1, 1][random(3)],
      indent: 2 + random(3),
    }
    const written = dump(value, options)
    expect(load(written, { schema: extendedSchema }), written).toEqual(value)
    // The same text once more as the root, with no key or dash before it.
    expect(load(dump(value.list[0], options), { schema: extendedSchema })).toBe(value.list[0])
  }
})
