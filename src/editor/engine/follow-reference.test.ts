import { expect, test } from 'vitest'
import { followReference } from './follow-reference'

const yaml = `a:
  $ref: '#/components/schemas/a~1b'
components:
  schemas:
    a/b: {}
`
const json = '{ "x": { "$ref": "#/definitions/Pet" },\n  "definitions": { "Pet": {} } }'

test.each([
  ['yaml', yaml, { line: 2, column: 20 }, 'line 5, column 5'],
  ['json', json, { line: 1, column: 25 }, 'line 2, column 20'],
  ['yaml', yaml, { line: 2, column: 4 }, 'nowhere'],
  ['yaml', yaml.replace('a/b', 'other'), { line: 2, column: 20 }, 'nowhere'],
] as const)('a reference in %s leads to its component (%#)', (mode, text, cursor, place) => {
  const target = followReference({ text, mode, cursor })?.target
  expect(target ? `line ${target.line}, column ${target.column}` : 'nowhere').toBe(place)
})
