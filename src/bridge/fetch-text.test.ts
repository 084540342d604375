/*
 * Runs the worker's code in the test's own thread: stubbed globals catch its message listener and
 * collect its answers, while a mocked fetch plays a broken line, two texts and a 404.
 */
import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('long texts come as they are, over a line that breaks, and one that is gone is told', async () => {
  vi.useFakeTimers()
  // Letters of several bytes lie across the ends of the pieces.
  const long = `\ufeffa${'ü€😀'.repeat(30_000)}`
  const told: (string | boolean)[] = []
  let receive = async (_: object) => {}
  vi.stubGlobal('addEventListener', (_: string, listener: typeof receive) => (receive = listener))
  vi.stubGlobal('postMessage', (message: string | boolean) => told.push(message))
  const fetch = vi
    .fn<(url: string, options: object) => Promise<Response>>()
    .mockRejectedValueOnce(new TypeError('The line broke.'))
    .mockResolvedValueOnce(new Response(long))
    .mockResolvedValueOnce(new Response('b'))
    .mockResolvedValueOnce(new Response('', { status: 404 }))
  vi.stubGlobal('fetch', fetch)
  // Imported only after the stubs, because the module registers its listener as it loads.
  await import('./fetch-text.worker')
  const done = receive({ data: { urls: ['/text/1', '/text/2', '/text/3', '/text/4'], secret: 'mine' } })
  // The broken first fetch is tried again after a pause of 1000 ms, which passes here.
  await vi.advanceTimersByTimeAsync(1000)
  await done
  // The failure of the third text ends the run, so the fourth is not requested.
  expect(fetch.mock.calls.map(([url]) => url)).toEqual(['/text/1', '/text/1', '/text/2', '/text/3'])
  expect(fetch).toHaveBeenCalledWith('/text/1', { headers: { authorization: 'Bearer mine' } })
  expect(told.slice(0, -4).join('') === long, 'letter by letter').toBe(true)
  expect(told.slice(-4)).toEqual([true, 'b', true, false])
})
