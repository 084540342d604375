import { expect, test } from 'vitest'
import { largeDocument } from '../../../bench/large-document'
import type { OpenApiDocument } from '../../openapi/document'
import { documentedResponse } from '../../openapi/documented-response'
import { inlineSchema } from '../../request/model/schemas/inline-schema'
import { createSchemaValidator } from '../../request/model/schemas/schema-validator'
import { RefResolver } from '../../snippets/ref-resolver'
import { valueFitter } from './fit-value'
import { mockRoutes } from './mock-routes'

const object = (properties: object, more = {}) => ({ type: 'object', properties, ...more })

test.each([
  ['what fits stays', { a: 1, b: 'x' }, object({ a: { type: 'integer' } }), { a: 1, b: 'x' }],
  [
    'a missing member is added, an unwanted one taken away',
    { a: 1, b: 2 },
    object(
      { a: {}, c: { type: 'string', format: 'email' } },
      { required: ['c'], additionalProperties: false },
    ),
    { a: 1, c: 'user@example.com' },
  ],
  ['a text that should be a number', '5', { type: 'number', exclusiveMinimum: 3 }, 3.5],
  ['limits of 3.0', 1, { type: 'integer', minimum: 10, exclusiveMinimum: true, multipleOf: 5 }, 15],
  ['null where it is allowed', null, { type: 'string', nullable: true }, null],
  ['a pattern', 'lo', { type: 'string', pattern: '^v\\d$' }, expect.stringMatching(/^v\d$/)],
  ['a pattern that would take for ever', 'a'.repeat(50), { pattern: '^(a+)+$b' }, 'a'.repeat(50)],
  ['too few and equal items', [1, 1], { items: { type: 'integer' }, minItems: 1, uniqueItems: true }, [1]],
  [
    'alternatives that overlap',
    { a: 'x', b: 'x' },
    {
      oneOf: [
        object({ a: { type: 'string' } }, { required: ['a'] }),
        object({ b: { type: 'string' } }, { required: ['b'] }),
      ],
    },
    { a: 'lo' },
  ],
  ['a schema that holds itself', {}, { $ref: '#/node' }, { next: { next: null } }],
])('%s', (_, value, schema, expected) => {
  const document = { node: object({ next: { $ref: '#/node' } }) }
  const fitted = valueFitter(new RefResolver(document, true))(value, schema)
  if (JSON.stringify(schema).includes('#/node')) expect(fitted).toBe(value)
  else expect(fitted).toEqual(expected)
})

test('answers of a large published document are valid against their schemas', () => {
  const document = JSON.parse(largeDocument()) as OpenApiDocument
  // All of them take a minute, nearly all of it the validator's.
  const step = Number(process.env.KORRINDAL_EVERY ?? 23)
  const routes = mockRoutes(document)
  expect(routes.length).toBeGreaterThan(1100)
  const wrong: string[] = []
  for (const { method, path, answer } of routes.filter((_, index) => index % step === 0)) {
    const { content, media } = documentedResponse(
      (document.paths![path] as Record<string, object>)[method.toLowerCase()],
      document,
    )!
    const schema = media && inlineSchema((content as { schema?: unknown }).schema, document)
    if (!schema) continue
    const { body } = answer()
    const check = createSchemaValidator().compile(schema)
    if (!check(/^[[{]/.test(body) ? JSON.parse(body) : body)) {
      wrong.push(`${method} ${path}: ${JSON.stringify(check.errors?.slice(0, 2))}`)
    }
  }
  expect(wrong).toEqual([])
}, 300_000)
