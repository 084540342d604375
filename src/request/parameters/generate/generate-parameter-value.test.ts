/*
 * Runs the generator with its real libraries and compares the results with patterns, since values
 * drawn without a seed differ from run to run. One table lists schemas that must yield a fitting
 * value, the other schemas and options that must be refused with a given message. Both go through
 * the same helper, which passes no document.
 */
import { expect, test } from 'vitest'
import type { Schema } from '../../../openapi/document'
import { generateParameterValue } from './generate-parameter-value'
import type { ParameterGeneratorOptions } from './generator-options'

const make = (name: string, schema: Schema | undefined, options?: Partial<ParameterGeneratorOptions>) =>
  generateParameterValue({ parameter: { name, in: 'query', schema } }, options)

/**
 * The form that toISOString gives: milliseconds and a closing Z.
 */
const isoMoment = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/

// The names matter as much as the schemas. "user_id" splits into "user" and "id" and gets an id,
// while "userId" stays the single word "userid" and gets plain letters. Among the limits, a
// minimum of 4, an exclusive minimum of 8 and a maximum of 9 leave 9 alone, and const wins over
// enum.
test.each<[name: string, schema: Schema | undefined, expected: RegExp]>([
  ['user_id', { type: 'string' }, /^usr_[a-z0-9]{10}$/],
  ['userId', { type: 'string' }, /^[A-Za-z]{8,24}$/],
  [
    'q',
    { type: 'string' },
    /^(laptop|coffee|openapi|developer tools|wireless headphones|running shoes|travel backpack)$/,
  ],
  ['when', { type: 'string', format: 'date' }, /^\d{4}-\d\d-\d\d$/],
  ['createdAt', { type: 'string' }, isoMoment],
  ['code', { type: 'string', maxLength: 5 }, /^[A-Za-z]{5}$/],
  ['code', { type: 'string', minLength: 30 }, /^[A-Za-z]{30}$/],
  ['code', { type: 'string', pattern: '^[A-Z]{3}-\\d{4}$' }, /^[A-Z]{3}-\d{4}$/],
  ['amount', { type: 'integer', minimum: 500 }, /^500$/],
  ['amount', { type: 'integer', minimum: 4, exclusiveMinimum: 8, maximum: 9 }, /^9$/],
  ['amount', { type: 'integer', multipleOf: 7 }, /^(7|14|21|28|35|42|49|56|63|70|77|84|91|98)$/],
  ['sort', { type: 'string', enum: ['asc', 'desc'] }, /^(asc|desc)$/],
  ['sort', { const: 'asc', enum: ['desc', 'asc'] }, /^asc$/],
  ['level', { type: 'integer', nullable: true }, /^\d+$/],
  ['level', { type: 'string', nullable: true, enum: ['low', null] }, /^low$/],
  ['level', { allOf: [{ type: 'integer' }], nullable: true }, /^-?\d+$/],
  ['file', { type: 'string', format: 'binary', maxLength: 9 }, /^[A-Za-z]{8,9}$/],
  ['opens', { type: 'string', format: 'time' }, /^\d\d:\d\d:\d\dZ$/],
  ['ids', { type: 'array', items: { type: 'integer' }, maxItems: 0 }, /^$/],
  ['thing', undefined, /^thing-value$/],
  ['', undefined, /^parameter-value$/],
])('%s of %o', async (name, schema, expected) => {
  // Several draws, since one random value may fit by luck. String() lets numbers and lists be
  // matched too: the empty list of maxItems 0 becomes an empty text.
  for (let turn = 0; turn < 5; turn++) expect(String(await make(name, schema))).toMatch(expected)
})

// Four items exceed the default maxArrayItems of 3, and the endless text shows that the budget
// also reaches nested properties. The contradiction gets past the budgets and ends with the
// message given when the finished value does not fit.
test.each<[string, Schema, Partial<ParameterGeneratorOptions>, string]>([
  [
    'a long list',
    { type: 'array', items: {}, minItems: 4 },
    {},
    'Array minimum exceeds the generation item budget.',
  ],
  [
    'an endless text',
    { type: 'object', properties: { a: { minLength: 1e9 } } },
    {},
    'String minimum exceeds the generation length budget.',
  ],
  ['nothing', false, {}, 'No value satisfies a false schema.'],
  [
    'a contradiction',
    { type: 'string', minLength: 5, maxLength: 2 },
    {},
    'Unable to generate a value satisfying this schema. Provide an example or a custom generator.',
  ],
  ['a wrong option', {}, { maxDepth: 2.5 }, 'Invalid generator option: maxDepth'],
])('%s is refused', async (_, schema, options, message) => {
  // Even the wrong option arrives as a rejection, not as a direct throw, because the generator is
  // an async function.
  await expect(make('x', schema, options)).rejects.toThrow(message)
})
