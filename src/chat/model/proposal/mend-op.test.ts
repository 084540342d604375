import { expect, test } from 'vitest'
import { mendOp } from './mend-op'

const id = { name: 'id', in: 'path', required: true, schema: { type: 'string' } }
const document = {
  paths: {
    '/pets/{id}': {
      get: { parameters: [{ ...id, description: 'Of the pet' }], responses: { 200: { description: 'It' } } },
    },
    '/cats/{id}': { parameters: [id] },
  },
}
const get = (more: object) => ({ get: { responses: {}, ...more } })

test.each<[string, string[], unknown, unknown, string[]]>([
  [
    'what responses lack',
    ['paths', '/a'],
    get({ responses: { 201: {}, '4xx': { description: 'No' } } }),
    get({ responses: { 201: { description: 'Created' }, '4XX': { description: 'No' } } }),
    ['Response 201 was given a description.'],
  ],
  [
    'what the path asks for',
    ['paths', '/a/{id}'],
    get({}),
    get({ parameters: [id] }),
    ['Parameter "id" was added.'],
  ],
  [
    'a parameter as Swagger 2 has it',
    ['paths', '/a/{id}', 'get', 'parameters', '-'],
    { name: 'id', in: 'path', type: 'integer', description: 'Its number' },
    { ...id, schema: { type: 'integer' }, description: 'Its number' },
    ['Parameter "id" was marked as required.', 'Parameter "id" was given a schema.'],
  ],
  [
    'what stood there before',
    ['paths', '/pets/{id}', 'get'],
    { responses: { 200: {} } },
    {
      parameters: [{ ...id, description: 'Of the pet' }],
      responses: { 200: { description: 'It' } },
    },
    ['Response 200 was given a description.', 'Parameter "id" was added.'],
  ],
  ['nothing where the whole path has it', ['paths', '/cats/{id}'], get({}), get({}), []],
  [
    'nothing where a reference may tell',
    ['paths', '/a/{id}', 'get'],
    { parameters: [{ $ref: '#/components/parameters/Id' }], responses: { 200: { $ref: '#/x' } } },
    { parameters: [{ $ref: '#/components/parameters/Id' }], responses: { 200: { $ref: '#/x' } } },
    [],
  ],
  ['nothing of a schema', ['components', 'schemas', 'A'], { properties: {} }, { properties: {} }, []],
])('%s is filled in', (_, path, value, mended, sentences) => {
  const said: string[] = []
  const op = mendOp({ op: 'add', path, value }, document, (sentence) => said.push(sentence))
  expect([op.value, said]).toEqual([mended, sentences])
})
