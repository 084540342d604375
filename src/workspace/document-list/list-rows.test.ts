/*
 * Checks the flattening of documents and conversations into rows, including which conversation is
 * marked active.
 */
import { expect, test } from 'vitest'
import { listRows } from './list-rows'

test('a document that is opened has its conversations below it, a closed one hides them', () => {
  const conversations = { ids: ['first', 'second'], active: 'second' }
  // Both documents get the same conversations, so the bank lacks them only because it is closed.
  const rows = listRows(
    ['shop', 'bank'],
    (id) => id === 'shop',
    () => conversations,
  )
  expect(rows).toEqual([
    { kind: 'document', documentId: 'shop', isExpanded: true },
    { kind: 'conversation', documentId: 'shop', conversationId: 'first', isActive: false },
    { kind: 'conversation', documentId: 'shop', conversationId: 'second', isActive: true },
    { kind: 'document', documentId: 'bank', isExpanded: false },
  ])
})
