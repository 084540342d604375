import { afterEach, expect, test, vi } from 'vitest'
import { openSession } from './drivers/open-session'
import { LiveDatabase } from './live-database'

vi.mock('./drivers/open-session', () => ({ openSession: vi.fn() }))
afterEach(() => void vi.useRealTimers())

test('a connection that was idle for long ends, but never while it is asked something', async () => {
  vi.useFakeTimers()
  const close = vi.fn()
  const read = vi.fn(async () => ({ columns: [], rows: [] }))
  vi.mocked(openSession).mockResolvedValue({ isAlive: true, catalogue: {}, read, close } as never)
  const database = new LiveDatabase('mysql', {} as never)
  await database.indexes()
  await vi.advanceTimersByTimeAsync(50_000)

  read.mockImplementationOnce(async () => {
    await new Promise((done) => setTimeout(done, 30_000))
    return { columns: [], rows: [] }
  })
  const slow = database.indexes()
  await vi.advanceTimersByTimeAsync(30_000)
  await slow
  expect(close, 'a slow answer comes whole').not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(70_000)
  expect([close.mock.calls.length, vi.mocked(openSession).mock.calls.length]).toEqual([1, 1])
})
