/*
 * Drives the built operations over a fake line. In the first two tests its requests never settle,
 * so only the time limit can end them, and a fake clock moves that on; the last test lets the line
 * answer and fail.
 */
import { expect, test, vi } from 'vitest'
import { field, minutes, operationsOver, runsLong, waitsForPerson } from './invoker'
import type { Line } from './line'

type Requests = { quick(ask: null): number; chosen(ask: null): number; run(ask: null): number }

test('each request waits as long as what it asks for may take, and then says so', async () => {
  vi.useFakeTimers()
  const line = { request: () => new Promise(() => {}), listen: vi.fn(), notify: vi.fn() } as unknown as Line
  const { invoker } = operationsOver<Requests>(line, { chosen: waitsForPerson, run: runsLong })
  const said: string[] = []
  for (const channel of ['quick', 'chosen', 'run'] as const)
    invoker(channel)().catch(({ message }) => said.push(message))
  // Moves the clock on and empties the list, so each call reports only the channels that gave up
  // since the one before.
  const saidAfter = async (count: number) => {
    await vi.advanceTimersByTimeAsync(minutes(count))
    return said.splice(0).map((message) => /^Operation timed out \((\w+)\)/.exec(message)?.[1])
  }
  expect(await saidAfter(1)).toEqual([])
  expect(await saidAfter(1)).toEqual(['quick'])
  // Somebody has gone for a coffee, or a run takes the ten minutes that each request may.
  expect(await saidAfter(27)).toEqual([])
  // The clock goes from minute 29 to 39 and passes the limit of chosen at 30, then that of run at
  // 35.
  expect(await saidAfter(10)).toEqual(['chosen', 'run'])
  vi.useRealTimers()
})

test('while the host can not be reached, no time runs out', async () => {
  vi.useFakeTimers()
  let isDown = true
  const request = () => new Promise(() => {})
  const line = { request, listen: vi.fn(), notify: vi.fn(), isDown: () => isDown } as unknown as Line
  const { invoker } = operationsOver<Requests>(line)
  const failed = vi.fn()
  invoker('quick')().catch(failed)
  // The default limit of two minutes runs out at 2, 4 and so on up to 60, and starts again each
  // time because the line is down. The next end is at 62, which the two further minutes reach.
  await vi.advanceTimersByTimeAsync(minutes(61))
  expect(failed).not.toHaveBeenCalled()
  isDown = false
  await vi.advanceTimersByTimeAsync(minutes(2))
  expect(failed).toHaveBeenCalledOnce()
  vi.useRealTimers()
})

test('a request carries its payload, and ends with the answer or the failure of the host', async () => {
  const request = vi.fn().mockResolvedValueOnce(2).mockRejectedValueOnce(new Error('It failed.'))
  const line = { request, listen: vi.fn(), notify: vi.fn() } as unknown as Line
  const { invoker } = operationsOver<{ load(ask: { id: string }): number }>(line)
  const load = invoker('load', (id: string) => field('id')(id))
  expect(await load('one')).toBe(2)
  await expect(load('two')).rejects.toThrow('It failed.')
  expect(request.mock.calls).toEqual([
    ['load', { id: 'one' }],
    ['load', { id: 'two' }],
  ])
})
