import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveRecords } from './serve-records'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function open() {
  const { host } = hostForTests()
  serveRecords(host)
  return { host, page: () => windowOf(host) }
}

test('one page works at a time; the next waits for the end of one that is on its way out', async () => {
  const { page } = open()
  const [first, second, third] = [page(), page(), page()]
  expect(await first.ask('records:work-here', { patienceMs: 500 })).toBe(true)
  expect(await first.ask('records:work-here', { patienceMs: 500 }), 'it has the place already').toBe(true)
  await first.ask('records:take-over')
  expect(first.heard('records:give-way')).toEqual([])
  const refused = second.ask('records:work-here', { patienceMs: 500 })
  await vi.advanceTimersByTimeAsync(600)
  expect(await refused).toBe(false)

  const waiting = [second, third].map((next) => next.ask('records:work-here', { patienceMs: 5000 }))
  first.leave()
  expect(await Promise.all(waiting)).toEqual([true, false])
})

test('a page that is asked for its place gives way, or loses it when it hangs', async () => {
  const { page } = open()
  const [first, second, third] = [page(), page(), page()]
  await first.ask('records:work-here', { patienceMs: 500 })
  const taken = second.ask('records:take-over')
  expect(first.heard('records:give-way')).toHaveLength(1)
  await first.ask('records:giving-way')
  let isTaken = false
  void taken.then(() => (isTaken = true))
  // It has much to write.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(isTaken).toBe(false)
  const last = { records: [{ key: 'a/draft', value: 'typed last', revision: 'first.1' }] }
  expect(await first.ask('records:write', last)).toMatchObject({ success: true })
  first.leave()
  await taken

  const forced = third.ask('records:take-over')
  await vi.advanceTimersByTimeAsync(3000)
  await forced
  const change = { records: [{ key: 'a/draft', value: 'late', revision: 'second.9' }] }
  for (const ask of [
    () => second.ask('records:write', change),
    () => second.ask('records:bring', change),
    () => second.ask('records:forget', { document: 'a' }),
  ])
    expect(await ask(), 'what a page wants that has lost its place').toMatchObject({
      success: false,
      error: 'Korrindal is in use on another page.',
    })
  expect(await third.ask('records:write', change)).toMatchObject({ success: true })
  const back = second.ask('records:work-here', { patienceMs: 1 })
  await vi.advanceTimersByTimeAsync(1)
  expect(await back).toBe(false)
})

test('a page whose line is down keeps nobody waiting', async () => {
  const { host, page } = open()
  const [first, second] = [page(), page()]
  await first.ask('records:work-here', { patienceMs: 500 })
  Object.assign(host.windows[0]!, { isAway: true })
  const place = second.ask('records:work-here', { patienceMs: 500 })
  await vi.advanceTimersByTimeAsync(600)
  expect(await place).toBe(true)
})
