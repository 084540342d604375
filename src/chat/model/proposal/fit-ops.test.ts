import { expect, test } from 'vitest'
import type { PatchOp } from '../cards'
import { applyOps } from './fit-ops'

const get = { summary: 'List' }
const document = {
  openapi: '3.2.0',
  paths: { '/pets': { get, additionalOperations: { COPY: {} } } },
  components: { schemas: { Pet: { required: ['id'] } }, securitySchemes: null },
}
const paths = (more: object) => ({ ...document, paths: { ...document.paths, ...more } })
const schemas = (more: object) => ({
  ...document,
  components: { ...document.components, schemas: { ...document.components.schemas, ...more } },
})

test.each<[string, PatchOp, object]>([
  [
    'paths to those that are there',
    { op: 'add', path: ['paths'], value: { '/shop': { get } } },
    paths({ '/shop': { get } }),
  ],
  [
    'a component to the others',
    { op: 'add', path: ['components'], value: { schemas: { Shop: {} } } },
    schemas({ Shop: {} }),
  ],
  [
    'an operation to its path, whatever letters it is called in',
    { op: 'add', path: ['paths', '/pets', 'POST'], value: {} },
    paths({ '/pets': { ...document.paths['/pets'], post: {} } }),
  ],
  [
    'what has no holder yet',
    { op: 'replace', path: ['components', 'securitySchemes', 'key', 'type'], value: 'http' },
    { ...document, components: { ...document.components, securitySchemes: { key: { type: 'http' } } } },
  ],
  [
    'an item at the end of a list',
    { op: 'add', path: ['components', 'schemas', 'Pet', 'required', '-'], value: 'name' },
    schemas({ Pet: { required: ['id', 'name'] } }),
  ],
  ['nothing where what should go is gone', { op: 'remove', path: ['paths', '/old'] }, document],
])('a model that has not seen all of a document adds %s', (_, op, expected) => {
  const before = structuredClone(document)
  expect(applyOps(document, [op])).toEqual(expected)
  expect(document).toEqual(before)
})
