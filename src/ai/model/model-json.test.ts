import { expect, test } from 'vitest'
import { extractModelJson, plainModelText } from './model-json'
import { closeTruncatedJson, isTruncatedJson } from './truncated-json'

test.each([
  ['alone', ' {"a":1}\n', { a: 1 }],
  ['a list, or a scalar', '[1]', [1]],
  ['in a fenced block behind a sentence', 'Here it is:\n```json\n{"a":1}\n```\nDone.', { a: 1 }],
  ['in the second of two blocks', '```sh\nls\n```\n```\n[1]\n```', [1]],
  ['before a sentence', '{"a":1} That is all.', { a: 1 }],
  ['cut off inside its third member', '{"a":1,"b":[2],"c":{"d', { a: 1, b: [2] }],
  ['cut off inside its first member', '{"a":"b', {}],
  ['behind a brace of the prose, which is closed first', 'GET /pets/{id} gives {"a":1}', {}],
  ['behind brackets that close nothing', 'It works] [as told: {"a":1}', []],
  ['with a brace inside a text', 'x {"a":"}"} y', { a: '}' }],
])('finds JSON %s', (_where, text, value) => {
  expect(extractModelJson(text)).toEqual(value)
})

test('says why there is none', () => {
  for (const text of [undefined, 5, ' \n'])
    expect(() => extractModelJson(text)).toThrow('Empty model response.')
  expect(() => extractModelJson('I am sorry.')).toThrow('No valid JSON object found in the model response.')
})

test.each([
  ['{"a":1,"b":{"c":', '{"a":1}'],
  ['{"a":[1,2,', '{"a":[1,2]}'],
  ['{"a":[{"b":1},{"c":"x\\"', '{"a":[{"b":1}]}'],
  ['{"a":', '{}'],
  ['{"a":12', '{"a":12}'],
  ['{"a":1.', '{"a":1}'],
  [' [true, nul', ' [true]'],
  ['[1] and more', '[1] '],
  ['{"a":1}\n', '{"a":1}\n'],
  ['01', '01'],
  ['prose', undefined],
  ['"half a text', undefined],
  ['', undefined],
  [null, undefined],
])('closes %j', (text, closed) => {
  expect(closeTruncatedJson(text)).toBe(closed)
})

test('tells a text that was cut off', () => {
  for (const text of ['{"a":1,"b', '{"a":1},"b":2}']) expect(isTruncatedJson(text)).toBe(true)
  for (const text of ['{"a":1}', '{"a":1}\nThat is all.', 'null', 'prose', '', undefined])
    expect(isTruncatedJson(text)).toBe(false)
})

test('leaves what a person can read', () => {
  expect(plainModelText('```json\n  a\n\n b \n```')).toBe('a\nb')
  expect(plainModelText('x'.repeat(2500))).toBe(`${'x'.repeat(1999)}…`)
  expect(plainModelText({})).toBe('')
})

// None of these may overflow the stack, or take minutes.
test.each([
  ['open brackets', '['.repeat(1_000_000), []],
  ['open braces of members', '{"a":'.repeat(200_000), {}],
  ['closed brackets', '['.repeat(500_000) + ']'.repeat(500_000), []],
  ['braces between which nothing fits', '{ x '.repeat(250_000), {}],
  ['a fence without end', `\`\`\`${'a'.repeat(1_000_000)}`, undefined],
])('bears 1 MB of %s', (_what, text, value) => {
  if (value) expect(extractModelJson(text)).toEqual(value)
  else expect(() => extractModelJson(text)).toThrow()
  isTruncatedJson(text)
})
