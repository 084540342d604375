/*
 * Runs the memory of document records over the browser's store, with timers that move only when a
 * test says so. Each `open` makes a fresh memory; handing it the storage of an earlier one plays a
 * page that starts again on the same disk. Tests look at three places: what a reader or `get` is
 * told, which batches reach the spied `write`, and what lies in `storage.entries`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { crashingDatabase } from '../test/crashing-database'
import { browserRecords } from './browser-records'
import { createDocumentRecords } from './document-records'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function open(storage = crashingDatabase()) {
  const store = browserRecords(storage.connect().database)
  // The records call `store.write` through the object, so a test can replace it later. The store's
  // own `forget` uses its inner function and goes past this spy.
  const write = vi.spyOn(store, 'write')
  const told = vi.fn()
  return { records: createDocumentRecords(store, told), store, write, told, storage }
}
/**
 * 300 ms is more than the pace of 250 ms, so one step is enough for a waiting write to start.
 */
const later = (ms = 300) => vi.advanceTimersByTimeAsync(ms)

test('a change writes its own record soon, and what was made before a document is read stays', async () => {
  const first = open()
  first.records.keep('d/quick/a', 'old')
  first.records.keep('d/quick/b', 'old')
  await later()
  const { records, write, storage } = open(first.storage)
  const reader = vi.fn()
  records.follow('quick', reader)
  records.keep('d/quick/a', 'new')
  records.keep('d/quick/c', 'new')
  await records.fill('d')
  // A read fills only keys that memory lacks: `a` stays 'new' although the disk says 'old', and
  // `b` comes from the disk.
  expect(reader.mock.calls).toEqual([['d', new Map(Object.entries({ a: 'new', c: 'new', b: 'old' }))]])
  records.keep('d/quick/b', undefined)
  await later()
  expect(Object.fromEntries(storage.entries)).toEqual({ 'd/quick/a': 'new', 'd/quick/c': 'new' })
  write.mockClear()
  // The date jumps back an hour. The pace is reckoned with `performance.now()`; reckoned by date,
  // the next write would wait for that hour.
  vi.setSystemTime(Date.now() - 3_600_000)
  records.keep('d/quick/a', 'newer')
  await later()
  expect(write.mock.calls).toEqual([[new Map([['d/quick/a', 'newer']])]])
})

test('what one reader can not read keeps nobody from the rest, and nothing from being written', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { records, storage } = open()
  storage.entries.set('d/auth/a', 'damaged')
  storage.entries.set('d/quick/a', 'sound')
  records.follow('auth', (_, all) => {
    if (all.size > 0) throw new TypeError('It is damaged.')
  })
  const reader = vi.fn()
  records.follow('quick', reader)
  await records.fill('d')
  expect(reader).toHaveBeenCalledWith('d', new Map([['a', 'sound']]))
  // `keep` does nothing while a reader is being told. This change counts because `tell` lifts that
  // state in its `finally`, even after the reader for 'auth' has thrown.
  records.keep('d/quick/a', 'new')
  await records.written()
  expect(Object.fromEntries(storage.entries)).toEqual({ 'd/auth/a': 'damaged', 'd/quick/a': 'new' })
})

test('on a slow disk, what changes during each write is written with the next one', async () => {
  const { records, write, storage } = open()
  let writing = 0
  write.mockImplementation(async (changes) => {
    // A second write that began before the first had ended would make this 2.
    expect(++writing, 'one write at a time').toBe(1)
    const next = write.mock.calls.length + 1
    // The first write keeps 2, the second 3, the third 4; the fourth finds `next` at 5 and keeps
    // nothing, so the loop ends.
    if (next < 5) records.keep('d/quick/a', next)
    await new Promise((done) => setTimeout(done, 3000))
    for (const [key, value] of changes) storage.entries.set(key, value)
    writing--
  })
  records.keep('d/quick/a', 1)
  records.keep('d/quick/b', 1)
  const written = Promise.all([records.written(), records.written()])
  await later(60_000)
  await written
  expect(Object.fromEntries(storage.entries)).toEqual({ 'd/quick/a': 4, 'd/quick/b': 1 })
  // `b` travels with the first batch and is then no longer pending. `a` has changed during each of
  // the first three writes, so it stays pending and goes alone three times.
  expect(write.mock.calls.map(([changes]) => changes.size)).toEqual([2, 1, 1, 1])
})

test('what could not be written is told once, and written as soon as there is room', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { records, write, told, storage } = open()
  write.mockRejectedValueOnce(new Error('The disk is full.'))
  records.keep('d/quick/a', 1)
  await expect(records.written()).rejects.toThrow('full')
  expect(told).toHaveBeenLastCalledWith(false, 'The disk is full.')
  // Longer than the 10 seconds until a retry; the rejection held for one call, so this one reaches
  // the disk.
  await later(11_000)
  expect(told).toHaveBeenLastCalledWith(true)
  expect(storage.entries.get('d/quick/a')).toBe(1)

  write.mockRejectedValueOnce(new Error('The disk is full.'))
  records.keep('e/quick/a', 1)
  await expect(records.written()).rejects.toThrow('full')
  // Takes the refused change out of `pending`. The retry then has nothing to write, yet still
  // reports success, or the user would go on seeing the failure.
  await records.forget('e')
  await later(11_000)
  expect(told).toHaveBeenLastCalledWith(true)
})

test('a document that could not be read is no empty one, and is read when somebody asks again', async () => {
  const first = open()
  first.records.keep('d/quick/a', 1)
  await first.records.written()
  const next = open(first.storage)
  vi.spyOn(next.store, 'read').mockRejectedValueOnce(new Error('The disk hangs.'))
  await expect(next.records.fill('d')).rejects.toThrow('hangs')
  expect(next.records.isFilled('d')).toBe(false)
  // The failed promise was dropped from `reads`, so this asks the store again instead of repeating
  // the rejection.
  await next.records.fill('d')
  expect([next.records.isFilled('d'), next.records.get('d/quick/a')]).toEqual([true, 1])
})

test('a document that is forgotten leaves nothing, neither here nor there', async () => {
  const { records, storage } = open()
  const reader = vi.fn()
  records.follow('quick', reader)
  records.keep('e/quick/a', 'of another document')
  records.keep('d/quick/a', 1)
  await records.fill('d')
  await records.written()
  // Still pending when the document is forgotten; left there, the timer would write it back
  // afterwards.
  records.keep('d/quick/b', 2)
  await records.forget('d')
  expect([...storage.entries.keys()], 'as soon as it is said').toEqual(['e/quick/a'])
  await later()
  expect([records.get('d/quick/a'), records.isFilled('d'), storage.entries.size]).toEqual([
    undefined,
    false,
    1,
  ])
  expect(reader).toHaveBeenLastCalledWith('d', new Map())
  storage.entries.set('d/quick/a', 'taken back')
  await records.fill('d')
  expect(records.get('d/quick/a'), 'read anew when it comes back').toBe('taken back')
})

test('what came late finds its place once, whether somebody knows it before or after its document is read', async () => {
  const first = open()
  first.records.keep('d/aside/x', { key: 'd/quick/a', value: 'typed elsewhere' })
  first.records.keep('d/aside/y', { key: 'd/design/mysql', value: 'drawn elsewhere' })
  await later()
  const confused = open(first.storage).records
  // A taker that throws leaves the record aside, so the next page still finds both.
  confused.takeLate('quick', () => {
    throw new Error('This is written in another way.')
  })
  await confused.fill('d')
  await confused.written()

  const { records, storage } = open(first.storage)
  const [early, tardy] = [vi.fn(), vi.fn()]
  records.takeLate('quick', early)
  await records.fill('d')
  // `design` had no taker when the document was read, so its record stayed aside; registering one
  // goes through the documents already filled.
  records.takeLate('design', tardy)
  expect([early.mock.calls, tardy.mock.calls]).toEqual([
    [['d', 'a', 'typed elsewhere']],
    [['d', 'mysql', 'drawn elsewhere']],
  ])
  await later()
  expect(storage.entries.size).toBe(0)
})
