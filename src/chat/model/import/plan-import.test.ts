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
