import { expect, test } from 'vitest'
import { checkOpenApiStructure } from './structure'

const id = { in: 'path', name: 'id', required: true, schema: {} }
const ok = { 200: { description: '' } }
const document = (paths: object, more: object = {}) => ({
  openapi: '3.1.0',
  info: { title: 'Pets', version: '1' },
  paths,
  ...more,
})
const at = (path: string, operation: object, item: object = {}) =>
  document({ [path]: { ...item, get: { responses: ok, ...operation } } })
const components = {
  responses: { Pet: { description: '' }, Loop: { $ref: '#/components/responses/Loop' } },
  parameters: { id },
}

test.each([
  at('/pets/{id}', { parameters: [id] }),
  at('/pets/{id}', {}, { parameters: [id] }),
  at('/pets/{id+}', { parameters: [{ $ref: 'shared.yaml#/id' }] }),
  at('/pets', {
    responses: { '2XX': { $ref: 'shared.yaml#/ok' }, default: { description: '' }, 'x-note': 1 },
  }),
  { ...at('/{id}', { parameters: [{ $ref: '#/components/parameters/id' }] }), components },
  document({ 'x-note': 1, '/pets': { additionalOperations: { LINK: { responses: ok } } } }),
])('a sound document passes: %j', (sound) => {
  expect(() => checkOpenApiStructure(sound)).not.toThrow()
})

test.each<[object, string]>([
  [{ ...document({}), openapi: '2.0' }, 'Changes must preserve an OpenAPI 3 document with info and paths.'],
  [document({ pets: {} }), 'Invalid OpenAPI path item.'],
  [document({ '/a': { additionalOperations: [] } }), 'additionalOperations must be an object.'],
  [document({ '/a': { additionalOperations: { 'A B': {} } } }), 'Invalid HTTP method: A B'],
  [at('/a', { responses: {} }), 'GET /a must define responses.'],
  [at('/a', { responses: { '2xx': {} } }), 'GET /a: invalid response status "2xx".'],
  [at('/a', { responses: { 200: {} } }), 'GET /a: response 200 must define a description.'],
  [
    { ...at('/a', { responses: { 200: { $ref: '#/components/responses/Loop' } } }), components },
    'Circular parameter reference: #/components/responses/Loop',
  ],
  [at('/a', { parameters: [{ $ref: '#/gone' }] }), 'Unresolved parameter reference: #/gone'],
  [at('/a', { parameters: {} }), 'OpenAPI parameters must be an array.'],
  [at('/a', { parameters: [null] }), 'GET /a has an invalid parameter.'],
  [
    at('/{id}', {}),
    'GET /{id}: path parameter "id" must be declared with in: path, required: true and a schema.',
  ],
  [at('/a', { parameters: [id] }), 'GET /a: path parameter "id" is not present in the path template.'],
  [
    at('/{id}', { parameters: [{ ...id, required: 'true' }] }),
    'GET /{id}: path parameter "id" must set required: true.',
  ],
  [
    at('/{id}', { parameters: [{ ...id, schema: undefined }] }),
    'GET /{id}: path parameter "id" must define schema or content.',
  ],
  [
    at('/a', { parameters: [{ name: 'page', schema: {} }] }),
    'GET /a: parameter "page" must set "in" to path, query, header or cookie.',
  ],
  [
    at('/a', { parameters: [{ in: 'query', name: 'page' }] }),
    'GET /a: query parameter "page" must define schema or content.',
  ],
])('%j is refused', (broken, message) => {
  expect(() => checkOpenApiStructure(broken)).toThrow(message)
})

test('what was wrong before is no reason to refuse a change, but the same fault once more is', () => {
  const wrong = { get: { responses: {} } }
  const before = document({ '/a': wrong, '/b': { get: { responses: ok, parameters: {} } } })
  expect(() => checkOpenApiStructure({ ...before, tags: [] }, before)).not.toThrow()
  const more = document({ ...before.paths, '/c': { get: { responses: ok, parameters: {} } } })
  expect(() => checkOpenApiStructure(more, before)).toThrow('OpenAPI parameters must be an array.')
})
