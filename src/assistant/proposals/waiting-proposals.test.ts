// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest'
import { createConversation } from '../../chat/conversation/conversation'
import type { PatchCard } from '../../chat/model/cards'
import { useDocumentStore } from '../../documents/use-document-store'
import { createNextStep } from './next-step'
import { reopen } from './reopen'

afterEach(() => vi.useRealTimers())

async function open(id: string) {
  const value = 'openapi: 3.2.0\npaths: {/a: {get: {}}, /b: {get: {}}}\n'
  const shop = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  const conversation = createConversation({ id, documentId: 'shop', onRestored: async () => {} })
  await vi.waitFor(() => expect(conversation.store.getState().history).toBe('read'))
  return conversation
}

test('of the proposals of an earlier day only those wait that nobody has decided on', async () => {
  const conversation = await open('shop:1')
  const statuses = ['applied', 'pending', 'rejected', 'superseded'] as const
  const cards = statuses.map((status): PatchCard => {
    const affects = { paths: [], resources: [] }
    return { type: 'patch', cardId: status, summary: '', affects, ops: [], seen: null, status }
  })
  conversation.append('', cards)
  reopen(conversation)
  expect([...conversation.store.getState().pendingPatches.keys()]).toEqual(['pending'])
})

test('after several proposals in a row the model is asked once how to go on', async () => {
  const conversation = await open('shop:2')
  const plan = ['/a', '/b', '/c'].map((path) => ({ path, method: 'get' }))
  conversation.store.setState({ plan })
  vi.useFakeTimers()
  const ask = vi.fn()
  const { decide, cancel } = createNextStep(conversation, ask)
  for (const cardId of ['first', 'second']) decide(cardId, { paths: {} })
  vi.advanceTimersByTime(5000)
  expect(ask).toHaveBeenCalledTimes(1)
  decide('third', { paths: {} })
  cancel()
  vi.advanceTimersByTime(5000)
  expect(ask).toHaveBeenCalledTimes(1)
})
