/*
 * Notes results on a breaker under a faked clock, to see when it opens and when it closes again.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { CircuitBreaker } from './circuit-breaker'

test('checks rest for a minute after they could not be run three times in a row', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const breaker = new CircuitBreaker()
  // The success in the middle sets the count back: four failures, but never three in a row.
  const states = [false, false, true, false, false].map((couldRun) => {
    breaker.note(couldRun)
    return breaker.state
  })
  expect(states).toEqual(Array(5).fill('closed'))
  breaker.note(false)
  expect(breaker.state).toBe('open')
  vi.advanceTimersByTime(59_000)
  expect(breaker.state).toBe('open')
  vi.advanceTimersByTime(1000)
  expect(breaker.state).toBe('closed')
})
