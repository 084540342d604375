import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isOnlyPage } from './only-page'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Locks of a browser that needs its time, and maybe of another page that keeps the one in question. */
function browserWith({ otherPage }: { otherPage: boolean }) {
  const request = (_: string, { signal }: LockOptions, hold: () => unknown) =>
    new Promise((_, reject) => {
      signal!.addEventListener('abort', reject)
      if (!otherPage) setTimeout(hold, 3000)
    })
  const query = async () => ({ held: otherPage ? [{ name: 'korrindal.page' }] : [] })
  vi.stubGlobal('navigator', { locks: { request, query } })
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {}, removeItem() {} })
}

test.each([
  { otherPage: false, isOnly: true },
  { otherPage: true, isOnly: false },
])('a page that waits is the only one unless another is there: $otherPage', async ({ otherPage, isOnly }) => {
  browserWith({ otherPage })
  const answer = isOnlyPage(async () => {})
  await vi.advanceTimersByTimeAsync(4000)
  expect(await answer).toBe(isOnly)
})
