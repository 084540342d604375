// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { documentRecords } from '../../documents/records/document-records'
import { openChatHistory } from './chat-history'
import { useConversationStore } from './conversation-store'
import { useConversationTitle } from './conversation-titles'

const documents = () => useConversationStore.getState().documents

test('a document has one conversation at least, and one that is shown', () => {
  const { create, select, remove } = useConversationStore.getState()
  // `pets` isn't in the store yet, so the new conversation joins the one that `conversationsOf`
  // supplies.
  const second = create('pets')
  expect(documents().pets).toEqual({ ids: ['pets', second], active: second })
  select('pets', 'pets')
  remove('pets', second)
  expect(documents().pets).toEqual({ ids: ['pets'], active: 'pets' })
  // Taking the last one starts another under a new id; the document's own id isn't used a second
  // time.
  remove('pets', 'pets')
  const { ids, active } = documents().pets!
  expect(ids).toEqual([active])
  expect(active).toMatch(/^pets:chat:/)
})

test('a conversation that only the history knows after a crash comes back to its document', async () => {
  const said = (content: string) => ({
    messages: [{ role: 'user', content }],
    memory: { summary: '', turns: [] },
  })
  // `shop` is in the list anyway, and the one without messages has no title, so only `shop:chat:1`
  // is to be joined.
  const stored = {
    'shop:chat:1': said('Add orders'),
    shop: said('Add pets'),
    'shop:chat:2': { messages: [] },
  }
  await openChatHistory().write(stored as never, [])
  await documentRecords.fill('shop')
  // Mounting the hook starts the reading of the titles; when they are there, `onTitlesRead` joins
  // what the filled document lacks.
  const { result } = renderHook(() => useConversationTitle('shop:chat:1'))
  await vi.waitFor(() => expect(result.current).toBe('Add orders'))
  expect(documents().shop).toEqual({ ids: ['shop', 'shop:chat:1'], active: 'shop' })
})
