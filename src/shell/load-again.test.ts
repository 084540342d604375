/*
 * Runs failed loads against fake timers and a map in place of the session storage, to show that
 * reloading stops at a limit until a load succeeds.
 */
import { expect, test, vi } from 'vitest'
import { hasLoaded, loadAgainWhenReachable } from './load-again'

vi.mock('../ui-kit/chunk-reload', () => ({ untilReachable: async () => {} }))

test('a page whose line broke while it was loading begins again, though not for ever', async () => {
  vi.useFakeTimers()
  const reload = vi.fn()
  const kept = new Map<string, string>()
  vi.stubGlobal('location', { reload })
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  const fail = async (times: number) => {
    for (let count = 0; count < times; count++) {
      void loadAgainWhenReachable()
      // The pause must run out here, so that this attempt is counted before the next one reads the
      // count.
      await vi.advanceTimersByTimeAsync(1000)
    }
    return reload.mock.calls.length
  }
  expect(await fail(12)).toBe(10)
  hasLoaded()
  expect(await fail(1), 'another time').toBe(11)
  vi.useRealTimers()
})
