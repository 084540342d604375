import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Line } from '../bridge/line'
import { answerQuitRequests, type BeforeQuit } from '../bridge/quit'
import { hostForTests } from '../host/test/host-for-tests'
import { createQuit } from './quit'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A program with one page that writes as given, and a user who answers as given. */
function program(write: BeforeQuit, { hearsAfter = 0, quitsAnyway = false } = {}) {
  const { host } = hostForTests()
  const listeners = new Map<string, (payload: unknown) => void>()
  const free = Date.now() + hearsAfter
  const window = host.connect((message) => {
    const hear = () => 'event' in message && listeners.get(message.event)?.(message.payload)
    setTimeout(hear, free - Date.now())
  })
  const line: Line = {
    request: async () => {},
    notify: (notice, payload) => void window.receive({ notice, payload }),
    listen: (event, callback) => {
      listeners.set(event, callback)
      return () => {}
    },
  }
  answerQuitRequests(line, false).onBeforeQuit(write)
  const ask = vi.spyOn(host, 'ask').mockResolvedValue(quitsAnyway ? [] : null)
  const end = vi.fn(async () => {})
  return { ask, end, quit: createQuit(host, end) }
}

const never = () => new Promise(() => {})

test.each([
  ['has written', () => {}, {}, undefined, true],
  ['can not write', () => Promise.reject(new Error('Full.')), {}, 'Full.', false],
  ['is still writing', never, {}, 'Your latest changes are still being written.', false],
  ['is still writing', never, { quitsAnyway: true }, 'Your latest changes are still being written.', true],
  [
    'was busy for long',
    () => new Promise((done) => setTimeout(done, 100)),
    { hearsAfter: 11_000 },
    undefined,
    true,
  ],
  ['hangs', never, { hearsAfter: 60_000 }, undefined, true],
])('a page that %s is heard before the program ends', async (_, write, circumstances, question, ends) => {
  const { ask, end, quit } = program(write, circumstances)
  const quitting = quit()
  await vi.advanceTimersByTimeAsync(15_000)
  await quitting
  expect(ask.mock.calls.map(([, { title, ...more }]) => more)).toEqual(
    question ? [expect.objectContaining({ text: question, accept: 'hostQuestions.quit.accept' })] : [],
  )
  expect(end).toHaveBeenCalledTimes(ends ? 1 : 0)
})

test('whoever has stayed once is heard again, and two quits at once end the program once', async () => {
  const order: string[] = []
  const write = vi.fn<BeforeQuit>(() => void order.push('written')).mockRejectedValueOnce(new Error('Full.'))
  const { end, quit } = program(write)
  end.mockImplementation(async () => {
    order.push('ended')
    await new Promise((done) => setTimeout(done, 60_000))
  })
  const quits = async (options?: object) => {
    void quit(options)
    void quit()
    await vi.advanceTimersByTimeAsync(15_000)
    return order
  }
  expect(await quits()).toEqual([])
  expect(await quits({ insists: true })).toEqual(['written', 'ended'])
  expect(await quits()).toEqual(['written', 'ended'])
})

test('whoever insists while he is asked whether to quit anyway needs not answer', async () => {
  const { ask, end, quit } = program(() => Promise.reject(new Error('Full.')))
  ask.mockReturnValue(new Promise(() => {}))
  void quit()
  await vi.advanceTimersByTimeAsync(15_000)
  await quit()
  expect(end).not.toHaveBeenCalled()
  await quit({ insists: true })
  expect(end).toHaveBeenCalledOnce()
})
