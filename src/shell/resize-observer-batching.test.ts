// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { installResizeObserverBatching } from './resize-observer-batching'

test('several size changes within a frame arrive as one, and a loop error stays silent', () => {
  // Holds the callback that the batching class hands to its parent, so the test can report sizes
  // as the browser would.
  let report: (entries: { target: Element; size: number }[]) => void = () => {}
  Object.assign(window, {
    ResizeObserver: class {
      constructor(callback: typeof report) {
        report = callback
      }
      unobserve() {}
    },
  })
  // Only the frame is faked, so nothing is delivered until the test moves on to it.
  vi.useFakeTimers({ toFake: ['requestAnimationFrame'] })
  installResizeObserverBatching()

  const callback = vi.fn()
  const observer = new ResizeObserver(callback)
  const [one, other, gone] = [new Image(), new Image(), new Image()]
  report([
    { target: one, size: 1 },
    { target: gone, size: 1 },
  ])
  report([
    { target: other, size: 1 },
    { target: one, size: 2 },
  ])
  observer.unobserve(gone)
  expect(callback).not.toHaveBeenCalled()
  vi.advanceTimersToNextFrame()
  // The newer entry replaces the size of `one` but keeps its first place in the map, and `gone`
  // was dropped while it was pending.
  expect(callback.mock.calls.map(([entries]) => entries)).toEqual([
    [
      { target: one, size: 2 },
      { target: other, size: 1 },
    ],
  ])

  callback.mockImplementationOnce(() => {
    // Written in odd case because the pattern ignores case.
    throw new Error('resizeobserver LOOP completed')
  })
  report([{ target: one, size: 3 }])
  expect(() => vi.advanceTimersToNextFrame()).not.toThrow()

  callback.mockImplementationOnce(() => {
    throw new Error('something else')
  })
  // The frame number is cleared before the callback runs, so an error doesn't keep later reports
  // from being delivered.
  report([{ target: one, size: 4 }])
  expect(() => vi.advanceTimersToNextFrame()).toThrow('something else')
})
