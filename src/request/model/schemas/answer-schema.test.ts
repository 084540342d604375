import { expect, test } from 'vitest'
import { answerSchema } from './answer-schema'
import { createSchemaValidator } from './schema-validator'

test('one of several kinds is told by the field that their common base names', () => {
  const named = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const kind = (member: string) => ({
    allOf: [named('Pet'), { type: 'object', properties: { [member]: { type: 'boolean' } } }],
  })
  const Pet = {
    type: 'object',
    required: ['type'],
    properties: { type: { type: 'string' } },
    discriminator: { propertyName: 'type' },
  }
  const document = {
    openapi: '3.0.3',
    components: { schemas: { Pet, Cat: kind('purrs'), Dog: kind('barks') } },
  }
  const { schema } = answerSchema({ oneOf: [named('Cat'), named('Dog')] }, document)
  const isValid = (value: unknown) => createSchemaValidator().validate(schema, value)
  expect(isValid({ type: 'Cat', purrs: true })).toBe(true)
  expect(isValid({ type: 'Cat', purrs: 5 })).toBe(false)
  expect(isValid({ type: 'Fish' })).toBe(false)
})

const text = { type: 'string' }
const schema = (name: string) => ({ $ref: `#/components/schemas/${name}` })
/** A list of whatever those who build on it say. */
const Page = {
  $defs: { item: { $dynamicAnchor: 'item', not: {} } },
  type: 'object',
  properties: { items: { type: 'array', items: { $dynamicRef: '#item' } } },
}
const schemas = {
  Pet: { type: 'object', properties: { name: text, chip: { ...text, writeOnly: true } }, required: ['name'] },
  Dog: { ...schema('Pet'), required: ['bark'] },
  Page,
  Pets: { ...schema('Page'), $defs: { item: { $dynamicAnchor: 'item', ...schema('Pet') } } },
  Words: { ...schema('Page'), $defs: { item: { $dynamicAnchor: 'item', ...text } } },
  Address: {
    $id: 'https://example.com/address',
    properties: { city: { $ref: '#/$defs/city' } },
    $defs: { city: text },
  },
}

test.each<[string, unknown, unknown, unknown]>([
  ['what a component says beside its reference', schema('Dog'), { name: 'Rex', bark: 1 }, { name: 'Rex' }],
  ['what a server keeps to itself', schema('Pet'), { name: 'Rex' }, { name: 'Rex', chip: 'a' }],
  ['a part that others fill', schema('Pets'), { items: [{ name: 'Rex' }] }, { items: ['Rex'] }],
  ['the same part with something else', schema('Words'), { items: ['Rex'] }, { items: [{ name: 'Rex' }] }],
  ['references from a schema with an address', schema('Address'), { city: 'Bonn' }, { city: 5 }],
  ['what must not be there', { properties: { a: false }, items: false }, { b: 1 }, { a: 1 }],
  ['an odd pattern', { pattern: '^\\+\\d{1,3}\\-\\d+$' }, '+49-5', '+49'],
])('an answer is held against %s', (_, wanted, right, wrong) => {
  const { schema, missing } = answerSchema(wanted, { openapi: '3.1.0', components: { schemas } })
  expect(missing).toEqual([])
  const check = createSchemaValidator().compile(schema)
  expect([check(right), check(wrong)]).toEqual([true, false])
})
