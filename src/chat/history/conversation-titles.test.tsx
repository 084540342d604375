// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { learnTitles, onTitlesRead, useConversationTitle } from './conversation-titles'

test('titles that could not be read once are there for the next who asks, under what was learned since', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const titles = vi
    .fn()
    .mockRejectedValueOnce(new Error('It is locked.'))
    .mockResolvedValue({ success: true, titles: { a: 'Orders', b: 'Old' } })
  vi.stubGlobal('chatSessionsApi', { titles })
  const onRead = vi.fn()
  onTitlesRead(onRead)
  const first = renderHook(() => useConversationTitle('a'))
  // The error is logged after `loading` has been cleared, so from here on the next hook that
  // mounts starts a new read.
  await vi.waitFor(() => expect(console.error).toHaveBeenCalled())
  expect(first.result.current).toBeUndefined()
  // The second read brings `Old` for `b`; what is known already is laid over it.
  learnTitles({ b: 'New' })
  const second = renderHook(() => useConversationTitle('b'))
  await vi.waitFor(() => expect(onRead).toHaveBeenCalledOnce())
  first.rerender()
  expect([first.result.current, second.result.current]).toEqual(['Orders', 'New'])
  // `loading` stays set after a read that succeeded, so the count stays at two: one failed, one
  // good.
  renderHook(() => useConversationTitle('a'))
  expect(titles).toHaveBeenCalledTimes(2)
})
