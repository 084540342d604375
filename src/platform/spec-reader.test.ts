import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { parseSpecCached } from '../openapi/parse-spec'
import { openSpecReader } from './spec-reader'

/** Runs the worker's own code, with copies of what goes in and out. */
class WorkerHere {
  onmessage?: (event: { data: unknown }) => void
  onerror?: () => void
  received: unknown[] = []
  #scope = { postMessage: (data: unknown) => this.#answer(data), onmessage: (_: { data: unknown }) => {} }
  #ready: Promise<unknown>
  static last: WorkerHere

  /**
   * The scope must stand as self before the module is imported. Resetting the modules makes each
   * worker evaluate its file anew; a cached one would remain tied to the scope of the worker
   * before.
   */
  constructor() {
    WorkerHere.last = this
    vi.stubGlobal('self', this.#scope)
    vi.resetModules()
    this.#ready = import('../openapi/spec-parser.worker')
  }
  /**
   * Waits for the import, as messages may be posted before the module has set its handler. All
   * wait for the same promise, so they arrive in the order they were posted.
   */
  async postMessage(data: unknown) {
    this.received.push(data)
    await this.#ready
    this.#scope.onmessage({ data: structuredClone(data) })
  }
  /**
   * The handler is looked up when the timer fires, so an answer still on its way at terminate is
   * dropped.
   */
  #answer(data: unknown) {
    setTimeout(() => this.onmessage?.({ data: structuredClone(data) }))
  }
  terminate = () => {
    this.onmessage = undefined
  }
}

beforeEach(() => void vi.stubGlobal('Worker', WorkerHere))
afterEach(() => void vi.unstubAllGlobals())

interface Shop {
  pets: object
  shop: object
}

test('an edit travels alone, and what it leaves alone keeps its objects', async () => {
  const show = vi.fn<(document: unknown, text: string) => void>()
  const reader = openSpecReader(show)
  // Waits until the text itself comes back, so each call needs a text other than the one shown
  // last.
  const read = async (text: string) => {
    reader.read(text)
    await expect.poll(() => show.mock.lastCall?.[1]).toBe(text)
    return show.mock.lastCall![0] as Shop
  }
  const first = await read('pets: {a: [1, 2]}\nshop: {open: true}\n')
  expect(first).toEqual({ pets: { a: [1, 2] }, shop: { open: true } })

  const text = 'pets: {a: [1, 3]}\nshop: {open: true}\n'
  const second = await read(text)
  // The 2 stands at offset 14 of the first text, so replacing it is all that is sent.
  expect(WorkerHere.last.received.at(-1)).toEqual({ start: 14, end: 15, inserted: '3' })
  expect(second).toEqual({ pets: { a: [1, 3] }, shop: { open: true } })
  expect(second.shop).toBe(first.shop)
  expect(parseSpecCached(text)).toBe(second)

  // A text that can't be parsed shows null but leaves the last good document in place, so the next
  // one still shares its pets.
  expect(await read('pets: {a: [1,\nshop: {open: true}\n')).toBeNull()
  const third = await read('shop: {open: true}\npets: {a: [1, 3]}\n')
  expect(Object.keys(third)).toEqual(['shop', 'pets'])
  expect(third.pets).toBe(second.pets)
  expect(await read('shop: {open: true}\n'), 'what has gone').toEqual({ shop: { open: true } })
})

test('the first change of a document that the page has parsed itself travels alone, too', async () => {
  const show = vi.fn<(document: unknown, text: string) => void>()
  const known = { text: '{"pets": {}, "shop": 1}', document: { pets: {}, shop: 1 } }
  openSpecReader(show, known).read('{"pets": {}, "shop": 2}')
  await expect.poll(() => show).toHaveBeenCalledOnce()
  const changed = show.mock.lastCall![0] as Shop
  expect(changed).toEqual({ pets: {}, shop: 2 })
  expect(changed.pets).toBe(known.document.pets)
})

test('of the texts that come while one is read, only the newest counts', async () => {
  const shown: string[] = []
  const reader = openSpecReader((_, text) => shown.push(text))
  // The first goes out at once. The second and third are each overwritten while waiting, and the
  // fourth is sent when the first is done.
  for (const text of ['a: 1', 'a: 2', 'a: 3', 'a: 4']) reader.read(text)
  await expect.poll(() => shown).toEqual(['a: 1', 'a: 4'])

  reader.read('a: 5')
  reader.close()
  await new Promise((done) => setTimeout(done, 50))
  expect(shown).toHaveLength(2)
})

test('a worker that has crashed loses one text, and the next ones are read again', async () => {
  const show = vi.fn()
  const reader = openSpecReader(show, { text: 'a: 0', document: { a: 0 } })
  reader.read('a: 1')
  // Called directly, the failure is reported in the same tick. The next read starts another
  // worker, again from the known text.
  WorkerHere.last.onerror!()
  expect(show.mock.calls).toEqual([[null, 'a: 1']])
  reader.read('a: 2\nb: 1')
  await expect.poll(() => show.mock.lastCall).toEqual([{ a: 2, b: 1 }, 'a: 2\nb: 1'])
})

test('where no worker starts there is no document', async () => {
  // Creating the worker now throws. The reader reports that on a timer, once it has noted which
  // text failed, hence the polling.
  vi.stubGlobal('Worker', undefined)
  const show = vi.fn()
  openSpecReader(show).read('a: 1')
  await expect.poll(() => show.mock.calls).toEqual([[null, 'a: 1']])
})
