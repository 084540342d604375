/*
 * Pins down when `jsonTemplate` writes a {{name}} without its quotes, as null, or not at all. The
 * schema gives the types, the callback gives what a name holds now, and both have to agree before
 * the quotes go. Two tables run a single member through several schema shapes, and the last test
 * covers schemas that refer to each other in a circle.
 */
import { expect, test } from 'vitest'
import { jsonTemplate } from './json-template'

const document = {
  components: {
    schemas: {
      Line: {
        properties: {
          count: { type: ['integer', 'null'] },
          sku: { type: 'string' },
          gift: { type: 'boolean' },
        },
      },
    },
  },
}
/**
 * Both parts hold at once: `lines` is known from the first and `total` from the second.
 */
const schema = {
  allOf: [
    { properties: { lines: { items: { $ref: '#/components/schemas/Line' } } } },
    { properties: { total: { type: 'number' } } },
  ],
}
const values: Record<string, string> = { two: '2', yes: 'true', word: 'many', later: '' }

// The last argument is true, so the empty `later` stays a bare {{later}} in `count`; without it,
// integer-or-null would make it null. `more` is in no schema, and `total` wants a number but gets
// true, so both keep their quotes.
test('a variable loses its quotes where the document wants no text and has not got one', () => {
  const body = {
    lines: [
      { count: '{{two}}', sku: '{{two}}', gift: '{{yes}}' },
      { count: '{{word}}', sku: 'x {{two}}', gift: '{{two}}' },
      { count: '{{later}}', more: '{{two}}' },
    ],
    total: '{{yes}}',
    none: null,
  }
  expect(jsonTemplate(body, schema, document, (name) => values[name], true)).toBe(
    '{"lines":[{"count":{{two}},"sku":"{{two}}","gift":{{yes}}},{"count":"{{word}}","sku":"x {{two}}","gift":"{{two}}"},{"count":{{later}},"more":"{{two}}"}],"total":"{{yes}}","none":null}',
  )
})

// What counts is the JSON kind of the typed text: 4 parses to a number and fits integer, while a
// list does not fit object. Where a string is allowed the quotes stay. An enum or const without a
// type is judged by its values, so the const 'null' counts as a string.
test.each([
  // What the document says, what was typed, whether it goes without quotes.
  [{ type: 'string' }, '400', false],
  [{ type: 'integer' }, 'LH400', false],
  [{ anyOf: [{ type: 'integer' }, { type: 'null' }] }, '4', true],
  [{ anyOf: [{ type: 'integer' }, { type: 'null' }] }, '-4', true],
  [{ oneOf: [{ type: 'integer' }, { type: 'string' }] }, '4', false],
  [{ enum: [1, 2, 4] }, '4', true],
  [{ const: 'null' }, 'null', false],
  [{ type: 'array' }, '["a"]', true],
  [{ type: 'object' }, '["a"]', false],
  [{}, '4', false],
])('%j, typed as %s', (member, typed, isBare) => {
  const text = (schema: object) => jsonTemplate({ a: '{{a}}' }, schema, {}, () => typed)
  const expected = isBare ? '{"a":{{a}}}' : '{"a":"{{a}}"}'
  expect(text({ properties: { a: member } })).toBe(expected)
  expect(text({ oneOf: [{ additionalProperties: member }] })).toBe(expected)
})

test.each([
  // What the document says, the cell, what becomes of it.
  [{ type: ['integer', 'null'] }, '', '{"a":null}'],
  [{ type: ['string', 'null'] }, 'NULL', '{"a":null}'],
  [{ type: 'integer', nullable: true }, 'null', '{"a":null}'],
  [{ type: 'integer' }, '', '{}'],
  [{ type: 'string' }, '', '{"a":"{{a}}"}'],
  [{ type: 'string' }, 'Null', '{"a":"{{a}}"}'],
  [{ description: 'Anything' }, '', '{"a":"{{a}}"}'],
])('of %j the empty cell "%s" makes %s', (member, cell, expected) => {
  const text = (schema: object) => jsonTemplate({ a: '{{a}}' }, schema, {}, () => cell)
  expect(text({ properties: { a: member } })).toBe(expected)
  const whole = { required: ['a'], properties: { a: member } }
  // Null satisfies `required`; a member that was left out does not, and fails.
  if (expected === '{}') expect(() => text(whole)).toThrow('The value of "a" is empty.')
  else expect(text(whole)).toBe(expected)
})

// Each of the 60 kinds names Base, which names all 60 again, so a walk that forgot which
// references it had followed would never end.
test('many kinds that name their base, which names them all, hold up nobody', () => {
  const refTo = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const kinds = Array.from({ length: 60 }, (_, index) => `Kind${index}`)
  const properties = { inside: refTo('Base'), size: { type: 'integer' } }
  const schemas = Object.fromEntries(kinds.map((kind) => [kind, { allOf: [refTo('Base'), { properties }] }]))
  const known = { components: { schemas: { ...schemas, Base: { oneOf: kinds.map(refTo) } } } }
  const body = { inside: { inside: { inside: { size: '{{two}}' } } } }
  expect(jsonTemplate(body, refTo('Base'), known, (name) => values[name])).toBe(
    '{"inside":{"inside":{"inside":{"size":{{two}}}}}}',
  )
})
