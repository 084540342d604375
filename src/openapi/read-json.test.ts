/*
 * Holds `readJson` to the behaviour of `JSON.parse`: for each text both must give the same value,
 * or both must refuse it. Further tests compare its depth limit with that of `parseSpec`, and
 * check that the parts which `cutDocument` makes are put together again by `addPart`.
 */
import { expect, test } from 'vitest'
import { joinText } from '../base/joined-text'
import { atOnce } from '../base/steps'
import { addPart, cutDocument } from './document-parts'
import { parseSpec } from './parse-spec'
import { readJson } from './read-json'

/**
 * Compares results as text, so the order of keys counts too. Errors all become one word, so their
 * messages may differ.
 */
const outcome = (read: () => unknown) => {
  try {
    return JSON.stringify(read())
  } catch {
    return 'refused'
  }
}

test.each([
  '{"a": {"b": {"c": {"d": [1, {"e": "}"}]}}}}',
  ' {"a" : [ ] , "b":{ },\r\n\t"c": [1.5e3, true, null, "x"]} ',
  String.raw`{"a\"b": "\\", "c": "\\\"}", "d": "\u00e9\ud83d"}`,
  '{"__proto__": {"a": 1}, "2": 1, "1": 2, "x": 1, "x": {"y": 2}}',
  ...[
    '7',
    '"text"',
    '[[[[[1]]]], 2]',
    '',
    ' ',
    '{',
    '[1,]',
    '[,1]',
    '{"a": 1,}',
    '{"a" 1}',
    '{a: 1}',
    '{"a": }',
  ],
  ...[
    '{"a": 1} 2',
    '{"a": 1}}',
    '{"a": "b}',
    '{"a": [1}}',
    '{"a": {"b": {"c": {"d": 1}}}',
    '{"a": 01}',
    '{"a": 1 2}',
  ],
  ...[
    '"a" "b"',
    '{"a": "b"c}',
    '[1 2]',
    '["\\"]',
    '{"a": "\n"}',
    '\ufeff{}',
    '{"a":\u00a01}',
    '{} {}',
    '{"a": {"b": {"c": ]}}}',
  ],
])('%j is read as the built-in parser does', (text) => {
  const expected = outcome(() => JSON.parse(text))
  expect(outcome(() => atOnce(readJson(text)))).toBe(expected)
  // As a long text arrives, with a cut at every place.
  expect(outcome(() => atOnce(readJson(atOnce(joinText(text.split(''), 0)))))).toBe(expected)
})

test('a text that is nested too deep is refused', () => {
  const nested = (depth: number) => '['.repeat(depth) + ']'.repeat(depth)
  // The limit itself is still allowed: both readers take 200 levels and refuse 201.
  expect(outcome(() => atOnce(readJson(nested(200), 200)))).toBe(
    outcome(() => parseSpec(nested(200)).document),
  )
  expect(outcome(() => atOnce(readJson(nested(201), 200)))).toBe('refused')
  expect(outcome(() => parseSpec(nested(201)))).toBe('refused')
})

test('a document comes together from its parts as it was', () => {
  const schema = { type: 'object', example: ['x'.repeat(100_000)] }
  // `JSON.parse` makes "__proto__" a key of its own, where an object literal would set the
  // prototype.
  const document = JSON.parse('{"__proto__": {"a": []}, "paths": {}, "2": null, "tags": [{"name": "a"}]}')
  document.components = { schemas: Object.fromEntries([...'abcdefg'].map((name) => [name, schema])) }
  const parts = [...cutDocument(document)]
  expect(parts.length).toBeGreaterThan(2)
  // The fold starts from undefined, so `addPart` has to begin the document itself.
  expect(JSON.stringify(parts.reduce(addPart, undefined as never))).toBe(JSON.stringify(document))
})
