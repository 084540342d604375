// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { tabActions, tabsOf } from './workspace-tabs'

test('closing a tab takes a quick request along that was never saved, and no other', () => {
  const { add, addDraft } = useScratchRequestStore.getState()
  const { openScratch, closeScratch } = tabActions('shop')
  const [saved, draft] = [add('shop', 'http'), addDraft('shop', 'http')]
  // The tabs are first read inside this loop, when the draft exists already and gets a tab by
  // itself. Opening it then only selects it, so the overview and two requests make three.
  for (const { id } of [saved, draft]) openScratch(id)
  expect(tabsOf('shop').getState().tabs).toHaveLength(3)
  for (const { id } of [saved, draft]) closeScratch(id)
  const found = (id: string) => findScratchRequest(useScratchRequestStore.getState(), id)?.id
  // Both tabs close, but only the draft disappears from the request store.
  expect([found(saved.id), found(draft.id)]).toEqual([saved.id, undefined])
  expect(tabsOf('shop').getState().tabs).toHaveLength(1)
})
