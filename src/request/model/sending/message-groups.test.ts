/*
 * Checks that a plain text becomes a text message, an object keeps its fields, and null is dropped
 * without failing the list.
 */
import { expect, test } from 'vitest'
import { normalizeMessageGroups } from './message-groups'

test('messages that a document has as plain texts can be sent, and are saved with the others', () => {
  expect(normalizeMessageGroups(['hello', null, { name: 'Join', type: 'json', body: '{}' }])).toMatchObject([
    { type: 'text', body: 'hello' },
    { name: 'Join', type: 'json', body: '{}' },
  ])
})
