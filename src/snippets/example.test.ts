/*
 * Fixes the exact values that synthesizeExample() makes, so a change in its order of choices or in
 * its limits shows as a different example. Small schemas go through example(), which resolves
 * references against one shared set of schemas. The last test builds sets of its own and measures
 * processor time, because there the limits matter more than the content.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../base/test/processor-time'
import { readerOf } from '../openapi/references/resolve-reference'
import { synthesizeExample } from './example'

/**
 * The names with "/", "<" and ">" are there for references that must escape them, as "a~1b" and
 * "List%3CPet%3E". Pet contains itself, so its parent comes out as null.
 */
const schemas = {
  'List<Pet>': { type: 'array', items: { $ref: '#/schemas/Pet' } },
  'a/b': { type: 'boolean' },
  Pet: {
    properties: {
      id: { type: 'integer', readOnly: true },
      name: { type: 'string' },
      parent: { $ref: '#/schemas/Pet' },
    },
  },
}
const example = (schema: unknown, inRequestBody?: boolean) =>
  synthesizeExample(schema, readerOf({ schemas }), inRequestBody)

// Text is two letters long unless a length is asked for, hence "lo". For 1.5 and multiples of 5,
// the minimum is rounded up to 2 and then to the next multiple, 5. A maximum wins over a minimum,
// and oneOf is looked at before anyOf.
test.each([
  [{ type: 'string' }, 'lo'],
  [{ type: 'string', minLength: 12 }, 'lorem ipsum '],
  [{ type: 'string', maxLength: 1 }, 'l'],
  [{ type: 'string', pattern: '^[a-z]+$' }, 'test'],
  [{ type: 'string', pattern: '^[0-9]+$' }, 'lo'],
  [{ type: 'string', pattern: '(' }, 'lo'],
  // Tried in earnest, this one would take for ever.
  [{ type: 'string', minLength: 24, pattern: '^((.+)+)+!$' }, 'lorem ipsum dolor sit am'],
  [{ type: 'string', format: 'date' }, '2025-01-01'],
  [{ type: 'string', format: 'email' }, 'user@example.com'],
  [{ type: 'string', format: 'password' }, 'lo'],
  [{ type: 'integer', minimum: 1.5, multipleOf: 5 }, 5],
  [{ type: 'integer', minimum: 10, maximum: 3 }, 3],
  [{ type: 'number', minimum: 1.5 }, 1.5],
  [{ type: ['null', 'integer'] }, 0],
  [{ type: ['null'] }, null],
  [{ type: 'array', items: { type: 'string' }, minItems: 3 }, ['lo', 'lo', 'lo']],
  [{ type: 'array', items: { type: 'string' }, maxItems: 0 }, []],
  [{ type: 'array' }, []],
  [{ prefixItems: [{ const: 1 }, { enum: ['x'] }] }, [1, 'x']],
  [{ anyOf: [{ default: 'b' }], oneOf: [{ examples: ['a'] }] }, 'a'],
  [{ additionalProperties: true }, { additionalProp: {} }],
  [{ patternProperties: { '^x-': { type: 'boolean' } } }, { _pattern__x_: true }],
  [{ $ref: '#/schemas/a~1b' }, true],
  [{ $ref: '#/schemas/List%3CPet%3E' }, [{ id: 0, name: 'lo', parent: null }]],
  [{ $ref: '#/schemas/List<Pet>' }, [{ id: 0, name: 'lo', parent: null }]],
  [{ properties: { a: { $ref: '#/schemas/a~1b' }, b: { $ref: '#/schemas/a~1b' } } }, { a: true, b: true }],
])('%j gives %j', (schema, value) => {
  expect(example(schema)).toEqual(value)
})

test('a request body leaves out what only the server writes', () => {
  expect(example({ $ref: '#/schemas/Pet' }, true)).toEqual({ name: 'lo', parent: null })
})

// Members of allOf win over what stands beside them, and a later member over an earlier one,
// property by property: a is text and not 0, b is a boolean and not 1. A member that is false
// allows no value, so the whole gives null.
test('"allOf" joins its members, and what stands beside them', () => {
  const a = { type: 'object', properties: { a: { type: 'string' }, b: { const: 1 } } }
  const b = { properties: { b: { type: 'boolean' } } }
  expect(example({ allOf: [a, b], properties: { a: { const: 0 }, c: { const: 2 } } })).toEqual({
    a: 'lo',
    b: true,
    c: 2,
  })
  expect(example({ allOf: [a, false] })).toBeNull()
})

test('a schema that grows without end gives an answer at once', () => {
  // Twenty schemas that each refer to the other nineteen: followed to the end, the example would
  // multiply by about that much with every level.
  const members = Array.from({ length: 20 }, (_, index) => [`p${index}`, { $ref: `#/schemas/s${index}` }])
  const each = (index: number) => ({
    properties: Object.fromEntries(members.filter((_, other) => other !== index)),
  })
  const wide = Object.fromEntries(members.map(([,], index) => [`s${index}`, each(index)]))
  const itself = { $ref: '#/schemas/itself' }
  // Merging makes a new object each time, so the check for circles does not recognise it and the
  // depth limit ends it with null. Joined lists keep each reference once; else two would become
  // four, then eight.
  const twice = { itself: { allOf: [itself, { ...itself }] } }
  const answer = () => {
    synthesizeExample(wide.s0, readerOf({ schemas: wide }))
    expect(synthesizeExample(itself, readerOf({ schemas: twice }))).toBeNull()
    // No exact length here, since it depends on how many schemas the limits still allow. The text
    // below is cut at 10,000 letters, and its pattern is tried on short samples but not on that
    // text.
    expect(example({ type: 'array', minItems: 1e12, items: {} })).toHaveProperty('length')
    expect(example({ type: 'string', minLength: 1e12, pattern: '^(\\w+\\s?)*!$' })).toHaveProperty(
      'length',
      10_000,
    )
  }
  expect(processorTime(answer)).toBeLessThan(1000)
})
