/*
 * Runs withReviewRetry on fake time with attempts that reject each time, and reads the length of
 * the pauses from the moments at which it called. The table covers one error per row with the
 * pauses expected after it, an empty list meaning one call and no more. The last test aborts in
 * the middle of a pause.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { InvalidReview } from '../model/read-findings'
import { withReviewRetry } from './with-review-retry'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const answered = (status: number) => Object.assign(new Error(`HTTP ${status}`), { status })

test.each<[string, Error, number[]]>([
  ['a busy service is asked twice more, later each time', answered(429), [15_000, 45_000]],
  ['one that has failed is asked once more', answered(502), [500]],
  ['so is one that was not reached', Object.assign(new Error('No way'), { code: 'network_error' }), [500]],
  ['an answer that is no review is asked for once more', new InvalidReview(), [500]],
  ['who is refused is not heard any better the next time', answered(401), []],
])('%s', async (_, error, pauses) => {
  const times: number[] = []
  const attempt = vi.fn(async () => {
    times.push(Date.now())
    throw error
  })
  // The expectation takes hold of the promise before time moves on. Attached later, the rejection
  // would come while nobody handles it, and the run would report it.
  const failed = expect(withReviewRetry(attempt, new AbortController().signal)).rejects.toBe(error)
  await vi.runAllTimersAsync()
  await failed
  // Calls at 0, 15 000 and 60 000 ms give [15 000, 45 000]; a single call leaves nothing to
  // subtract and gives [].
  expect(times.slice(1).map((time, index) => time - times[index]!)).toEqual(pauses)
})

test('who stops a review while the service is busy waits no longer', async () => {
  const stop = new AbortController()
  const attempt = vi.fn(() => Promise.reject(answered(429)))
  const start = Date.now()
  const ended = withReviewRetry(attempt, stop.signal).catch(({ name }) => [name, Date.now() - start])
  await vi.advanceTimersByTimeAsync(1000)
  stop.abort()
  await vi.runAllTimersAsync()
  // The second in which the clock moved before the abort is all that passed, though the pause had
  // 14 more to go.
  expect(await ended).toEqual(['AbortError', 1000])
  expect(attempt).toHaveBeenCalledOnce()
})
