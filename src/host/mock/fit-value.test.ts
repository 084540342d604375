/*
 * Checks in three ways that example values are made to fit their schemas. A table gives single
 * values to `valueFitter` and names the results; then the answers that `mockRoutes` makes for
 * published documents are held against the schemas documented for them; at last a small document
 * has kinds that refer to each other in many ways. The last two tests get the schema on their own
 * through `answerSchema` and let a validator decide, instead of naming a result.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { MediaType, OpenApiDocument } from '../../openapi/document'
import { documentedResponse } from '../../openapi/documented-response'
import { findOperation } from '../../openapi/operations-of'
import { parseSpec } from '../../openapi/parse-spec'
import { dereference, readerOf } from '../../openapi/references/resolve-reference'
import { upgradeToOpenApi32 } from '../../openapi/upgrade/upgrade-to-32'
import { answerSchema } from '../../request/model/schemas/answer-schema'
import { createSchemaValidator } from '../../request/model/schemas/schema-validator'
import { valueFitter } from './fit-value'
import { mockRoutes } from './mock-routes'

const packages = join(import.meta.dirname, '../../../node_modules')
const object = (properties: object, more = {}) => ({ type: 'object', properties, ...more })

// Each row holds a name, a value, its schema and the result. In the limits of 3.0, 1 has to become
// a multiple of 5 above 10, hence 15. The pattern `^(a+)+$b` wants a letter after the end and
// matches nothing, so the 50 letters come back as they are.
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
  [
    'a pattern and a length',
    'lo',
    { type: 'string', pattern: '^[0-9]+$', minLength: 16, maxLength: 16 },
    expect.stringMatching(/^\d{16}$/),
  ],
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
    { a: 'x' },
  ],
  [
    'one of several members',
    {},
    object(
      { a: { type: 'string' }, b: { type: 'integer' } },
      { anyOf: [{ required: ['a'] }, { required: ['b'] }] },
    ),
    { a: 'lo' },
  ],
  [
    'as many items as are wanted, each another',
    null,
    {
      type: 'array',
      items: object({ id: { type: 'string', format: 'uuid' } }),
      minItems: 3,
      uniqueItems: true,
    },
    [
      { id: '00000000-0000-0000-0000-000000000000' },
      { id: expect.stringMatching(/^00000000-/) },
      { id: expect.stringMatching(/^00000000-/) },
    ],
  ],
  ['what holds itself ends early', { next: null, all: [null] }, { $ref: '#/node' }, { all: [] }],
  [
    'what must hold itself ends where it can',
    {},
    { $ref: '#/tree' },
    { left: { left: { left: { leaf: true } } } },
  ],
  ['what has no end is short', {}, { $ref: '#/endless' }, { next: { next: {} } }],
])('%s', (_, value, schema, expected) => {
  const node = { $ref: '#/node' }
  // References such as `#/node` start at the root of this object. `node` can end anywhere, as none
  // of its members is required; `tree` ends only by way of `leaf`; `endless` can't end, so its row
  // expects a result that stops without the required `next`.
  const document = {
    node: object({ next: node, all: { type: 'array', items: node } }),
    tree: object(
      { left: { oneOf: [{ $ref: '#/tree' }, object({ leaf: { const: true } }, { required: ['leaf'] })] } },
      { required: ['left'] },
    ),
    endless: object({ next: { $ref: '#/endless' } }, { required: ['next'] }),
  }
  const fitted = valueFitter(readerOf(document))(value, schema)
  expect(fitted).toEqual(expected)
  // The row with three ids matches the last two by their beginning alone, so only this comparison
  // shows that all are different.
  if (Array.isArray(fitted))
    expect(new Set(fitted.map((item) => JSON.stringify(item))).size).toBe(fitted.length)
})

/** Documents of others: a very large one, and many small ones with all that schemas can say. */
const published = [
  '@octokit/openapi/generated/api.github.com.json',
  '@netlify/open-api/dist/swagger.json',
  '@figma/rest-api-spec/openapi/openapi.yaml',
  'rclone-openapi/openapi.json',
  ...['3.0/json', '3.1/json'].flatMap((folder) =>
    readdirSync(join(packages, '@readme/oas-examples', folder))
      .filter((name) => name.endsWith('.json'))
      .map((name) => `@readme/oas-examples/${folder}/${name}`),
  ),
]

test('answers of published documents are short, and valid against their schemas', async () => {
  const wrong: string[] = []
  let count = 0
  for (const file of published) {
    const spec = parseSpec(readFileSync(join(packages, file), 'utf8')).document as OpenApiDocument
    // A document with a `swagger` member is of the older kind and is upgraded first, so that what
    // follows reads one form of document.
    const document = 'swagger' in spec ? await upgradeToOpenApi32(spec, { validateResult: false }) : spec
    const check = createSchemaValidator()
    const routes = mockRoutes(document)
    // All of the largest take half a minute, nearly all of it the validator's.
    const every = routes.length > 1000 ? Number(process.env.KORRINDAL_EVERY ?? 23) : 1
    // Of more than 1000 routes every 23rd is tried, or another share by `KORRINDAL_EVERY`: 1 takes
    // them all.
    for (const { method, path, answer } of routes.filter((_, index) => index % every === 0)) {
      const { operation } = findOperation(document, { method, path })!
      const { media = '', contents = {} } = documentedResponse(operation, document, true) ?? {}
      // An operation without a documented answer has an empty `media` and is passed over here as
      // well.
      if (!/json/.test(media)) continue
      count++
      const { schema } = answerSchema((dereference(contents[media], document) as MediaType).schema, document)
      const { body } = answer()
      // The length is looked at first, so a body that is far too long is neither parsed nor
      // validated.
      if (body.length > 200_000 || !check.validate(schema, JSON.parse(body)))
        wrong.push(`${file} ${method} ${path}`)
    }
  }
  // Its schema wants a tree without an end.
  expect(wrong).toEqual(['@readme/oas-examples/3.0/json/circular-request-bodies.json POST /direct'])
  // Without this, the test could pass even if nearly all operations were skipped above.
  expect(count).toBeGreaterThan(500)
}, 300_000)

test('where kinds lead to each other on many ways, an answer has what it must', () => {
  const one = (kind: string) => ({ $ref: `#/components/schemas/${kind}` })
  const list = (kind: string) => ({ type: 'array', items: one(kind) })
  const map = (kind: string) => ({ type: 'object', additionalProperties: one(kind) })
  const either = (kind: string) => ({ anyOf: [one(kind), { type: 'string' }] })
  const kindOf = (properties: object, required: string[] = []) =>
    object({ id: { type: 'integer' }, ...properties }, { required: ['id', ...required] })
  // Every required member beside `id` is a list, which may be empty, or may be a text instead of a
  // kind, so a valid answer with an end exists. The difficulty is in what is optional: once an `E`
  // is put into an `A`, its `b` and `d` must be there too.
  const schemas = {
    A: kindOf({ a: either('E'), b: list('A') }),
    B: kindOf({ a: either('A'), b: list('B'), c: either('D'), d: list('C') }, ['b']),
    C: kindOf({ a: list('A'), b: either('E'), c: one('B') }, ['a', 'b']),
    D: kindOf({ a: map('E'), b: either('A') }, ['b']),
    E: kindOf({ a: map('E'), b: either('C'), c: list('D'), d: either('C') }, ['b', 'd']),
  }
  const responses = { 200: { description: '', content: { 'application/json': { schema: one('A') } } } }
  const document: OpenApiDocument = { paths: { '/': { get: { responses } } }, components: { schemas } }
  const { schema } = answerSchema(one('A'), document)
  const { body } = mockRoutes(document)[0]!.answer()
  // The content of the answer is left open, since many are valid; the validator decides.
  expect(createSchemaValidator().validate(schema, JSON.parse(body))).toBe(true)
})
