/*
 * Checks that references in sample rows hold the very keys that the other tables' sample rows
 * show.
 */
import { expect, test } from 'vitest'
import { extractEntities } from '../core/entities/extract-entities'
import { alignedSampleRows } from './aligned-sample-rows'

test('sample rows of related tables join, through shared keys as well', () => {
  const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const entities = extractEntities({
    components: {
      schemas: {
        User: { properties: { id: { type: 'string', format: 'uuid' } } },
        Profile: { properties: { id: ref('User') } },
        Photo: { properties: { id: { type: 'integer' }, profile: ref('Profile'), parent: ref('Photo') } },
      },
    },
  })
  const rowsOf = (name: string) =>
    alignedSampleRows(entities.find((entity) => entity.name === name)!, entities).rows
  const users = rowsOf('User').map(([id]) => id)
  expect(users).toHaveLength(8)
  // Photo.profile leads over Profile.id to User.id, and parent leads back to Photo.id, so the
  // first row is 1, the first user's id, 1.
  expect(rowsOf('Photo')).toEqual(users.map((user, index) => [index + 1, user, index + 1]))
})
