/*
 * Connects three windows that answer after 10, 2000 and 60,000 ms and checks whose refusal
 * `flushWindows` returns, and when. The clock is fake, so the waits take no real time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flushWindows } from './flush-windows'
import { hostForTests } from './test/host-for-tests'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('each window speaks for itself, and for the question that it was asked', async () => {
  const { host } = hostForTests()
  /** A window that answers after so long; its words of an earlier time are on their way, too. */
  const open = (afterMs: number, error?: string) => {
    let last = 'of last time'
    const window = host.connect((message) => {
      if (!('event' in message)) return
      const { token } = message.payload as { token: string }
      const say = (token: string, error?: string) =>
        window.receive({ notice: 'chat-sessions:flushed', payload: { token, error } })
      // The outdated token goes out first, at once and without an error. If it were taken for the
      // answer, 'Full.' would be lost.
      void say(last)
      last = token
      setTimeout(() => say(token, error), afterMs)
    })
    return window
  }
  open(10)
  const full = open(2000, 'Full.')
  const away = open(60_000, 'never heard')
  // Must be set before the call, which picks its windows right away. Otherwise this one would hold
  // up the result for 10 and then 3 more seconds.
  away.isAway = true
  const refusals = vi.fn()
  void flushWindows(host).then(refusals)
  // 1990 ms lies between the first answer and the second; 20 more lead past 2000.
  await vi.advanceTimersByTimeAsync(1990)
  expect(refusals, 'one still writes').not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(20)
  expect(refusals, 'a page that is away keeps nobody waiting').toHaveBeenCalledExactlyOnceWith([
    { caller: full, error: 'Full.' },
  ])
})
