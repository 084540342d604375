import { expect, test } from 'vitest'
import { atOnce } from '../../base/steps'
import type { Operation } from '../../openapi/document'
import { buildDocsNavigationTree } from '../../openapi/navigation/build-docs-navigation-tree'
import { compositionOptions } from './composition'
import { constraintText, measureText } from './constraint-text'
import { exampleTexts } from './example-text'
import { schemasByMediaType } from './media-type'
import { groupOperations } from './navigation-groups'
import { findReferenceOperation, parseOperations } from './operations'
import { resolveViewSchema, schemaFields } from './schema-fields'
import { schemaTypeLabel } from './schema-type'
import { signInChoices } from './sign-in'

const responses = { 200: { description: 'OK' } }

test('operations stand in document order, with what the path and the components add', () => {
  const document = {
    paths: {
      '/pets/{id}': {
        parameters: [
          { name: 'id', in: 'path', required: true },
          { name: 'limit', in: 'query' },
          { $ref: '#/components/parameters/Missing' },
        ],
        post: {
          operationId: 'savePet',
          deprecated: true,
          requestBody: { $ref: '#/components/requestBodies/Pet' },
        },
        get: {
          parameters: [
            { name: 'limit', in: 'query', description: 'own' },
            { name: 'Limit', in: 'query' },
          ],
          responses: {
            ...responses,
            404: { $ref: '#/components/responses/None' },
            500: { $ref: '#/nowhere' },
          },
        },
        additionalOperations: { COPY: {} },
      },
      '/linked': { $ref: '#/components/pathItems/Linked' },
      '/broken': { $ref: 'other.yaml' },
    },
    components: {
      requestBodies: { Pet: { required: true } },
      responses: {
        None: { $ref: '#/components/responses/NotFound' },
        NotFound: { description: 'No such pet' },
      },
      pathItems: { Linked: { get: { summary: 'Linked' } } },
    },
  }
  const operations = parseOperations(document)
  expect(operations.map(({ id, summary }) => `${id} = ${summary}`)).toEqual([
    'get:/pets/{id} = GET /pets/{id}',
    'savePet = savePet',
    'copy:/pets/{id} = COPY /pets/{id}',
    'get:/linked = Linked',
  ])
  const [get, post] = operations
  expect(get!.parameters.map(({ name, description }) => [name, description])).toEqual([
    ['id', undefined],
    ['limit', 'own'],
    ['Limit', undefined],
  ])
  expect([...get!.responses]).toEqual([
    ['200', { description: 'OK' }],
    ['404', { description: 'No such pet' }],
  ])
  expect(post).toMatchObject({ deprecated: true, requestBody: { required: true } })
  expect(findReferenceOperation(operations, 'savePet')).toBe(post)
  expect(findReferenceOperation(operations, 'nothing')).toBeUndefined()
})

test('groups follow the declared tags, and the untagged join their namesake', () => {
  const tagged = (...tags: string[]) => ({ get: { operationId: tags.join('+') || 'none', tags } })
  const document = {
    tags: [{ name: 'a', description: 'First' }, { name: 'b' }, { name: 'Other' }],
    paths: { '/1': tagged('c'), '/2': tagged(), '/3': tagged('b', 'a') },
  }
  const { root } = atOnce(buildDocsNavigationTree(document))
  const groups = groupOperations(root.children!, parseOperations(document))
  expect(groups.map(({ label, operations }) => `${label}: ${operations.map(({ id }) => id)}`)).toEqual([
    'a: b+a',
    'b: b+a',
    'Other: none',
    'c: c',
  ])
  expect(groups[0]!.description).toBe('First')
})

test.each([
  [{ type: 'array', items: { type: 'string', format: 'uuid' } }, 'string (uuid)[]'],
  [{ type: 'array', items: { $ref: '#/x' } }, 'array'],
  [{ type: ['string', 'null'] }, 'string | null'],
  [{ type: ['string', 'null'], format: 'date' }, 'string (date) | null'],
  [{ properties: {} }, 'object'],
  [{ enum: ['a'] }, 'enum'],
  [{ oneOf: [{}, {}, {}] }, 'oneOf (3)'],
  [{ allOf: [{}] }, 'allOf'],
  [{ $ref: '#/x' }, 'unknown'],
  [true, 'unknown'],
])('the type of %j is %s', (schema, label) => {
  expect(schemaTypeLabel(schema)).toBe(label)
})

test.each([
  [{ minimum: 1, exclusiveMaximum: 10 }, '[1, 10)'],
  [{ maximum: 5 }, '≤ 5'],
  [{ minimum: 0, exclusiveMinimum: true, multipleOf: 5 }, '> 0 multiple of 5'],
  [{ exclusiveMinimum: true, minimum: 0, maximum: 1 }, '(0, 1]'],
  [{ minLength: 2 }, '≥ 2'],
  [{ maxItems: 3, uniqueItems: true }, '≤ 3 unique'],
  [{ const: 'card' }, 'enum: [card]'],
  [{ enum: ['a', 1, null], default: 'a' }, 'enum: [a, 1, null] = a'],
  [{ enum: Array(50).fill('ab') }, `enum: [${'ab, '.repeat(13).slice(0, 50)}…]`],
  [{ pattern: 'x'.repeat(41) }, `pattern: ${'x'.repeat(37)}…`],
  [{ nullable: true, readOnly: true, deprecated: true, default: {} }, 'nullable read-only deprecated'],
])('%j demands %s', (schema, text) => {
  expect(constraintText(schema)).toBe(text)
})

test('bounds are told apart by their names', () => {
  expect(measureText({ type: 'string', minLength: 1, maxLength: 80, pattern: 'x' })).toBe(
    'minLength: 1\nmaxLength: 80',
  )
})

const petShop = {
  components: {
    schemas: {
      'List<Pet>': { type: 'array', items: { $ref: '#/components/schemas/Pet' } },
      'a/b%20c': { title: 'odd' },
      Pet: {
        type: 'object',
        required: ['kind'],
        properties: { kind: { type: 'string' }, parent: { $ref: '#/components/schemas/Pet' } },
      },
      Dog: {
        allOf: [
          { $ref: '#/components/schemas/Pet' },
          { required: ['bark', 'kind'], properties: { kind: { enum: ['dog'] }, bark: { type: 'boolean' } } },
        ],
        description: 'Barks',
      },
      Cat: { title: 'A cat', properties: { kind: { enum: ['cat'] } } },
      Fish: { properties: {} },
      Self: { $ref: '#/components/schemas/Self' },
      Loop: { allOf: [{ $ref: '#/components/schemas/Loop' }, { properties: { a: {} } }] },
      Shape: {
        properties: { area: { type: 'number' } },
        oneOf: [{ $ref: '#/components/schemas/Circle' }, { required: ['area', 'name'] }],
      },
      Circle: { allOf: [{ $ref: '#/components/schemas/Shape' }, { properties: { radius: {} } }] },
      Json: {
        anyOf: [
          { type: 'string' },
          { type: 'array', items: { $ref: '#/components/schemas/Json' } },
          { type: 'object', additionalProperties: { $ref: '#/components/schemas/Json' } },
        ],
      },
    },
  },
}
const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
const fieldsOf = (schema: unknown, document: unknown = petShop) =>
  schemaFields(schema, document).map(({ name, required }) => name + (required ? '!' : ''))

test.each([
  ['a reference', ref('Pet'), ['kind!', 'parent']],
  ['a composition', ref('Dog'), ['kind!', 'parent', 'bark!']],
  ['a list, percent-encoded', ref('List%3CPet%3E'), ['kind!', 'parent']],
  ['a list, as written', ref('List<Pet>'), ['kind!', 'parent']],
  ['a circle of references', ref('Self'), []],
  ['a composition of itself', ref('Loop'), ['a']],
  ['another file', { $ref: 'pets.yaml#/Pet' }, []],
  ['a nullable list', { type: ['array', 'null'], items: ref('Pet') }, ['kind!', 'parent']],
  ['a pet or null', { oneOf: [ref('Pet'), { type: 'null' }] }, ['kind!', 'parent']],
  ['a map of lists', { additionalProperties: ref('List<Pet>') }, ['kind!', 'parent']],
  [
    'fields and more',
    { properties: { a: {} }, patternProperties: { '^x-': {} }, additionalProperties: { type: 'string' } },
    ['a', '^x-', '*'],
  ],
])('the fields of %s', (_, schema, fields) => {
  expect(fieldsOf(schema)).toEqual(fields)
})

test.each([
  [{ type: 'object', additionalProperties: { type: 'integer' } }, 'map<integer>'],
  [{ type: 'array', items: { oneOf: [ref('Pet'), { type: 'null' }] } }, '(object | null)[]'],
  [petShop.components.schemas.Json, 'string | anyOf (3)[] | map<anyOf (3)>'],
  [{ oneOf: [{ type: 'string' }, ref('Gone')] }, 'oneOf (2)'],
  [{ enum: ['a', 'b', null] }, 'string | null'],
])('with its document, the type of %j is %s', (schema, label) => {
  expect(schemaTypeLabel(schema, petShop)).toBe(label)
})

test.each([
  [{ anyOf: [ref('Kind'), { type: 'null' }] }, 'string | null', 'enum: [dog, cat] = dog'],
  [{ oneOf: [{ type: 'null' }, { enum: [1, 2] }] }, 'integer', 'enum: [1, 2] nullable'],
  [
    { allOf: [{ anyOf: [ref('Kind'), { type: 'null' }] }], default: 'cat' },
    'string | null',
    'enum: [dog, cat] = cat',
  ],
])('%j is told like the one thing that it may be', (schema, type, constraints) => {
  const document = {
    components: { schemas: { Kind: { type: 'string', enum: ['dog', 'cat'], default: 'dog' } } },
  }
  const resolved = resolveViewSchema(schema, document)
  expect([schemaTypeLabel(resolved, document), constraintText(resolved)]).toEqual([type, constraints])
})

test('a recursive schema opens level by level', () => {
  let schema: unknown = ref('Pet')
  for (let level = 0; level < 100; level++) {
    schema = schemaFields(schema, petShop).find(({ name }) => name === 'parent')!.schema
  }
  expect(fieldsOf(schema)).toEqual(['kind!', 'parent'])
})

test('what stands beside a reference wins, or joins its fields, and a name that only looks encoded is taken as written', () => {
  expect(resolveViewSchema({ ...ref('Dog'), description: 'Mine' }, petShop)).toMatchObject({
    description: 'Mine',
    required: ['kind', 'bark'],
  })
  expect(fieldsOf({ ...ref('Dog'), properties: { age: {} } })).toEqual([...fieldsOf(ref('Dog')), 'age'])
  expect(resolveViewSchema(ref('a~1b%20c'), petShop)).toEqual({ title: 'odd' })
})

test('compositions that share their parts resolve at once', () => {
  const schemas: Record<string, unknown> = { L40: { properties: { end: {} } } }
  for (let level = 0; level < 40; level++) {
    const next = { $ref: `#/schemas/L${level + 1}` }
    schemas[`L${level}`] = { allOf: [next, { allOf: [next] }] }
  }
  expect(schemaFields({ $ref: '#/schemas/L20' }, { schemas })).toHaveLength(1)
})

test('alternatives carry the name that tells them best', () => {
  const schema = {
    discriminator: { propertyName: 'kind', mapping: { puss: '#/components/schemas/Cat' } },
    oneOf: [ref('Cat'), ref('Dog'), ref('Fish'), ref('Gone'), { type: 'null' }, { properties: {} }],
  }
  expect(compositionOptions(schema, petShop).map(({ label }) => label)).toEqual([
    'puss',
    'dog',
    'Fish',
    'null',
    'Option 6',
  ])
  expect(compositionOptions({ allOf: [ref('Cat')] }, petShop)).toEqual([])
})

test('a discriminator alone tells the kinds, and none of them lists the kinds again', () => {
  const Animal = {
    properties: { kind: {} },
    discriminator: { propertyName: 'kind', mapping: { cat: 'Puss', dog: '#/components/schemas/Gone' } },
  }
  const Puss = { allOf: [ref('Animal'), { properties: { lives: {} } }] }
  const document = { components: { schemas: { Animal, Puss } } }
  const [cat, ...others] = compositionOptions(Animal, document)
  expect([cat!.label, fieldsOf(cat!.schema, document), others]).toEqual(['cat', ['kind', 'lives'], []])
  expect(compositionOptions(resolveViewSchema(cat!.schema, document), document)).toEqual([])
})

test('the places of a tuple are its fields', () => {
  const tuple = {
    type: 'array',
    prefixItems: [{ type: 'number' }, { type: 'string' }],
    items: { type: 'null' },
  }
  expect(fieldsOf(tuple)).toEqual(['[0]', '[1]', '[2…]'])
})

test('fields beside alternatives belong to each; a kind does not list the kinds again', () => {
  const options = compositionOptions(petShop.components.schemas.Shape, petShop)
  expect(options.map(({ label, schema }) => [label, fieldsOf(schema)])).toEqual([
    ['Circle', ['area', 'radius']],
    ['area, name', ['area!']],
  ])
  expect(compositionOptions(resolveViewSchema(ref('Circle'), petShop), petShop)).toEqual([])
})

test('media types that hold the same are told together', () => {
  const content = {
    'application/json': { schema: { type: 'array', items: {} } },
    'text/plain': { schema: { type: 'string' } },
    'application/xml': { schema: { type: 'array', items: {}, xml: { wrapped: true } } },
    'image/png': {},
  }
  expect(schemasByMediaType(content, petShop).map(({ types }) => types)).toEqual([
    ['application/json', 'application/xml'],
    ['text/plain'],
  ])
})

test('an operation says how to sign in, or else its document does', () => {
  const tokenUrl = 'https://a.test/token'
  const document = {
    security: [{ key: [] }],
    components: {
      securitySchemes: {
        key: { type: 'apiKey', in: 'header', name: 'x-key', description: ' Ask for one. ' },
        login: { type: 'oauth2', flows: { clientCredentials: { tokenUrl, scopes: { read: 'Look' } } } },
        token: { type: 'http', scheme: 'Bearer' },
      },
    },
  }
  const inWords = (operation: Operation) =>
    signInChoices({ raw: operation }, document).map((choice) =>
      choice.map(({ kind, place, scopes, description, addresses }) =>
        [kind, place, ...scopes.map(({ name, meaning }) => `${name}=${meaning}`), description]
          .concat(addresses.map(({ label, url, flow }) => `${label} ${flow} ${url}`))
          .filter(Boolean)
          .join(', '),
      ),
    )
  const key = 'API key, header: x-key, Ask for one.'
  expect(inWords({})).toEqual([[key]])
  expect(inWords({ security: [] })).toEqual([])
  expect(inWords({ security: [{}, { login: ['read'], key: [] }, { token: [] }] })).toEqual([
    [`OAuth 2.0, read=Look, Token URL clientCredentials ${tokenUrl}`, key],
    ['Bearer token'],
    [],
  ])
})

test.each([
  [{ type: 'string', examples: ['a', 'b'] }, undefined, 'a'],
  [
    { type: 'integer', example: 0 },
    { examples: { one: { value: { big: true } }, two: { dataValue: 2 } } },
    '2',
  ],
  [{ enum: ['a'], example: 'a' }, undefined, undefined],
  [{ type: 'string', example: 'x'.repeat(61) }, undefined, undefined],
])('the example for %j and %j is %s', (schema, parameter, example) => {
  expect(exampleTexts(schema, {}, parameter)[0]).toBe(example)
})
