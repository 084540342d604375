/*
 * Checks what schemaFlattener makes of references, allOf and choices, using a small document in
 * which Person refers to Base.
 */
import { expect, test } from 'vitest'
import { schemaFlattener } from './flatten-schema'

const Base = { type: 'string', maxLength: 200, description: 'Any text' }
const Person = { type: 'object', properties: { name: Base }, required: ['name'] }
const flatten = schemaFlattener({ openapi: '3.1.0', components: { schemas: { Base, Person } } })
const to = (name: string, more = {}) => ({ $ref: `#/components/schemas/${name}`, ...more })

// Each row holds a title, the schema as written and what must be found in its flat form.
test.each<[string, object, object]>([
  ['its own limit', { allOf: [to('Base')], maxLength: 20 }, { ...Base, maxLength: 20 }],
  ['its own words beside a reference', to('Base', { description: 'Ours' }), { ...Base, description: 'Ours' }],
  [
    'what it and its base demand',
    { allOf: [to('Person'), { properties: { age: {} }, required: ['age'] }] },
    { properties: { name: Base, age: {} }, required: ['name', 'age'] },
  ],
  ['the text of "a text or null"', { oneOf: [{ type: 'null' }, to('Base')] }, Base],
])('a column has %s', (_, schema, expected) => {
  // Further keys are allowed, which matters because merging also adds a required list, even an
  // empty one.
  expect(flatten(schema).schema).toMatchObject(expected)
})
