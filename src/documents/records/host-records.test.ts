/*
 * Plays pages, a host and browser storage against each other to see where records end up when one
 * of them fails. `start` makes one data folder with its host, and each `open` adds a page whose
 * requests pass through a mock that can refuse writes, fail altogether or never answer. What could
 * not reach the host waits in the browser, so tests reopen with the same `browser` to see it
 * arrive, or with a fresh one to see what the host alone has. The later tests cover late records
 * without a host and the move from older databases.
 */
import { expect, test, vi } from 'vitest'
import type { Line } from '../../bridge/line'
import { recordsApi } from '../../bridge/services/records'
import { serveRecords } from '../../host/records/serve-records'
import { hostForTests, windowOf } from '../../host/test/host-for-tests'
import { createDocumentDrafts } from '../document-drafts'
import { crashingDatabase } from '../test/crashing-database'
import type { WorkspaceDocument } from '../workspace-document'
import { browserRecords } from './browser-records'
import { hostRecords } from './host-records'
import { moveDatabase, oldDatabases } from './move-databases'

/** A data folder with its program, and pages of it that come and go. */
function start() {
  const { host, folder } = hostForTests()
  const files = serveRecords(host)
  return {
    folder,
    files,
    async open(browser = crashingDatabase()) {
      const window = windowOf(host)
      let isFull = false
      const request = vi.fn<Line['request']>(async (channel, payload) => {
        // Only writing is refused; reads still reach the host, as on a disk that is full but
        // intact.
        if (isFull && channel === 'records:write') throw new Error('The disk is full.')
        return window.ask(channel as never, payload as never)
      })
      const line = { notify: () => {}, listen: () => () => {}, request }
      const api = recordsApi(line)
      expect(await api.workHere(0)).toBe(true)
      // Each page connects anew, while the entries stay with `browser`. That is how a later page
      // finds what an earlier one left waiting.
      const { database } = browser.connect()
      const records = hostRecords(api, database)
      return {
        records,
        browser,
        // Without a document id this covers all documents. Records of the kind 'aside' are not
        // asked for, so tests that care about them read them separately.
        read: async () => Object.fromEntries(await records.read(['draft', 'quick', 'list'])),
        /** What is there can still be read. */
        fillDisk: (full = true) => {
          // A switch that can be turned back. `cut` and `deafen` replace the whole mock instead,
          // so freeing the disk does not undo them.
          isFull = full
        },
        /** The program ends, and the page stays. */
        cut: () => request.mockRejectedValue(new Error('Korrindal has stopped running.')),
        /** The page hears no answer any more, whether or not the program still hears the page. */
        deafen: (isHeard: boolean) =>
          request.mockImplementation((channel, payload) => {
            // The request may reach the host, but the page gets a promise that never settles, so
            // it can't tell the two cases apart.
            if (isHeard) void window.ask(channel as never, payload as never)
            return new Promise(() => {})
          }),
        leave: window.leave,
      }
    },
  }
}
/**
 * Without a second argument the value is `undefined`, which removes the record.
 */
const change = (key: string, value?: unknown) => new Map([[key, value]])

test('what the program could not take waits in the browser until both meet again', async () => {
  const program = start()
  const first = await program.open()
  await first.records.write(change('a/quick/1', 'saved'))
  first.fillDisk()
  await expect(first.records.write(change('a/quick/1', 'unsaved'))).rejects.toThrow('full')
  // The host still has 'saved'; the page must see its own refused change in front of it.
  expect(await first.records.read(['quick'], 'a')).toEqual(change('a/quick/1', 'unsaved'))
  expect(await first.records.read(['quick'], 'b'), 'of another document').toEqual(new Map())
  // A removal has to wait as well. If it were dropped, the read below would bring back 'saved'.
  await expect(first.records.write(change('a/quick/1'))).rejects.toThrow('full')
  expect(await first.records.read(['quick'], 'a'), 'what was removed').toEqual(new Map())
  first.cut()
  // Two failures in a row for one key: 'typed on' must replace 'typed' among what waits.
  for (const value of ['typed', 'typed on']) {
    await expect(first.records.write(change('a/quick/1', value))).rejects.toThrow('stopped')
  }
  first.records.leave(change('a/quick/2', 'last words'))
  first.leave()

  const other = await program.open()
  // A page with another browser knows nothing of the waiting changes and sees the host's state.
  expect(await other.read()).toEqual({ 'a/quick/1': 'saved' })
  other.leave()
  const again = await program.open(first.browser)
  // Nobody has written the key since, so the waiting value takes its place directly, and the
  // browser is emptied once the host has it.
  expect(await again.read()).toEqual({ 'a/quick/1': 'typed on', 'a/quick/2': 'last words' })
  expect(first.browser.entries.size).toBe(0)
})

test.each([true, false])('the last words of a page are kept, heard (%s) or not', async (isHeard) => {
  const program = start()
  const page = await program.open()
  const saved = { 'a/quick/1': 'saved', 'a/quick/2': 'saved' }
  await page.records.write(new Map(Object.entries(saved)))
  page.deafen(isHeard)
  // A change and a removal together, because both have to survive. `leave` gives nothing to wait
  // for, so the page goes right after it.
  page.records.leave(
    new Map([
      ['a/quick/1', 'last words'],
      ['a/quick/2', undefined],
    ]),
  )
  page.leave()
  const said = { 'a/quick/1': 'last words' }
  const other = await program.open()
  // Without the first page's browser, the result depends on whether the host heard: then the last
  // words are there, otherwise both records are still 'saved'.
  expect(await other.read(), 'in another browser').toEqual(isHeard ? said : saved)
  other.leave()
  // With that browser both cases must end alike: words already heard are not harmed by arriving
  // again, and unheard ones are made up for.
  expect(await (await program.open(page.browser)).read()).toEqual(said)
  expect(page.browser.entries.size).toBe(0)
})

test('what is written at last counts, whatever could not be written before', async () => {
  const program = start()
  const first = await program.open()
  first.fillDisk()
  await expect(first.records.write(change('a/quick/1', 'refused'))).rejects.toThrow('full')
  first.fillDisk(false)
  await first.records.write(change('a/quick/1', 'there is room'))
  // The successful write also clears the refused one from the browser; left there, 'refused' would
  // come in at the next start.
  expect([await first.read(), first.browser.entries.size]).toEqual([{ 'a/quick/1': 'there is room' }, 0])
  first.cut()
  await expect(first.records.write(change('a/quick/1', 'waits here'))).rejects.toThrow('stopped')
  first.leave()
  // Before anybody has read what waits.
  const next = await program.open(first.browser)
  await next.records.write(change('a/quick/1', 'newest'))
  // Asks for 'aside' too: 'waits here' was overtaken by the same browser's newer write, so it may
  // neither win nor be set aside.
  expect(Object.fromEntries(await next.records.read(['quick', 'aside']))).toEqual({ 'a/quick/1': 'newest' })
})

test('what could not be written of a document that was removed does not come back', async () => {
  const program = start()
  const page = await program.open()
  await page.records.write(change('a/quick/1', 'saved'))
  page.fillDisk()
  // Both documents have a waiting change, so the test also shows that forgetting `a` leaves that
  // of `b` alone.
  for (const id of ['a', 'b'])
    await expect(page.records.write(change(`${id}/quick/1`, 'waits'))).rejects.toThrow('full')
  await program.files.remove('a')
  await page.records.forget('a')
  expect(await page.read()).toEqual({ 'b/quick/1': 'waits' })
  page.leave()
  // Opened again with the same browser, as a waiting change that was merely hidden would come back
  // here.
  expect(await (await program.open(page.browser)).read()).toEqual({ 'b/quick/1': 'waits' })
})

test('two data folders share a browser, and neither touches what the other has left there', async () => {
  const [mine, yours] = [start(), start()]
  const page = await mine.open()
  page.cut()
  await expect(page.records.write(change('a/draft', 'mine'))).rejects.toThrow()
  page.leave()
  // Sealed with another key, it can't be read.
  const sealed = structuredClone([...page.browser.entries])
  const browser = crashingDatabase()
  const before = await yours.open(browser)
  before.cut()
  await expect(before.records.write(change('b/draft', 'waits'))).rejects.toThrow()
  before.leave()
  // Puts the other folder's entries beside the waiting one under their own names, with `undefined`
  // for a value that can't be read.
  for (const [name] of sealed) browser.entries.set(name, undefined)
  const other = await yours.open(browser)
  expect(await other.read(), 'what is its own comes in').toEqual({ 'b/draft': 'waits' })
  await other.records.write(change('a/draft', 'yours'))
  // The page's own entry has gone in, and the other folder's names remain, even after a successful
  // write of a record with the same key, 'a/draft'.
  expect([...browser.entries.keys()]).toEqual(sealed.map(([name]) => name))
})

const draft = (id: string, value: string): WorkspaceDocument => ({
  id,
  value,
  name: id,
  path: `/${id}.yaml`,
  hash: 'h',
  dirty: true,
  closed: false,
})

test('an unsaved text that comes late stands beside the one that was written meanwhile', async () => {
  const program = start()
  const open = async (browser?: ReturnType<typeof crashingDatabase>) => {
    const page = await program.open(browser)
    const drafts = createDocumentDrafts({ ...page, needsText: () => true, onWritten: () => {} })
    const { documents } = await drafts.restore()
    const type = (value: string) => {
      // `a` has unsaved text and `b` has not, though both get the same value. Only `a` may
      // therefore gain a second document later.
      drafts.keep({ documents: [draft('a', value), { ...draft('b', value), dirty: false }], activeId: 'a' })
      return drafts.flush()
    }
    return { ...page, documents, type }
  }
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const first = await open()
  await first.type('begun')
  first.cut()
  // `flush` answers `false` for a failed write instead of rejecting.
  expect(await first.type('gone on here')).toBe(false)
  first.leave()
  const second = await open()
  expect(await second.type('gone on there')).toBe(true)
  second.leave()
  // The first start gives the late text a document without a path. The second shows that this
  // happens once: there are still three documents.
  for (let start = 0; start < 2; start++) {
    const { documents, leave } = await open(first.browser)
    expect(documents.map(({ path, value }) => [path, value])).toEqual([
      ['/a.yaml', 'gone on there'],
      // Its text is in its file, and needs no copy.
      ['/b.yaml', 'gone on there'],
      [null, 'gone on here'],
    ])
    leave()
  }
})

test('without a program, too, what comes late never takes the place of something newer', async () => {
  const { database } = crashingDatabase().connect()
  const records = browserRecords(database)
  await records.write(change('a/quick/1', 'newer'))
  // 'a/quick/2' is not stored yet and takes its place. 'a/quick/1' differs from what is stored, so
  // it is set aside together with its key, by which a taker can find its place later.
  await records.bring(
    new Map([
      ['a/quick/1', 'older'],
      ['a/quick/2', 'new here'],
    ]),
  )
  const found = await records.read(['quick', 'aside'])
  expect([...found.values()]).toEqual(['newer', 'new here', { key: 'a/quick/1', value: 'older' }])

  // Of a long text only the part that has changed comes.
  const text = { ...draft('a', ''), pieces: [{ key: 'x' }, { key: 'y' }] }
  await records.write(
    new Map<string, unknown>([
      ['a/draft', { ...text, pieces: [{ key: 'x' }] }],
      ['a/text/x', 'as it was, '],
    ]),
  )
  // The stored draft has only the piece `x`, so the brought one differs and becomes a document of
  // its own. Its copy needs both pieces: `y` comes from this batch and `x` from the store, or the
  // text would lose its beginning.
  await records.bring(
    new Map<string, unknown>([
      ['a/draft', text],
      ['a/text/y', 'and more'],
    ]),
  )
  const texts = await records.read(['draft', 'text'])
  // The copy has a new random id, so it is found as the one draft that isn't `a`.
  const beside = [...texts].find(([key]) => key.endsWith('/draft') && key !== 'a/draft')![0].split('/')[0]
  expect([texts.get(`${beside}/text/x`), texts.get(`${beside}/text/y`)]).toEqual(['as it was, ', 'and more'])
})

test('edits of earlier versions move over, and hide nothing that was saved since', async () => {
  const { records } = await start().open()
  await records.write(change('a/request/GET /saved', 'saved'))
  // The first key becomes 'a/edited//saved:get', but its operation has a saved request, so the
  // edit goes aside. In the second the path '/x::y' contains the separator itself and must stay
  // whole. The third appears in none of the kinds read below.
  const edited = { 'a::/saved::get': 'older', 'a::/x::y::post': 'edits', 'scratch:q': 'has its own' }
  const written = { 'a:chat:1': 'begun' }
  const move = async (name: keyof typeof oldDatabases, old: object) => {
    const browser = crashingDatabase()
    for (const [key, value] of Object.entries(old)) browser.entries.set(key, value)
    await moveDatabase(browser.connect().database, records, oldDatabases[name])
    // The old database is empty after the move, including the entry that turned up in none of the
    // new records.
    expect(browser.entries.size).toBe(0)
  }
  await move('korrindal.request-drafts.v1', edited)
  await move('korrindal.chat-drafts.v1', written)
  expect(Object.fromEntries(await records.read(['request', 'edited', 'aside', 'composed']))).toEqual({
    'a/request/GET /saved': 'saved',
    'a/edited//x::y:post': 'edits',
    'a/aside/a/edited//saved:get': { key: 'a/edited//saved:get', value: 'older' },
    'a/composed/a:chat:1': 'begun',
  })
})

test('unsaved texts of earlier versions move over, also after an interruption', async () => {
  const browser = crashingDatabase()
  // The old layout keeps the text in pieces named by the document: 'uns' and 'aved' make
  // 'unsaved'. 'piece/z' has no readable value and belongs to no document here.
  const old = {
    'document/a': {
      ...draft('a', ''),
      value: undefined,
      pieces: [
        { key: 'x', length: 3 },
        { key: 'y', length: 2 },
      ],
    },
    'piece/x': 'uns',
    'piece/y': 'aved',
    'piece/z': undefined,
    list: { ids: ['a'], activeId: 'a' },
  }
  const program = start()
  // The second run puts the old entries back, as if the first had stopped before clearing them,
  // while the host already has the moved records.
  for (let run = 0; run < 2; run++) {
    for (const [key, value] of Object.entries(old)) browser.entries.set(key, value)
    const { records, leave } = await program.open()
    await moveDatabase(browser.connect().database, records, oldDatabases['korrindal.documents.v1'])
    const drafts = createDocumentDrafts({ records, needsText: () => true, onWritten: () => {} })
    // `toMatchObject` compares the length of arrays too, so a second copy of the document after
    // the repeated move would fail here.
    expect(await drafts.restore()).toMatchObject({
      documents: [{ id: 'a', value: 'unsaved' }],
      activeId: 'a',
    })
    // What nobody can read here belongs to somebody else.
    expect([...browser.entries.keys()]).toEqual(['piece/z'])
    leave()
  }
})
