/*
 * Builds the index of one small API and compares the complete list, so the order of the entries,
 * the escaping of their pointers and the handling of references are fixed together.
 */
import { expect, test } from 'vitest'
import { parseYaml } from '../../../openapi/parse-spec'
import { buildSchemaSourceIndex } from './schema-source-index'

test('every schema of an API is listed with its place and its fields', () => {
  const document = parseYaml(`
openapi: 3.2.0
paths:
  /pets/{id}:
    parameters: [{ $ref: '#/components/parameters/Id' }]
    get:
      responses:
        200: { content: { text/event-stream: { itemSchema: { properties: { at: {} } } } } }
    post:
      parameters:
      - { name: dry, in: query, schema: { type: boolean } }
      requestBody: { content: { application/json: { schema: { properties: { name: {}, age: {} } } } } }
      responses: { 404: { $ref: '#/components/responses/Gone' } }
components: { schemas: { Pet/Cat: { $ref: '#/components/schemas/Animal' } } }`)
  // A bare reference has no `in` and no `schema`, so its kind ends in `reference` and its location
  // is the parameter itself. It belongs to the path item, which both operations take over, hence
  // one entry under GET and one under POST.
  const id = { kind: 'parameter:reference', fields: [], ref: '#/components/parameters/Id' }
  // A slash within a key is written `~1` in a JSON pointer, so the key `/pets/{id}` becomes
  // `~1pets~1{id}`.
  const place = '/paths/~1pets~1{id}'
  expect(buildSchemaSourceIndex(document)).toEqual([
    { operation: 'GET /pets/{id}', location: `${place}/parameters/0`, ...id },
    {
      operation: 'GET /pets/{id}',
      location: `${place}/get/responses/200/content/text~1event-stream/itemSchema`,
      kind: 'response',
      fields: ['at'],
    },
    { operation: 'POST /pets/{id}', location: `${place}/parameters/0`, ...id },
    {
      operation: 'POST /pets/{id}',
      location: `${place}/post/parameters/0/schema`,
      kind: 'parameter:query',
      fields: [],
    },
    {
      operation: 'POST /pets/{id}',
      location: `${place}/post/requestBody/content/application~1json/schema`,
      kind: 'request',
      fields: ['name', 'age'],
    },
    {
      operation: 'POST /pets/{id}',
      location: `${place}/post/responses/404`,
      kind: 'response',
      fields: [],
      ref: '#/components/responses/Gone',
    },
    {
      operation: 'shared',
      location: '/components/schemas/Pet~1Cat',
      kind: 'component',
      fields: [],
      ref: '#/components/schemas/Animal',
    },
  ])
  // Text that was never parsed is no record: it yields an empty list, not an error.
  expect(buildSchemaSourceIndex('{')).toEqual([])
})
