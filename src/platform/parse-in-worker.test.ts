/*
 * Checks how an answer from the parsing worker reaches the caller and the cache, with a fake
 * worker whose events the tests fire by hand. It covers an answer, a cancelled request and a
 * worker that can't be created.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { parseSpecCached } from '../openapi/parse-spec'
import { parseInWorker } from './parse-in-worker'

class FakeWorker {
  static last: FakeWorker
  onmessage?: (event: { data: unknown }) => void
  onerror?: () => void
  postMessage = vi.fn()
  terminate = vi.fn()
  constructor() {
    FakeWorker.last = this
  }
}

afterEach(() => vi.unstubAllGlobals())

test('an answer counts once, and not at all when it comes too late', () => {
  vi.stubGlobal('Worker', FakeWorker)
  const done = vi.fn()
  const document = { openapi: '3.2.0' }
  parseInWorker('openapi: 3.2.0', done)
  FakeWorker.last.onmessage!({ data: { document } })
  // The error comes after the answer and must not call `done` again with null.
  FakeWorker.last.onerror!()
  expect(done.mock.calls).toEqual([[document]])
  expect(FakeWorker.last.terminate).toHaveBeenCalled()
  // The very same object shows that the cache took the worker's document and did not parse the
  // text again.
  expect(parseSpecCached('openapi: 3.2.0')).toBe(document)

  const cancel = parseInWorker('a: 1', done)
  cancel()
  FakeWorker.last.onmessage!({ data: { document: {} } })
  expect(done).toHaveBeenCalledTimes(1)
  // Had the late `{}` been remembered, it would come back here.
  expect(parseSpecCached('a: 1')).toEqual({ a: 1 })
})

test('a worker that does not start gives no document', async () => {
  vi.stubGlobal('Worker', undefined)
  expect(await new Promise((done) => parseInWorker('a: 1', done))).toBeNull()
})
