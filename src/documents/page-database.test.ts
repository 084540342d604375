// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { openPageDatabase } from './page-database'

test('batches of changes are there for the next page', async () => {
  const first = openPageDatabase('batches')
  await first.write(
    new Map<string, unknown>([
      ['a', 1],
      ['b', { text: 'ü' }],
      ['c', 'old'],
    ]),
  )
  await first.write(
    new Map<string, unknown>([
      ['c', 'new'],
      ['a', undefined],
    ]),
  )
  // A second handle has a connection of its own, so what it finds must come from the database and
  // not from the first one's memory.
  const second = openPageDatabase('batches')
  expect(await second.keys()).toEqual(['b', 'c'])
  // Values come in the order asked for, not in key order, and the removed key keeps its place as
  // `undefined`.
  expect(await second.read(['c', 'a', 'b'])).toEqual(['new', undefined, { text: 'ü' }])
})

test('a database that its browser has closed, or did not open at once, is opened again', async () => {
  const opening = vi.spyOn(indexedDB, 'open').mockImplementationOnce(() => {
    const request = { error: new Error('The browser is busy.') } as unknown as IDBOpenDBRequest
    // The handlers are attached only after `open` has returned, so the error has to wait for a
    // microtask.
    queueMicrotask(() => request.onerror!(new Event('error')))
    return request
  })
  const database = openPageDatabase('closed')
  await expect(database.write(new Map([['a', 1]]))).rejects.toThrow('busy')
  await database.write(new Map([['a', 1]]))
  // The last call went to the real `open`, so its result is the connection in use.
  const { result } = opening.mock.results.at(-1)!.value as IDBOpenDBRequest
  result.close()
  // A connection closed by its own page fires no close event, so the handler is called by hand.
  result.onclose!(new Event('close'))
  await database.write(new Map([['b', 2]]))
  expect(await database.read(['a', 'b'])).toEqual([1, 2])
})

test('a batch that can not be written whole is not written at all', async () => {
  const database = openPageDatabase('whole')
  // A function can't be cloned into the database: its `put` throws when `a` is already queued, and
  // the abort takes `a` back.
  const changes = new Map<string, unknown>([
    ['a', 1],
    ['b', () => {}],
  ])
  await expect(database.write(changes)).rejects.toThrow()
  expect(await database.keys()).toEqual([])
})

test('a disk that is full is told when the batch ends, and not before', async () => {
  const database = openPageDatabase('full')
  // Opens the connection first, so that the one replaced transaction goes to the write and not to
  // this call.
  await database.keys()
  const full = new Error('QuotaExceededError')
  const batch = {
    error: full,
    objectStore: () => ({ put() {} }),
    // Every `put` succeeds here; the abort after the commit is the only sign of failure.
    commit: () => queueMicrotask(() => (batch as unknown as IDBTransaction).onabort!(new Event('abort'))),
  }
  vi.spyOn(IDBDatabase.prototype, 'transaction').mockReturnValueOnce(batch as never)
  await expect(database.write(new Map([['a', 1]]))).rejects.toBe(full)
})
