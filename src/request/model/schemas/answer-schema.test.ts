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
