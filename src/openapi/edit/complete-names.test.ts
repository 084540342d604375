/*
 * Completes a document that is compared with an earlier state, then completes the result once more
 * to see that nothing changes the second time.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../document'
import { listOperations } from '../path-item'
import { completeNames } from './complete-names'

test('new operations get names that none has; a tag goes with its last operation, unless somebody has described it', () => {
  // `gone` has lost its last operation and says nothing but its name, so it goes. `pets` lost its
  // operation too, but has a description. `never used` had no operation before either, so it
  // stays.
  const tags = [
    { name: 'pets', description: 'Ours' },
    { name: 'never used' },
    { name: 'gone' },
    { name: 'kept' },
  ]
  const old = { get: { tags: ['kept'] } }
  const before = { paths: { '/pets': { get: { tags: ['pets', 'gone'] } }, '/old': old }, tags }
  const after = {
    openapi: '3.1.0',
    tags,
    paths: {
      '/old': old,
      '/users/{id}/pets': { get: { tags: ['new'] }, post: { operationId: 'mine' } },
      '/users/{id}-pets': { get: {} },
      '/': { delete: {} },
    },
  }
  const done = completeNames(after as unknown as OpenApiDocument, before as unknown as OpenApiDocument)
  expect(done.tags).toEqual([tags[0], tags[1], tags[3], { name: 'new' }])
  const { '/old': same, ...others } = done.paths!
  expect(same).toEqual(old)
  const ids = Object.values(others).flatMap((item) =>
    listOperations(item).map(([, each]) => each.operationId),
  )
  expect(ids.slice(0, 2)).toEqual(['getUsersByIdPets', 'mine'])
  // Both `/users/{id}/pets` and `/users/{id}-pets` come to the same words, so the later one must
  // get something appended.
  expect(ids[2]).toMatch(/^getUsersByIdPets./)
  expect(ids[3]).toBe('deleteRoot')
  const untouched = completeNames(done, done)
  expect(untouched).toEqual(done)
})
