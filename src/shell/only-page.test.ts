import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { becomeOnlyPage, isOnlyPage } from './only-page'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Locks of a browser that needs its time, and maybe of another page that keeps the one in question. */
function browserWith({ otherPage }: { otherPage: boolean }) {
  // As with real locks, the promise stays pending while the lock is held. It rejects on abort, and
  // hold runs after 3 seconds only if nobody else has the lock.
  const request = (_: string, { signal }: LockOptions, hold: () => unknown) =>
    new Promise((_, reject) => {
      signal!.addEventListener('abort', reject)
      if (!otherPage) setTimeout(hold, 3000)
    })
  const query = async () => ({ held: otherPage ? [{ name: 'korrindal.page' }] : [] })
  vi.stubGlobal('navigator', { locks: { request, query } })
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  const reload = vi.fn()
  vi.stubGlobal('location', { reload })
  const channels: { onmessage?(): Promise<void> }[] = []
  vi.stubGlobal('BroadcastChannel', function (this: object) {
    channels.push(this)
  })
  // A channel exists only once hold has run, so a page that was refused has nobody to ask and
  // doesn't reload.
  return { reload, askForPlace: () => Promise.all(channels.map((channel) => channel.onmessage?.())) }
}

test.each([
  { otherPage: false, isOnly: true },
  { otherPage: true, isOnly: false },
])('a page that waits is the only one unless another is there: $otherPage', async ({ otherPage, isOnly }) => {
  const { reload, askForPlace } = browserWith({ otherPage })
  const answer = isOnlyPage(async () => {})
  // Covers the look around at 500 ms and the lock at 3000 ms. Without another page the query finds
  // nothing and the wait goes on to true; with one it aborts the wait, which answers false.
  await vi.advanceTimersByTimeAsync(4000)
  expect(await answer).toBe(isOnly)
  await askForPlace()
  expect(reload, 'it gives way when it is asked').toHaveBeenCalledTimes(isOnly ? 1 : 0)
})

/** One tab, loaded again and again, beside another page that the host knows. */
function tabWith({ otherPage }: { otherPage: boolean }) {
  const kept = new Map<string, string>()
  const reload = vi.fn()
  let giveWay = async () => {}
  const recordsApi = {
    onGiveWay: (callback: typeof giveWay) => {
      giveWay = callback
    },
    workHere: vi.fn(async (_patienceMs: number) => !otherPage),
    takeOver: vi.fn(async () => {
      // workHere reads the same variable, so its next call grants the place.
      otherPage = false
    }),
  }
  vi.stubGlobal('window', { recordsApi })
  vi.stubGlobal('location', { reload })
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  // Wrapped in a function, since isOnlyPage registers the real callback only after this object is
  // made.
  return { reload, workHere: recordsApi.workHere, giveWay: () => giveWay() }
}

test('a page gives way once its work is written, and not before', async () => {
  const { reload, workHere, giveWay } = tabWith({ otherPage: false })
  // Fails once only: the first request to give way must leave the page as it is, and the second
  // can succeed.
  const flush = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('The disk is full.'))
  expect(await isOnlyPage(flush)).toBe(true)
  await expect(giveWay(), 'what can not be written stays here').rejects.toThrow('full')
  expect(reload).not.toHaveBeenCalled()
  // The check runs inside flush, which proves the order and not just that both happened.
  flush.mockImplementation(async () => expect(reload).not.toHaveBeenCalled())
  await giveWay()
  expect(reload).toHaveBeenCalledOnce()
  expect(await isOnlyPage(flush), 'it does not take its place back at once').toBe(false)
  // The second call stopped at the "elsewhere" mark without asking the host. Reading removes the
  // mark, so the third call asks again.
  expect(workHere).toHaveBeenCalledOnce()
  expect(await isOnlyPage(flush), 'unless its user loads it again').toBe(true)
})

test('a page that takes over begins anew, and then waits longer for the other one to go', async () => {
  const { reload, workHere } = tabWith({ otherPage: true })
  expect(await isOnlyPage(async () => {})).toBe(false)
  await becomeOnlyPage()
  expect(reload).toHaveBeenCalledOnce()
  expect(await isOnlyPage(async () => {})).toBe(true)
  const [[first], [second]] = workHere.mock.calls as [[number], [number]]
  // The first call waits 500 ms. The mark "here" that becomeOnlyPage leaves raises the second to
  // 15000, well above 5000.
  expect(second).toBeGreaterThan(10 * first)
})

test('without a host the other page is asked in the browser, and one that hangs loses its place', async () => {
  const { reload } = tabWith({ otherPage: true })
  const asked = vi.fn()
  vi.stubGlobal('window', {})
  vi.stubGlobal(
    'BroadcastChannel',
    class {
      postMessage = asked
    },
  )
  // Any value will do as the signal: it only lets the mocked request tell the patient attempt from
  // the one that steals.
  vi.stubGlobal('AbortSignal', { timeout: () => 'late' })
  const request = vi.fn(async (_: string, { signal, steal }: { signal?: string; steal?: boolean }) => {
    if (signal) throw new Error('It hangs.')
    expect(steal).toBe(true)
  })
  vi.stubGlobal('navigator', { locks: { request } })
  await becomeOnlyPage()
  expect([asked.mock.calls.length, request.mock.calls.length, reload.mock.calls.length]).toEqual([1, 2, 1])
})
