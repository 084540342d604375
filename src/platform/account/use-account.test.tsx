// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useAccount } from './use-account'

/**
 * The number left is what tells one answer from another in the tests below.
 */
const account = (remaining: number) => ({
  success: true,
  account: { user: { displayName: 'Ann' }, credits: { name: 'Free', remaining } },
})
/**
 * Without the code "not_configured" this is an ordinary error to `readAccount`, so the hook
 * reports 'loadError' and not 'noService'.
 */
const failure = { success: false, error: 'It does not answer.' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('an account stays in view while its service is away, and goes when its user signs out', async () => {
  const summary = vi.fn(async (): Promise<object> => failure)
  const signOut = vi.fn(async (): Promise<object> => failure)
  vi.stubGlobal('accountApi', { summary, signOut })
  const { result, unmount } = renderHook(useAccount)
  // Advancing inside `act` also lets the promises of a load settle and React render before the
  // next look.
  const after = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
  const shown = () => [result.current.summary?.credits.remaining, result.current.problem]
  // No time needs to pass: the first load starts with the mount, and only its promises are
  // awaited.
  await after(0)
  expect(shown()).toEqual([undefined, 'loadError'])
  summary.mockResolvedValue(account(5))
  await after(60_000)
  expect(shown(), 'by itself').toEqual([5, undefined])

  summary.mockResolvedValue(failure)
  // The failed load sets the problem but leaves the summary, so the 5 stands beside 'loadError'.
  await act(() => result.current.refresh())
  expect([...shown(), result.current.upToDate, result.current.refreshing]).toEqual([
    5,
    'loadError',
    false,
    false,
  ])
  summary.mockResolvedValue(account(4))
  await act(() => result.current.refresh())
  expect([...shown(), result.current.upToDate]).toEqual([4, undefined, true])
  await after(3000)
  expect(result.current.upToDate).toBe(false)
  summary.mockResolvedValue(account(3))
  // A load that nobody asked for by hand brings new figures without setting `upToDate`.
  await act(async () => void window.dispatchEvent(new Event('korrindal:credits-changed')))
  expect(shown()).toEqual([3, undefined])

  // `signOut` still answers with a failure, so the hook reaches its catch before it clears the
  // summary.
  await act(() => result.current.signOut())
  expect(shown()).toEqual([3, 'logoutError'])
  signOut.mockResolvedValue({ success: true })
  summary.mockResolvedValue(failure)
  await act(() => result.current.signOut())
  expect(shown()).toEqual([undefined, 'loadError'])
  unmount()
  // The interval is the one timer still running here, and unmounting must clear it.
  expect(vi.getTimerCount()).toBe(0)
})

test('who has signed out is not shown again by an answer that was on its way', async () => {
  let answer = () => {}
  const summary = vi.fn(async (): Promise<object> => account(5))
  vi.stubGlobal('accountApi', { summary, signOut: async () => ({ success: true }) })
  const { result } = renderHook(useAccount)
  await act(() => vi.advanceTimersByTimeAsync(0))
  expect(result.current.summary?.credits.remaining).toBe(5)
  // This answer is held back until `answer` is called, so the refresh is still under way when the
  // user signs out.
  summary.mockReturnValueOnce(new Promise((resolve) => (answer = () => resolve(account(4)))))
  await act(async () => void result.current.refresh())
  summary.mockResolvedValue(failure)
  await act(() => result.current.signOut())
  // Signing out has put another request in `asked`, so the late 4 is dropped before it reaches the
  // summary.
  await act(async () => answer())
  expect([result.current.summary, result.current.refreshing]).toEqual([undefined, false])
})
