/*
 * Follows references from a cursor in YAML or JSON to the key they name, or to the other file they
 * mention. A place is compared as the line and column where that key starts, its quote included.
 */
import { expect, test } from 'vitest'
import { followReference } from './follow-reference'

/**
 * In a JSON Pointer `~1` stands for a slash, so the reference has to find the key `a/b`.
 */
const yaml = `a:
  $ref: '#/components/schemas/a~1b'
components:
  schemas:
    a/b: {}
`
const json = '{ "x": { "$ref": "#/definitions/Pet" },\n  "definitions": { "Pet": {} } }'

// The first YAML reference is matched from column 3 and its address ends before column 35. Column
// 36, just behind the closing quote, still counts, while column 1 lies before the name.
test.each([
  ['yaml', yaml, { line: 2, column: 20 }, 'line 5, column 5'],
  ['json', json, { line: 1, column: 25 }, 'line 2, column 20'],
  ['yaml', yaml, { line: 2, column: 4 }, 'line 5, column 5'],
  ['yaml', yaml, { line: 2, column: 36 }, 'line 5, column 5'],
  ['yaml', yaml, { line: 2, column: 1 }, 'nowhere'],
  ['json', '{"$ref": "#/a/b", "a": 1, "c": {"b": 1}}', { line: 1, column: 12 }, 'nowhere'],
  [
    'json',
    '{"$ref": "#/a/b", "c": [{"a": 1}], "a": {"c": {"b": 1}, "b": 1}}',
    { line: 1, column: 12 },
    'line 1, column 57',
  ],
  [
    'yaml',
    '$ref: "#/a/b"\nc:\n  a: |\n    b:\na:\n  c:\n    b: 1\n\n  "b": 1',
    { line: 1, column: 9 },
    'line 9, column 3',
  ],
  ['yaml', '$ref: "#/a/b"\na: 1\nc:\n  b: 1', { line: 1, column: 9 }, 'nowhere'],
  ['yaml', yaml.replace('a/b', 'other'), { line: 2, column: 20 }, 'nowhere'],
] as const)('a reference in %s leads to its component (%#)', (mode, text, cursor, place) => {
  const target = followReference({ text, mode, cursor })?.target
  expect(target ? `line ${target.line}, column ${target.column}` : 'nowhere').toBe(place)
})

test.each([
  ['yaml', '$ref: ./schemas/book.yaml#/Book', './schemas/book.yaml#/Book'],
  ['json', '{"$ref": "book.json", "a": 1}', 'book.json'],
] as const)('a reference in %s names another file', (mode, text, outer) => {
  expect(followReference({ text, mode, cursor: { line: 1, column: 12 } })?.outer).toBe(outer)
})
