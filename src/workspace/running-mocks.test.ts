// @vitest-environment jsdom
import { act, renderHook, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useRunningMockCount } from './running-mocks'

// Answers are given out of order by hand: each call of list waits in the array under its index
// until the test settles it.
test('the count of mock servers is the newest that the host has told, for as long as anybody looks', async () => {
  const asked: { resolve: (answer: object) => void; reject: (reason: Error) => void }[] = []
  let tell = () => {}
  let isFollowed = false
  window.mockApi = {
    list: () => new Promise((resolve, reject) => asked.push({ resolve, reject })),
    onChanged(listener: () => void) {
      tell = listener
      isFollowed = true
      return () => {
        isFollowed = false
      }
    },
  } as unknown as typeof window.mockApi
  const answer = (index: number, count: number) =>
    act(async () => asked[index]!.resolve({ success: true, mocks: Array(count).fill({}) }))

  const { result, unmount } = renderHook(useRunningMockCount)
  // Mounting has asked once already, so this change makes request 1 and leaves request 0
  // overtaken.
  tell()
  await answer(1, 2)
  // The older answer comes last and says 1; the count has to stay at 2.
  await answer(0, 1)
  expect(result.current).toBe(2)
  tell()
  await act(async () => asked[2]!.reject(new Error('The line is down.')))
  expect(result.current).toBe(2)
  // Focus asks a fourth time, hence index 3.
  window.dispatchEvent(new Event('focus'))
  await answer(3, 0)
  await waitFor(() => expect(result.current).toBe(0))
  unmount()
  expect(isFollowed).toBe(false)
})
