import { expect, test } from 'vitest'
import { planImport } from './plan-import'

test('operations bring along how their whole document signs in, unless they say it themselves', () => {
  const bearer = { type: 'http', scheme: 'bearer' }
  const given = {
    openapi: '3.2.0',
    security: [{ bearer: [] }],
    paths: { '/a': { get: { summary: 'A' } }, '/login': { post: { security: [] } } },
    components: { securitySchemes: { bearer } },
  }
  const { ops } = planImport({ openapi: '3.2.0', paths: {} }, given, 'postman')
  expect(ops).toEqual([
    { op: 'add', path: ['paths', '/a'], value: { get: { summary: 'A', security: [{ bearer: [] }] } } },
    { op: 'add', path: ['paths', '/login'], value: { post: { security: [] } } },
    { op: 'add', path: expect.arrayContaining(['components']), value: expect.anything() },
  ])
})

test.each([
  ['https://shop.test', '/v1/users/42', 'get', []],
  ['https://shop.test/v1', '/users/{id}', 'get', []],
  ['http://localhost:3000', '/v1/users/{id}', 'delete', ['paths', '/users/{userId}', 'delete']],
  ['https://shop.test', '/v1/users/{id}/orders', 'put', ['paths', '/users/{userId}/orders']],
  ['https://shop.test', '/v1/users/me', 'get', ['paths', '/users/me']],
  ['https://shop.test', '/v2/users', 'get', ['paths', '/v2/users']],
])('a request to %s%s (%s) finds its place in the document', (server, path, method, place) => {
  const userId = { name: 'userId', in: 'path', required: true, schema: { type: 'integer' } }
  const open = {
    openapi: '3.2.0',
    servers: [{ url: 'https://shop.test/v1' }],
    paths: { '/users/{userId}': { get: { parameters: [userId] } } },
  }
  const parameters = [
    { name: 'id', in: 'path', required: true, schema: {} },
    { name: 'dry', in: 'query' },
  ]
  const given = { servers: [{ url: server }], paths: { [path]: { [method]: { parameters } } } }
  const { ops } = planImport(open, given, 'curl')
  expect(ops.map((op) => op.path)).toEqual(place.length > 0 ? [place] : [])
  const known = { parameters: [userId, parameters[1]] }
  if (method === 'delete') expect(ops[0]!.value).toEqual(known)
  if (method === 'put') expect(ops[0]!.value).toEqual({ put: known })
})
