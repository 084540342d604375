// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'

test('whoever has something to write hears of each moment that may be the last; only a quit waits for it', async () => {
  let quits = () => Promise.resolve()
  // The module registers its quit handler while it loads, so the stub has to stand before the
  // dynamic import below.
  vi.stubGlobal('chatSessionsApi', {
    onBeforeQuit: (write: typeof quits) => {
      quits = write
    },
  })
  const { onFarewell } = await import('./last-writes')
  const [write, other] = [vi.fn(), vi.fn()]
  const stop = onFarewell(write)
  onFarewell(other)
  const look = (visibilityState: string) => {
    vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(visibilityState as 'hidden')
    document.dispatchEvent(new Event('visibilitychange'))
  }
  look('hidden')
  look('visible')
  window.dispatchEvent(new Event('pagehide'))
  await quits()
  // Becoming visible again adds no call: three farewells from four events.
  expect(write.mock.calls).toEqual([['hidden'], ['left'], ['quit']])

  write.mockRejectedValue(new Error('The disk is full.'))
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(quits(), 'the window stays, and says why').rejects.toThrow('The disk is full.')
  // Nobody waits for this write, so its failure ends up in the console instead of in a rejection.
  look('hidden')
  await vi.waitFor(() => expect(told).toHaveBeenCalled())
  stop()
  await quits()
  // Both heard three farewells, the failed quit and the second 'hidden', which makes five; the
  // last quit reaches only `other`.
  expect([write.mock.calls.length, other.mock.calls.length]).toEqual([5, 6])
})
