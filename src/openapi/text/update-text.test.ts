/*
 * Tests updateText with random and with fixed input. The random part builds a value, writes it in
 * some YAML or JSON style, edits the parsed value and wants the updated text to parse to the
 * edited one. The fixed cases compare the exact text, so that comments, line breaks and spellings
 * around a change stay; the last test compares parsed values again.
 */
import { dump } from 'js-yaml'
import { expect, test } from 'vitest'
import { randomSequence } from '../../base/test/random-sequence'
import { parseYaml } from '../parse-spec'
import { noteDigits } from './long-numbers'
import { updateText } from './update-text'

/**
 * All helpers draw from this one sequence, so one more call anywhere shifts what every later round
 * gets.
 */
const next = randomSequence(2026)
const below = (end: number) => Math.floor(next() * end)
const pick = <T>(items: readonly T[]): T => items[below(items.length)]!
/**
 * The length runs from 0 up to and including the longest.
 */
const list = <T>(longest: number, item: () => T): T[] => Array.from({ length: below(longest + 1) }, item)

/**
 * Keys that are easily misread: "200" and "404" move to the front of a JavaScript object, "true"
 * needs quotes to stay text, and "a: b" holds a colon of its own.
 */
const names = [
  'get',
  'summary',
  '200',
  '404',
  'default',
  '/pets/{id}',
  'a: b',
  "it's",
  'true',
  '__proto__',
  '<<x',
]
const texts = [
  'ok',
  '',
  '200',
  'yes',
  'a: b',
  'a #b',
  '*a',
  '{x}',
  'two\nlines\n',
  'two\n\n  lines',
  'blank\n\n',
  ' x',
  'é😀',
  '\t',
]

function randomValue(depth: number): unknown {
  // At depth 0 the kind is 0, which always picks a scalar and so ends the recursion.
  const kind = depth > 0 ? next() : 0
  if (kind < 0.4) return pick([pick(texts), below(999), 1.5, true, null])
  if (kind < 0.6) return list(4, () => randomValue(depth - 1))
  return Object.fromEntries(list(5, () => [pick(names), randomValue(depth - 1)]))
}

/** Changes, adds, removes, renames or reorders something, somewhere. */
function randomEdit(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || next() < 0.2) return randomValue(2)
  const entries = Object.entries(value)
  // May be one past the last entry, which stands for adding at the end: with 3 entries, 3 adds and
  // 0 to 2 edit.
  const place = below(entries.length + 1)
  const [name = pick(names), old] = entries[place] ?? []
  // Functions, so that only the picked edit runs, and only for an existing place: with() throws
  // for an index past the end.
  const edited = pick([
    () => entries.with(place, [name, randomEdit(old)]),
    () => entries.with(place, [pick(names), old]),
    () => entries.toSpliced(place, 0, [pick(names), randomValue(2)]),
    () => entries.toSpliced(place, 1),
    () => entries.toReversed(),
  ])
  const result = place < entries.length ? edited() : [...entries, [name, randomValue(2)] as [string, unknown]]
  // A list drops the names again, so renaming an item changes nothing. In an object a name used
  // twice keeps its first position and its last value.
  return Array.isArray(value) ? result.map(([, item]) => item) : Object.fromEntries(result)
}

/** Written in one of many styles, with comments and blank lines strewn in. */
function randomText(value: unknown): string {
  if (next() < 0.2) {
    const json = JSON.stringify(value, null, pick([0, 2, 4, '\t']))
    // Line breaks within JSON strings are escaped, so blanks at the start of a line are mere
    // layout. Random ones keep the value but make the indentation misleading.
    return next() < 0.5 ? json : json.replace(/^\s+/gm, () => ' '.repeat(below(5)))
  }
  // Half of the picks for flowLevel are -1, for blocks throughout; 2 and 3 change to brackets from
  // that depth on.
  const yaml = dump(value, {
    indent: pick([2, 3, 4]),
    noArrayIndent: next() < 0.5,
    flowLevel: pick([-1, -1, 2, 3]),
    quotingType: pick(["'", '"']),
    forceQuotes: next() < 0.3,
    lineWidth: pick([-1, 20]),
  })
  // In a text of several lines a comment would be text.
  if (/[|>]/.test(yaml)) return yaml
  const lines = yaml.split('\n').flatMap((line) => {
    const comment = `${' '.repeat(below(9))}${pick(['# note', '#x: y', ''])}`
    return next() < 0.1 ? [comment, line] : [line]
  })
  return lines.join(pick(['\n', '\r\n']))
}

test('whatever changes, the new text holds the new value', () => {
  for (let round = 0; round < 3000; round++) {
    const text = randomText(
      Object.fromEntries([['openapi', '3.2.0'], ...list(4, () => [pick(names), randomValue(4)])]),
    )
    const before = parseYaml(text)
    const after = randomEdit(before)
    const updated = updateText(text, before, after)
    // The message shows both texts, to repeat a failed round by hand. Members may stand in any
    // order for toEqual.
    expect(parseYaml(updated) ?? null, `${text}\n--- became ---\n${updated}`).toEqual(after)
  }
})

test.each([
  ['added last', { zebra: { type: 'object' }, 'a "b"': 1 }],
  ['that the parser puts first', { 404: { type: 'object' } }],
])('a large JSON object takes members %s', (_, added) => {
  // The strings are full of brackets, quotes and commas that look like structure to a search that
  // doesn't respect quotes.
  const members = Array.from({ length: 900 }, (__, index) => [
    `s${index}`,
    { text: '} , "x": {\n'.repeat(60) },
  ])
  // The last schema is called s899 too, so a name alone doesn't tell the place.
  const before = { a: { schemas: Object.fromEntries(members) }, z: { s899: [1] } }
  const after = { ...before, a: { schemas: { ...before.a.schemas, ...added } } }
  const text = JSON.stringify(before, null, 2)
  const updated = updateText(text, before, after)
  expect(JSON.parse(updated)).toEqual(after)
  // JavaScript lists 404 before s0, so here the new member has to come first in the text as well.
  expect(updated).toBe(JSON.stringify(after, null, 2))
})

test('a long number has the digits that somebody has typed, though no program can count so far', () => {
  const typed = '9223372036854775807'
  noteDigits(`{"maximum": ${typed}}`)
  // JSON.parse rounds the number and the old text lacks its digits, so they can only come from
  // noteDigits, which files them under the same rounded number.
  expect(updateText('a: 1\n', { a: 1 }, { a: JSON.parse(typed) })).toBe(`a: ${typed}\n`)
})

test('a change in many places of a large JSON object leaves the rest of its text', () => {
  const operation = { tags: ['pets', 'all'], text: '} , "x": {\n'.repeat(60) }
  const paths = Object.fromEntries(
    Array.from({ length: 900 }, (_, index) => [`/${index}`, { get: operation }]),
  )
  const before = { tags: [{ name: 'pets' }], paths }
  const renamed = { get: { ...operation, tags: ['cats', 'all'] } }
  // The changes lie in tags, /7 and /800, which have only the root in common.
  const after = { tags: [{ name: 'cats' }], paths: { ...paths, '/7': renamed, '/800': renamed } }
  // One line misleads whoever trusts the indentation.
  const write = (value: unknown) =>
    JSON.stringify(value, null, 2)
      .replace('"all"', '"\\u0061ll"')
      .replace(/^ +(?="\/9")/m, '')
  // The escape in the first "all", under /0, is lost in parsing, so it survives only where the
  // text is left alone.
  expect(updateText(write(before), before, after)).toBe(write(after))
})

// A fourth item gives the new paths; without one, /a comes in.
test.each([
  [
    'first entry comes',
    'paths: # ours\n  # by team\n\nx: 1\n',
    'paths: # ours\n  # by team\n  /a:\n    get: {}\n\nx: 1\n',
  ],
  [
    'first entry comes into brackets',
    'paths: {} # ours\nx: 1\n',
    'paths: # ours\n  /a:\n    get: {}\nx: 1\n',
  ],
  [
    'last entry leaves',
    'paths: # ours\n  # by team\n\n  # the old one\n  /b: {get: {}} # gone soon\n  # more to come\nx: 1\n',
    'paths: {} # ours\n  # by team\n  # more to come\nx: 1\n',
    {},
  ],
])('the comments of a block stay when its %s', (_, text, expected, paths: object = { '/a': { get: {} } }) => {
  const before = parseYaml(text) as object
  expect(updateText(text, before, { ...before, paths })).toBe(expected)
})

test.each([
  ['>-\n    We sell pets\n    and houses\n    for them.', 'houses', 'homes'],
  ['>\n    We sell pets\n    and houses\n\n    for them.\n', 'them', 'all of them'],
  ['|\n    - pets\n      and houses\n\n    - more\n', 'and ', ''],
  ['|\n    - pets\n    - more\n', 'pets', 'pets\n- cats'],
  ['We sell pets\n    and houses\n    for them # all', 'sell pets', 'buy dogs'],
  ['"We sell pets\n    and houses\n    for them"', 'them', 'all'],
  ['>-\n    We sell pets\n    and houses\n    for them.', ' them.', ''],
])('a text of several lines keeps those that nobody has changed: %j', (source, old, now) => {
  const text = `info:\n  description: ${source}\n  title: a\n`
  const before = parseYaml(text) as { info: { description: string } }
  const description = before.info.description.replace(old, now)
  // A line that comes in needs the four blanks of the lines around it.
  const lines = now.includes('\n') ? now.replace('\n', '\n    ') : now
  // The same words are replaced in the source as in the parsed value, so they must stand on one
  // line there.
  const expected = text.replace(old, lines)
  expect(updateText(text, before, { info: { ...before.info, description } })).toBe(expected)
})

// The second text pads braces but not square brackets: each kind follows its own example.
test.each([
  ['a: { b: [ 1 ] }\nc: { d: 1 }\n', 'a: { b: [ 1 ] }\nc: { d: [ { e: x } ] }\n'],
  ['a: { b: [1] }\nc: { d: 1 }\n', 'a: { b: [1] }\nc: { d: [{ e: x }] }\n'],
  ['a: {b: [1]}\nc: {d: 1}\n', 'a: {b: [1]}\nc: {d: [{e: x}]}\n'],
  // A mark within a word begins no comment.
  ['a: {b: [x#1]}\n# ours\nc: {d: 1}\n', 'a: {b: [x#1]}\n# ours\nc: {d: [{e: x}]}\n'],
])('new brackets hold the blanks that the others do: %j', (text, expected) => {
  const before = parseYaml(text) as object
  expect(updateText(text, before, { ...before, c: { d: [{ e: 'x' }] } })).toBe(expected)
})

// The sign after "|" or ">" decides about the final line breaks, so it may have to change with the
// text: "a\nb" without a last break can't stay under a bare "|".
test.each([
  ['|\n    a\n    b\n', 'a\nb'],
  ['|-\n    a\n    b\n', 'a\nb\n'],
  ['>\n    a\n    b\n', 'a c'],
  ['|+\n    a\n    b\n\n', 'a\nb\n'],
])('a text of several lines ends as it should by now: %j', (source, description) => {
  // Each source brings its own last line break, so the title follows directly.
  const text = `info:\n  description: ${source}  title: a\n`
  const after = { info: { description, title: 'a' } }
  expect(parseYaml(updateText(text, parseYaml(text), after))).toEqual(after)
})
