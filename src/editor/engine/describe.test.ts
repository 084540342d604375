/*
 * Checks that a cursor on a key yields the schema's text and the key's range, with its quotes in
 * JSON and without them in YAML.
 */
import { expect, test } from 'vitest'
import { describe } from './describe'

const schema = {
  properties: {
    tags: {
      items: { properties: { name: { type: 'string', format: 'slug', description: 'Shown to *readers*.' } } },
    },
  },
}

test.each([
  [
    'yaml',
    'tags:\n  - name: pets\n',
    { line: 2, column: 7 },
    { line: 2, column: 5, endLine: 2, endColumn: 9 },
  ],
  [
    'json',
    '{"tags": [\n  {"name": 1}]}',
    { line: 2, column: 6 },
    { line: 2, column: 4, endLine: 2, endColumn: 10 },
  ],
] as const)('a key in %s is described from the schema', (mode, text, cursor, range) => {
  expect(describe({ text, mode, cursor, schema })).toEqual({
    range,
    detail: 'string · slug',
    documentation: 'Shown to *readers*.',
  })
  // The cursor is on tags here, which has no description, so nothing is shown.
  expect(describe({ text, mode, cursor: { line: 1, column: 3 }, schema })).toBeNull()
})
