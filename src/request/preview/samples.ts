/*
 * Supplies the fixed data that the preview scenes start from: variables, parameter lists, a small
 * API document and a saved request. The pieces refer to each other by name, so renaming one means
 * following it through the rest: the request reuses `petParameters` and a variable, and its body
 * has the shape of the document's `Pet` schema. Scenes share these objects and have to replace
 * them rather than change them in place.
 */
import type { OpenApiDocument, Operation, Parameter } from '../../openapi/document'
import { RunnerDefaults } from '../model/runner-settings'
import { parameterKey, type SavedDebugRequest } from '../model/saved-debug-request'
import type { Variable } from '../model/variables'

/**
 * The sample texts also mention `baseUrl`, which is not in this list.
 */
export const variables: Variable[] = [
  { id: '1', name: 'petId', value: '42', scope: 'environment', enabled: true },
  { id: '2', name: 'apiToken', value: 'sk_live_4eC39HqLyjWDarj', scope: 'environment', enabled: true },
  { id: '3', name: 'database', value: 'pets', scope: 'globals', enabled: true },
  { id: '4', name: 'page', value: '2', scope: 'local', enabled: true },
]

/**
 * Covers an integer with limits, free text, a required string, an array of enum items and a date.
 * Only `limit` brings an example, so the other rows start without one.
 */
export const petParameters: Parameter[] = [
  { in: 'query', name: 'limit', schema: { type: 'integer', minimum: 1, maximum: 100 }, example: 20 },
  { in: 'query', name: 'q', description: 'Words to look for', schema: { type: 'string' } },
  { in: 'query', name: 'user_id', required: true, schema: { type: 'string' } },
  {
    in: 'query',
    name: 'tags',
    schema: { type: 'array', items: { type: 'string', enum: ['cat', 'dog', 'fish'] } },
  },
  { in: 'query', name: 'born_after', schema: { type: 'string', format: 'date' } },
]

/**
 * Names count from 1 while `place` counts from 0. Every tenth row gets a long text, beginning with
 * place 3, which is `parameter_4`, then `parameter_14`. For 200 rows that makes 20 long ones.
 */
export const manyParameters = (count: number): Parameter[] =>
  Array.from({ length: count }, (_, place) => ({
    in: 'query',
    name: `parameter_${place + 1}`,
    schema: { type: 'string' },
    example:
      place % 10 === 3 ? `{{baseUrl}}/a/long/value/that/does/not/fit `.repeat(6) : `value ${place + 1}`,
  }))

/**
 * `Pet` refers to itself through `friends`, so code that expands references has to stop somewhere.
 * The operation reaches the schema by `$ref` as well, which means it can't be understood without
 * the document.
 */
export const petStore: { document: OpenApiDocument; operation: Operation } = {
  document: {
    openapi: '3.2.0',
    components: {
      schemas: {
        Pet: {
          type: 'object',
          required: ['id', 'name'],
          properties: {
            id: { type: 'integer', readOnly: true },
            name: { type: 'string', minLength: 1, description: 'What it answers to' },
            kind: { enum: ['cat', 'dog', 'fish'] },
            friends: { type: 'array', items: { $ref: '#/components/schemas/Pet' } },
          },
        },
      },
    },
  },
  operation: {
    requestBody: { content: { 'application/json': { schema: { $ref: '#/components/schemas/Pet' } } } },
  },
}

/**
 * Some values contradict their schemas: `bird` is not one of the kinds, and `many` is not an
 * integer. `ownerId` holds a variable reference, so the literal text isn't an integer either,
 * though the variable's value is 42. Keys in `values` must come from `parameterKey` with the same
 * location and name as the parameter.
 */
export const petRequest: SavedDebugRequest = {
  serverOverrideId: null,
  url: '{{baseUrl}}/owners/{ownerId}/pets/{petId}',
  method: 'PUT',
  body: '{\n  "name": "Rex",\n  "kind": "bird"\n}',
  bodyType: 'application/json',
  headers: '{}',
  values: {
    [parameterKey('path', 'ownerId')]: { value: '{{petId}}', enabled: true },
    [parameterKey('query', 'limit')]: { value: 'many', enabled: true },
  },
  scripts: { before: '', after: '' },
  parameters: [
    { in: 'path', name: 'ownerId', required: true, schema: { type: 'integer' } },
    {
      in: 'path',
      name: 'petId',
      required: true,
      schema: { type: 'string' },
      description: 'As on its collar',
    },
    ...petParameters,
    { in: 'querystring', name: 'filter', content: { 'application/x-www-form-urlencoded': {} } },
    { in: 'header', name: 'X-Trace-Id', schema: { type: 'string', format: 'uuid' } },
  ],
  settings: RunnerDefaults,
}
