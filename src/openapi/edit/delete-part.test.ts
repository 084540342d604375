/*
 * Deletes parts by their pointers from one document and expects the rest to stay as it was. The
 * cases cover an operation beside others, the last one of a path, a schema, and operations that
 * stand behind a reference.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../document'
import { deletePart } from './delete-part'

/**
 * Two paths refer to this item, so deleting its operation through one would take it from the
 * other. `fish` has a single user and can be emptied.
 */
const animals = { $ref: '#/components/pathItems/animals' }
const fish = { $ref: '#/components/pathItems/fish' }
const paths = {
  '/pets': { get: {}, post: {} },
  '/pets/{id}': { get: {} },
  '/cats': animals,
  '/dogs': animals,
}
const pathItems = { animals: { get: {} }, fish: { get: {} } }
const document = {
  paths: { ...paths, '/fish': fish },
  webhooks: { sold: { post: {} } },
  components: { pathItems, schemas: { Pet: {} } },
} as unknown as OpenApiDocument

// Each row gives only the top-level members that change. A slash within a path is written as
// `%2F`, because the pointer is split at slashes before its parts are decoded.
test.each([
  ['/paths/%2Fpets/get', { paths: { ...paths, '/pets': { post: {} }, '/fish': fish } }],
  [
    '/paths/%2Fpets%2F%7Bid%7D/get',
    { paths: { '/pets': paths['/pets'], '/cats': animals, '/dogs': animals, '/fish': fish } },
  ],
  ['/webhooks/sold/post', { webhooks: {} }],
  ['/components/schemas/Pet', { components: { pathItems } }],
  // The path still refers to it.
  ['/paths/%2Ffish/get', { components: { pathItems: { ...pathItems, fish: {} }, schemas: { Pet: {} } } }],
])('%s goes alone, with what held nothing else', (pointer, changed) => {
  expect(deletePart(document, pointer)).toEqual({ ...document, ...changed })
})

test('an operation that two paths have goes from neither', () => {
  expect(() => deletePart(document, '/paths/%2Fcats/get')).toThrow('/cats, /dogs share this operation')
})
