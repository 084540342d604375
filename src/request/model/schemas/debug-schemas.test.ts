/*
 * Checks how schemas are written out, picked and turned into validators for a request being
 * edited. The tests go from one schema with its references, through the request schema picked for
 * a protocol and the answer schema picked for a status, to the schemas derived from a GraphQL
 * query. Several compile the result and try values against it, so they hold to what is accepted or
 * refused and not to the exact form. The document, the reference to `Pet` and the base source are
 * shared, so no test may change them.
 */
import { buildSchema, introspectionFromSchema } from 'graphql'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../base/record'
import type { OpenApiDocument } from '../../../openapi/document'
import { type DebugSchemaSource, debugSchemas } from './debug-schemas'
import { graphqlOperationSchemas } from './graphql-operation-schemas'
import { inlineSchema } from './inline-schema'
import { responseSchemaFor } from './operation-schemas'
import { createSchemaValidator } from './schema-validator'

/**
 * `Pet` holds itself through `mother`, has text beside a reference in `name`, and requires an `id`
 * that is read-only; the tests below lean on each of these.
 */
const document: OpenApiDocument = {
  components: {
    schemas: {
      Name: { type: 'string' },
      Pet: {
        type: 'object',
        required: ['id', 'name'],
        properties: {
          id: { type: 'integer', readOnly: true },
          name: { $ref: '#/components/schemas/Name', description: 'Called by it' },
          mother: { $ref: '#/components/schemas/Pet' },
          // Named like keywords.
          nullable: { type: 'boolean' },
          example: { type: 'integer' },
        },
      },
    },
  },
}
const pet = { $ref: '#/components/schemas/Pet' }

test('a schema holds all that it refers to', () => {
  const schema = inlineSchema(pet, document) as JsonObject
  // Inner schemas are visited by their name under `properties`, so a member called "nullable" is
  // not taken for the keyword. `mother` comes to `Pet` a second time on the same path, and the
  // circle ends there in an empty schema.
  expect(schema.properties).toMatchObject({
    name: { allOf: [{ type: 'string' }, { description: 'Called by it' }] },
    mother: {},
    nullable: { type: 'boolean' },
    example: { type: 'integer' },
  })
  // Results are kept by the identity of schema and document, so `toBe` holds only because the same
  // `pet` object is passed again.
  expect(inlineSchema(pet, document)).toBe(schema)
  expect(inlineSchema({ type: 'string', nullable: true })).toEqual({
    anyOf: [{ type: 'string' }, { type: 'null' }],
  })
  const file = { type: 'string', format: 'binary' }
  expect(inlineSchema(file)).toEqual(file)
})

// An object type alone counts as saying nothing, and a reference that leads nowhere becomes an
// empty schema.
test.each([[{ type: 'object' }], [true], [{}], [undefined], [{ $ref: '#/nowhere' }]])(
  '%j says nothing',
  (schema) => expect(inlineSchema(schema, document)).toBeUndefined(),
)

// Stopping at repeated references is not enough here: every schema links to all 30, so the paths
// without a repeat are far too many. The limit on visited schemas has to end it.
test('schemas that refer to each other a lot end where it gets too much', () => {
  const names = Array.from({ length: 30 }, (_, index) => `S${index}`)
  const all = Object.fromEntries(names.map((name) => [name, { $ref: `#/components/schemas/${name}` }]))
  const linked: OpenApiDocument = {
    components: { schemas: Object.fromEntries(names.map((name) => [name, { properties: all }])) },
  }
  expect(JSON.stringify(inlineSchema(all.S0, linked)).length).toBeLessThan(1_000_000)
})

const source: Omit<DebugSchemaSource, 'protocol'> = {
  document,
  operation: { requestBody: { content: { 'application/json': { schema: pet } } } },
  protocolConfig: {},
  messageGroups: [],
  selectedMessage: '',
  bodyType: 'application/json; charset=utf-8',
  body: '',
  discovery: null,
}

test('what the server makes up need not be sent', () => {
  const { request } = debugSchemas({ ...source, protocol: 'http' })
  const check = createSchemaValidator().compile(request!)
  // `id` is required in the document but read-only, so a request passes without it. The second
  // value fails since `name` is still required.
  expect(check({ name: 'Rex' })).toBe(true)
  expect(check({ id: 1 })).toBe(false)
})

test('a call of a discovered tool is checked with its envelope', () => {
  const { request } = debugSchemas({
    ...source,
    protocol: 'mcp',
    body: '{"method":"tools/call","params":{"name":"add"}}',
    discovery: {
      capabilities: [
        {
          kind: 'tool',
          name: 'add',
          inputSchema: { type: 'object', required: ['a'], properties: { a: {} } },
        },
      ],
    },
  })
  // The name in the body picks the discovered tool, whose input schema then stands under
  // `params.arguments`. `a` may have any value but must be there.
  const check = createSchemaValidator().compile(request!)
  const call = (args: object) => ({ method: 'tools/call', params: { name: 'add', arguments: args } })
  expect([check(call({ a: 1 })), check(call({}))]).toEqual([true, false])
})

// An exact status goes before a range, and a range before the default: 404 finds "4XX", while 500
// and a missing status fall through to "default".
test.each([
  [404, '4xx'],
  [200, 'ok'],
  [undefined, 'other'],
  [500, 'other'],
])('the schema of an answer with status %s', (status, title) => {
  const answer = (text: string) => ({ content: { 'application/*': { schema: { title: text } } } })
  const operation = { responses: { 200: answer('ok'), '4XX': answer('4xx'), default: answer('other') } }
  expect(responseSchemaFor(operation, status, 'application/json', document)).toEqual({ title })
})

test('a GraphQL query tells the schemas of its variables and its answer', () => {
  const introspection = introspectionFromSchema(
    buildSchema(`
      input Filter { name: String!, and: Filter, limit: Int = 5 }
      enum Kind { CAT DOG }
      type Pet { id: ID!, kind: Kind, friends: [Pet!] }
      type Query { pets(filter: Filter!, first: Int): [Pet] }
    `),
  ) as unknown as JsonObject
  const query = `query Q($filter: Filter!, $first: Int = 3) {
    pets(filter: $filter, first: $first) { number: id ...More }
  }
  fragment More on Pet { kind friends { id } }`
  const { variables, response, errors } = graphqlOperationSchemas(introspection, query)
  expect(errors).toEqual([])
  const ajv = createSchemaValidator()
  const checkVariables = ajv.compile(variables!)
  expect(checkVariables({ filter: { name: 'Rex', and: null } })).toBe(true)
  // `filter` is non-null without a default and must be given; `first` may be left out.
  expect(checkVariables({ first: 1 })).toBe(false)
  expect(checkVariables({ filter: { name: 'Rex', age: 1 } })).toBe(false)
  const checkResponse = ajv.compile(response!)
  expect(checkResponse({ data: { pets: [{ number: 'a', kind: 'CAT', friends: null }] } })).toBe(true)
  // Members of an answer are not required, so it is the unknown enum value that gets refused, not
  // the missing `number`.
  expect(checkResponse({ data: { pets: [{ kind: 'BIRD' }] } })).toBe(false)

  // With two operations and no name there is none to pick, which gives no schemas and no errors.
  // Broken text gives one error, blank text an empty list.
  expect(graphqlOperationSchemas(introspection, 'query A { __typename } query B { __typename }')).toEqual({})
  expect(graphqlOperationSchemas(introspection, '{ pets').errors).toHaveLength(1)
  expect(graphqlOperationSchemas(introspection, ' ').errors).toEqual([])
})
