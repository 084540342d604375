/*
 * Checks that drafts outlive crashes, refused writes and a page that goes away, and that little is
 * written on the way. Each test gets its drafts from start, hands them documents with keep, and
 * lets time pass on a fake clock or calls flush. What restored answers comes from a second start
 * over the same storage, so it shows what the next page would find and not what the first one has
 * in memory. The spy on write counts the batches and how much text is in them.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { holdEdit } from '../base/held-edits'
import { randomSequence } from '../base/test/random-sequence'
import { createDocumentDrafts, type DraftOptions } from './document-drafts'
import { browserRecords } from './records/browser-records'
import { crashingDatabase } from './test/crashing-database'
import type { WorkspaceDocument } from './workspace-document'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * By default a document without a file and with unsaved changes, whose text must therefore be
 * stored. A path and dirty: false make it one that lies on the disk.
 */
const draft = (id: string, value: string, more: Partial<WorkspaceDocument> = {}): WorkspaceDocument => ({
  id,
  value,
  name: id,
  path: null,
  hash: null,
  dirty: true,
  closed: false,
  ...more,
})
/**
 * 268,890 characters. Each line has its own number, so a piece put back at the wrong place can't
 * go unnoticed.
 */
const long = Array.from({ length: 20_000 }, (_, line) => `line ${line}: ü\n`).join('')

/**
 * Pass the storage of an earlier start to play the next start of the same page.
 */
async function start(storage = crashingDatabase(), storeFile?: DraftOptions['storeFile']) {
  const { database, crash } = storage.connect()
  const written = vi.fn()
  const write = vi.spyOn(database, 'write')
  const drafts = createDocumentDrafts({
    records: browserRecords(database),
    // A text has to be stored when no file holds it: there is no path, or the edits are not saved.
    needsText: ({ path, dirty }) => !path || dirty,
    ...(storeFile && { storeFile }),
    onWritten: written,
  })
  const open = await drafts.restore()
  // The first document is the active one. Called without any, it closes them all.
  const keep = (...documents: WorkspaceDocument[]) =>
    drafts.keep({ documents, activeId: documents[0]?.id ?? null })
  // Doesn't flush first, so what is still on its way is missing from the answer.
  const restored = async () => {
    const { documents, activeId } = (await start(storage)).open
    return { texts: Object.fromEntries(documents.map(({ id, value }) => [id, value])), activeId, documents }
  }
  /** How many characters of texts went to the disk with each batch. */
  const volumes = () =>
    write.mock.calls.map(([changes]) =>
      [...changes.values()].reduce<number>(
        (sum, value) => sum + (typeof value === 'string' ? value.length : 0),
        0,
      ),
    )
  return { drafts, open, keep, restored, storage, crash, written, write, volumes }
}

test('what was typed survives a crash, but for the last moment, also when somebody corrects the clock', async () => {
  const { keep, crash, restored, write } = await start()
  for (let key = 1; key <= 20; key++) {
    // The clock goes back an hour in the middle of typing. A delay reckoned from Date.now() would
    // hold the writes back for that hour.
    if (key === 10) vi.setSystemTime(Date.now() - 3_600_000)
    keep(draft('a', 'x'.repeat(key)), draft('b', 'still'))
    await vi.advanceTimersByTimeAsync(100)
  }
  crash()
  // 20 keys in two seconds may cause ten writes at most.
  expect(write.mock.calls.length, 'not with each key').toBeLessThan(11)
  const { texts, activeId } = await restored()
  expect(texts.b).toBe('still')
  // Four keys at 100 ms each: no more than the last 0.4 seconds may be lost.
  expect(texts.a!.length).toBeGreaterThanOrEqual(20 - 4)
  expect(activeId).toBe('a')
})

test('a key press in a long text writes only what lies around it', async () => {
  const { keep, drafts, restored, volumes, storage } = await start()
  // Each step changes the one before in another way: at the end, in the middle, at two places at
  // once, by a large cut, down to nothing and back.
  const texts = [
    long,
    `${long}z`,
    `${long.slice(0, 100_000)}typed${long.slice(100_000)}z`,
    `#${long.slice(0, 100_000)}typed${long.slice(100_010)}`,
    long.slice(150_000),
    '',
    long,
  ]
  for (const text of texts) {
    keep(draft('a', text))
    await drafts.flush()
    // Compared by === so that a failure doesn't print two texts of this size.
    expect((await restored()).texts.a === text).toBe(true)
  }
  expect(volumes()[0]).toBe(long.length)
  // Adding a letter and inserting a word each stay far below the 268,890 characters of the first
  // write.
  for (const volume of volumes().slice(1, 3)) expect(volume).toBeLessThan(40_000)

  for (let key = 1; key < 200; key++) {
    keep(draft('a', `${long.slice(0, 50_000)}${'x'.repeat(key)}${long.slice(50_000)}`))
    await drafts.flush()
  }
  // After 199 more writes at one place, pieces that are no longer used must be gone, or the
  // storage would grow with each key.
  expect(storage.entries.size).toBeLessThan(20)
  keep()
  await drafts.flush()
  // With all documents closed, only the list remains, without a forgotten piece.
  expect([...storage.entries.keys()]).toEqual(['/list'])
})

test.each([
  ['short', 'a\nb\nc\n'],
  ['long', long],
])(
  'what the edits of a %s text began with is there after a crash, and costs no second copy',
  async (_, text) => {
    const { keep, drafts, restored, storage, volumes } = await start()
    const onDisk = { path: '/a.yaml', hash: 'h' }
    // The text and the hash of the file as they were before the first edit.
    const begun = { value: text, hash: 'h' }
    keep(draft('a', text, { ...onDisk, dirty: false }))
    await drafts.flush()
    for (const word of ['one', 'two', 'three']) {
      keep(draft('a', text.replace('a', word), { ...onDisk, begun }))
      await drafts.flush()
    }
    expect((await restored()).documents[0]).toMatchObject({ value: text.replace('a', 'three'), begun })
    // For the long text the limit is 468,890 characters, less than the 537,780 that two copies
    // would take.
    expect(volumes().reduce((sum, volume) => sum + volume, 0)).toBeLessThan(text.length + 200_000)
    keep(draft('a', text, { ...onDisk, dirty: false }))
    await drafts.flush()
    // Once the document is clean again, there are no edits left whose beginning matters.
    expect((await restored()).documents[0]!.begun).toBeUndefined()
    keep()
    await drafts.flush()
    expect([...storage.entries.keys()]).toEqual(['/list'])
  },
)

test('texts that lie on the disk are not stored again', async () => {
  const { keep, drafts, restored, storage } = await start()
  keep(draft('a', 'saved', { path: '/a.yaml', hash: 'h', dirty: false, pinned: true }))
  await drafts.flush()
  // Looks through keys and values alike, wherever the text might have ended up.
  expect(JSON.stringify([...storage.entries])).not.toContain('saved')
  // It comes back as a placeholder without its text, but with what the file doesn't know, such as
  // the pin.
  expect((await restored()).documents).toMatchObject([{ id: 'a', value: '', loaded: false, pinned: true }])
})

test('a start writes only the documents that have changed', async () => {
  const onDisk = (id: string, more = {}) =>
    draft(id, '', { path: `/${id}`, dirty: false, loaded: false, ...more })
  const first = await start()
  first.keep(onDisk('a'), onDisk('b'))
  await first.drafts.flush()
  const second = await start(first.storage)
  second.keep(onDisk('a'), onDisk('b'))
  await second.drafts.flush()
  // Keeping what has just been restored must not count as a change.
  expect(second.write).not.toHaveBeenCalled()
  second.keep(onDisk('a'), onDisk('b', { pinned: true }))
  await second.drafts.flush()
  // Only the record of b is written; the list still names the same documents and the same active
  // one.
  expect(second.write.mock.calls.map(([changes]) => [...changes.keys()])).toEqual([['b/draft']])
  // Taken back before the next start: the record on the disk has to follow.
  second.keep(onDisk('a'), onDisk('b'))
  await second.drafts.flush()
  // Comparing with what the start had found, instead of what was written last, would see no change
  // here and leave the pin on the disk.
  expect((await second.restored()).documents[1]!.pinned).toBeUndefined()
})

test('a refused write is told, and made up for by the next one', async () => {
  const { keep, drafts, restored, write, written } = await start()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  keep(draft('a', long))
  // Refuses one write; the next goes through to the database again.
  write.mockRejectedValueOnce(new Error('The disk is full'))
  expect(await drafts.flush()).toBe(false)
  // None of the long text has arrived, so this write must bring all of it and not just the four
  // new letters.
  keep(draft('a', `${long}more`))
  expect(await drafts.flush()).toBe(true)
  // The reason comes with the failure, and the success after it is told too.
  expect(written.mock.calls).toEqual([[false, 'The disk is full'], [true]])
  expect((await restored()).texts.a === `${long}more`).toBe(true)
})

test('typing never waits for a long text that is on its way', async () => {
  const slow = crashingDatabase(() => new Promise((resolve) => setTimeout(resolve, 50)))
  const { keep, restored, crash, write } = await start(slow)
  // More than five million characters, so storing them takes a while on the slow disk.
  const shown = draft('large', long.repeat(20), { path: '/large.yaml', dirty: false })
  const edited = { ...shown, value: `${shown.value}typed`, dirty: true }
  keep(shown, draft('small', ''))
  await vi.advanceTimersByTimeAsync(10)
  keep(shown, draft('small', 'typed'))
  await vi.advanceTimersByTimeAsync(100)
  // The small text is there after 100 ms, although the large one was first in line.
  expect((await restored()).texts.small).toBe('typed')

  // Time enough to store the large text while it is still unedited.
  await vi.advanceTimersByTimeAsync(2000)
  const before = write.mock.calls.length
  keep(edited, draft('small', 'typed'))
  await vi.advanceTimersByTimeAsync(100)
  crash()
  expect((await restored()).texts.large === edited.value).toBe(true)
  // A single write holds the edit, since the rest of the text was stored ahead.
  expect(write.mock.calls.length - before).toBe(1)
})

test('the text of a file is stored without the page, and each edit writes what lies around it', async () => {
  const storage = crashingDatabase()
  const text = long.repeat(4)
  const whole = { path: '/large.yaml', hash: 'h', dirty: false }
  // Three pieces of 300,000, 400,000 and 375,560 characters.
  const cuts = [0, 300_000, 700_000, text.length]
  // Puts the pieces straight into the storage, past the spied write, so volumes counts only what
  // the page writes itself.
  const storeFile = vi.fn(async ({ id }: WorkspaceDocument) => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    return cuts.slice(1).map((end, part) => {
      storage.entries.set(`${id}/text/${part}`, text.slice(cuts[part], end))
      return { key: String(part), length: end - cuts[part]! }
    })
  })
  const { keep, drafts, restored, volumes } = await start(storage, storeFile)
  keep(draft('a', text, whole))
  await vi.advanceTimersByTimeAsync(300)
  // This edit falls into the second piece while storeFile is still at work: 300 of its 500 ms have
  // passed.
  let edited = `${text.slice(0, 650_000)}typed at once${text.slice(650_000)}`
  keep(draft('a', edited, { ...whole, dirty: true }))
  await vi.advanceTimersByTimeAsync(1000)
  expect((await restored()).texts.a === edited).toBe(true)

  // A fixed seed, so that a failing run can be repeated.
  const random = randomSequence(1)
  for (let edit = 0; edit < 100; edit++) {
    const at = Math.floor(random() * edited.length)
    // Puts in up to eight letters and cuts out fewer than 60,000 characters, so an edit can reach
    // across pieces and to the end of the text.
    edited = edited.slice(0, at) + 'x'.repeat(random() * 9) + edited.slice(at + random() * 60_000)
    keep(draft('a', edited, { ...whole, dirty: true }))
    await drafts.flush()
    expect((await restored()).texts.a === edited).toBe(true)
  }
  expect(storeFile).toHaveBeenCalledOnce()
  // No batch comes near the 1,075,560 characters of the whole, not even the one for the edit made
  // during storeFile.
  expect(Math.max(...volumes())).toBeLessThan(100_000)
})

test('a long file that the host can not store is stored by the page, ahead of the first key', async () => {
  const storeFile = vi.fn(() => Promise.reject(new Error('It has changed since.')))
  const { keep, restored, crash, volumes } = await start(crashingDatabase(), storeFile)
  const text = long.repeat(2)
  const shown = draft('a', text, { path: '/a.yaml', hash: 'h', dirty: false })
  keep(shown)
  // In this second the host refuses and the page stores the text itself, though nothing has been
  // typed.
  await vi.advanceTimersByTimeAsync(1000)
  const before = volumes().length
  keep({ ...shown, value: `${text}typed`, dirty: true })
  await vi.advanceTimersByTimeAsync(300)
  crash()
  expect((await restored()).texts.a === `${text}typed`).toBe(true)
  // The host isn't asked again after it has refused.
  expect(storeFile).toHaveBeenCalledOnce()
  for (const volume of volumes().slice(before)) expect(volume).toBeLessThan(100_000)
})

test('drafts that can not be read are never written over', async () => {
  const { keep, drafts, storage, restored } = await start()
  keep(draft('a', 'unsaved'))
  await drafts.flush()
  const { database } = storage.connect()
  // The database works but for the listing of its keys, which makes restore fail.
  const locked = { ...database, keys: () => Promise.reject(new Error('locked')) }
  const options = { needsText: () => true, onWritten: vi.fn() }
  const later = createDocumentDrafts({ records: browserRecords(locked), ...options })
  await expect(later.restore()).rejects.toThrow('locked')
  // After the failed start the page knows only an empty text for a, and writing it would destroy
  // the unsaved one.
  later.keep({ documents: [draft('a', '')], activeId: null })
  expect(await later.flush()).toBe(false)
  expect(options.onWritten).toHaveBeenCalledWith(false)
  // Leaving must not write either, nor may a timer in the second that follows.
  later.leave()
  await vi.advanceTimersByTimeAsync(1000)
  expect((await restored()).texts).toEqual({ a: 'unsaved' })
})

test('what was saved while the disk was full does not come back as an older draft', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { keep, drafts, restored, storage } = await start()
  // Taken without its object, which does no harm: put back below, it is again called on entries.
  const { set } = storage.entries
  const saved = { path: '/a.yaml', hash: 'h', dirty: false }
  keep(draft('a', 'begun', { ...saved, dirty: true }), draft('b', 'begun'))
  await drafts.flush()
  // Only writing fails. Removing is still possible, and the next expectation depends on that.
  storage.entries.set = () => {
    throw new Error('The disk is full.')
  }
  keep(draft('a', 'finished', saved), draft('b', 'gone on'))
  expect(await drafts.flush()).toBe(false)
  // The file has a newer text of a, so its old draft is removed. The old draft of b stays, being
  // the only copy there is.
  expect((await restored()).texts).toEqual({ b: 'begun' })
  storage.entries.set = set
  // Nobody calls keep or flush here, so the drafts have to try again by themselves.
  await vi.advanceTimersByTimeAsync(11_000)
  expect((await restored()).texts).toEqual({ a: '', b: 'gone on' })
})

test('a crash in the middle of a long text leaves the one before', async () => {
  const slow = crashingDatabase(() => new Promise((resolve) => setTimeout(resolve, 50)))
  const { keep, crash, restored, write } = await start(slow)
  keep(draft('a', 'before'))
  await vi.advanceTimersByTimeAsync(100)
  keep(draft('a', long.repeat(10)))
  // Stops partway through 2,688,900 characters on the slow disk.
  await vi.advanceTimersByTimeAsync(260)
  crash()
  expect(write.mock.calls.length, 'it comes in portions').toBeGreaterThan(2)
  // The pieces that have arrived don't count until the text is complete, so the earlier one is
  // still valid.
  expect((await restored()).texts).toEqual({ a: 'before' })
})

test('a page that goes in the middle of a write loses nothing, undone edits included', async () => {
  const slow = crashingDatabase(() => new Promise((resolve) => setTimeout(resolve, 50)))
  const { keep, drafts, restored } = await start(slow)
  keep(draft('a', long))
  // Not awaited, as the following edits have to meet a write that is under way.
  void drafts.flush()
  await vi.advanceTimersByTimeAsync(100)
  keep(draft('a', `${long}typed`))
  void drafts.flush()
  await vi.advanceTimersByTimeAsync(10)
  // Takes the typed word back while it is being written. Compared with the last finished write
  // nothing has changed, yet without another write the word would stay.
  keep(draft('a', long))
  // The page can't wait for a result here; the 200 ms below are for what has been started.
  drafts.leave()
  await vi.advanceTimersByTimeAsync(200)
  expect((await restored()).texts.a === long).toBe(true)
})

test('a lost piece makes a placeholder, not a shorter text', async () => {
  const { keep, drafts, restored, storage } = await start()
  keep(draft('a', long), draft('b', 'whole'))
  await drafts.flush()
  const piece = [...storage.entries.keys()].find((key) => key.includes('/text/'))!
  // Without this piece the others would still make a text, but one with a gap that could be saved
  // over the good one.
  storage.entries.delete(piece)
  const { documents } = await restored()
  expect(documents[0]).toMatchObject({ value: '', loaded: false, recoveryBodyMissing: true })
  expect(documents[0]!.error).toContain('Document recovery body is missing.')
  // The damage stays with the one document.
  expect(documents[1]).toMatchObject({ value: 'whole' })
})

test('what an editor has not handed out yet survives as well, and goes when it is taken back', async () => {
  const { keep, crash, restored } = await start()
  const shown = draft('a', long, { path: '/a.yaml', dirty: false })
  keep(shown)
  await vi.advanceTimersByTimeAsync(1000)
  let content = ''
  const deliver = () => {}
  // Puts content in place of the one character at offset 5. It is read with each call, so it
  // answers what has been typed by then.
  const text = { documentId: 'a', change: () => ({ text: long, offset: 5, length: 1, content }) }
  for (const letter of 'typed') {
    content += letter
    // Lets go of the edit when the test ends, so it doesn't reach into others.
    onTestFinished(holdEdit(deliver, text))
    // The document itself is unchanged; the typed letters are known only from the held edit.
    keep(shown)
    await vi.advanceTimersByTimeAsync(100)
  }
  await vi.advanceTimersByTimeAsync(250)
  const { texts, documents } = await restored()
  // The character at offset 5 is the 0 of the first line, which now begins with "line typed".
  expect(texts.a === `${long.slice(0, 5)}typed${long.slice(6)}`).toBe(true)
  // Stored as dirty although the kept document says otherwise, because the file lacks the held
  // edit.
  expect(documents[0]).toMatchObject({ dirty: true, loaded: true })

  // Holds the edit and lets go of it at once, so nothing is held when the document is kept again.
  holdEdit(deliver, text)()
  keep(shown)
  await vi.advanceTimersByTimeAsync(250)
  crash()
  expect((await restored()).documents[0]).toMatchObject({ dirty: false, loaded: false })
})
