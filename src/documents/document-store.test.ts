// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest'
import { holdEdit } from '../base/held-edits'
import type { Answer } from '../bridge/answers'
import type { Services } from '../bridge/services'
import type { DiskChange } from '../bridge/services/workspace'
import type { OpenDocuments } from './document-drafts'
import { createDocumentStore } from './document-store'
import type { WorkspaceDocument } from './workspace-document'

/**
 * Both types are taken from the bridge's own signatures, so a changed host contract shows up in
 * these tests as a type error.
 */
type Host = Services['workspaceApi']
type SaveAsk = Parameters<Host['saveDocument']>[0]

/**
 * The record that the other fixtures start from: clean, text 'one' at hash 'h1'. Expectations of
 * 'h1' further down mean that a document still builds on this state of its file.
 */
const pets: WorkspaceDocument = {
  id: 'pets',
  name: 'pets.yaml',
  path: '/pets.yaml',
  hash: 'h1',
  value: 'one',
  dirty: false,
  closed: false,
}
/**
 * Keeps hash 'h1', so these edits count as begun from the text 'one'. A host that reports another
 * hash has a file that changed since.
 */
const edited = { ...pets, value: 'mine', dirty: true }
/**
 * With path and hash null this one has not been in a file yet, which makes its first save pick a
 * path and a name.
 */
const unsaved = { ...pets, id: 'new', name: 'New', path: null, hash: null, value: 'new text', dirty: true }

/** A store before its start, on a host that holds the given files. */
function storeOn(files: Partial<WorkspaceDocument>[] | null, stored: WorkspaceDocument[] = []) {
  // Each file only names what differs from `pets`, so `{}` is `pets` itself. A second file needs
  // its own id, or it would share 'pets' with the first.
  const records = (files ?? []).map((file) => ({ ...pets, ...file }))
  // Gives back the first record with that id, or undefined, which the load below answers like a
  // lost file.
  const find = (id: string) => records.find((record) => record.id === id)
  const ok = async () => ({ success: true as const })
  // Every call has a default answer, and tests replace single ones. Saves succeed and return a
  // hash built from what was sent, so saving 'two' gives 'hash of two' and the expectations can
  // tell which text was written last.
  const host = {
    listDocuments: vi.fn(async () => ({
      success: true as const,
      documents: records.map((record) => ({ ...record, value: '', loaded: false })),
      activeId: records[0]?.id ?? null,
    })),
    loadDocument: vi.fn(async (id: string): Promise<Answer<{ document: WorkspaceDocument }>> => {
      // A record with hash null is how a test says that a file is lost: it is still listed, but
      // asking for its text fails with 'missing'.
      const document = find(id)
      return document?.hash
        ? { success: true, document }
        : { success: false, code: 'missing', error: 'It is gone.' }
    }),
    createDocument: vi.fn(async ({ id = 'created' }: { id?: string }) => ({
      success: true as const,
      document: { id, name: '', value: '', path: null, hash: null },
    })),
    saveDocument: vi.fn(
      async ({ id, value }: SaveAsk): Promise<Awaited<ReturnType<Host['saveDocument']>>> => ({
        success: true,
        document: { path: `/${id}.yaml`, hash: `hash of ${value}`, name: `${id}.yaml` },
      }),
    ),
    removeDocument: vi.fn(ok),
    selectDocument: vi.fn(ok),
    updateBaseline: vi.fn(ok),
    openDocuments: vi.fn(
      async (): Promise<Awaited<ReturnType<Host['openDocuments']>>> => ({
        success: false,
        error: 'No window to ask in.',
      }),
    ),
    relocateDocument: vi.fn(
      async (_id: string): Promise<Answer<{ document?: WorkspaceDocument }>> => ({ success: true }),
    ),
  }
  // The store takes no host as an argument, so it is put in the global place. Null files mean no
  // host at all, which differs from an empty list: that is a host holding nothing.
  vi.stubGlobal('workspaceApi', files ? (host as unknown as Host) : undefined)
  // The first stored draft is also the one its user was last in, so the order of `stored` decides
  // what is in front after the start.
  const open: OpenDocuments = { documents: stored, activeId: stored[0]?.id ?? null }
  const flush = vi.fn(async () => true)
  // Drafts come from memory and `keep` drops what it gets. Only `flush` is a spy, because a test
  // checks when it is called.
  const store = createDocumentStore({ restore: async () => open, keep: () => {}, flush, leave: () => {} })
  return {
    host,
    /** Writes the drafts. */
    flush,
    store,
    state: store.getState,
    // Reads the state anew at each call, since updates replace the record. The `!` only quiets the
    // types: for an id that is gone the result is undefined.
    document: (id = 'pets') => store.getState().documents.find((each) => each.id === id)!,
  }
}

/**
 * After this the active document has its text, while the others stay at `loaded: false` until they
 * are selected. Tests that must prepare host answers for the start itself use `storeOn` and call
 * `initialize` on their own.
 */
async function started(...given: Parameters<typeof storeOn>) {
  const all = storeOn(...given)
  await all.state().initialize()
  return all
}
/**
 * By default a change that touches `pets` in both text and hash ('one' to 'theirs', 'h1' to 'h2').
 * Passing value and hash null with `missing: true` makes it a deletion.
 */
const change = (more: Partial<DiskChange>): DiskChange => ({
  id: 'pets',
  path: '/pets.yaml',
  value: 'theirs',
  hash: 'h2',
  missing: false,
  ...more,
})

// Dirty is a comparison with the last saved text, not a flag that any typing sets for good.
test('typing back to the saved text makes a document clean, before and after a save', async () => {
  const { state, document } = await started([{}])
  state().update('pets', 'two')
  expect(document()).toMatchObject({ value: 'two', dirty: true })
  state().update('pets', 'one')
  expect(document().dirty).toBe(false)
  state().update('pets', 'two')
  expect(await state().save('pets')).toBe(true)
  expect(document()).toMatchObject({ dirty: false, hash: 'hash of two' })
  // The save has moved the point of comparison to 'two', so 'one', which was clean a few steps
  // ago, is now an edit.
  state().update('pets', 'one')
  expect(document().dirty).toBe(true)
  state().update('pets', 'two')
  expect(document().dirty).toBe(false)
})

test('saves of one document come one after the other, and equal ones are one', async () => {
  const { state, host, document } = await started([{}])
  // Holds the resolver of each host call, so the test decides when a save ends and can count how
  // many are under way.
  const answers: (() => void)[] = []
  host.saveDocument.mockImplementation(
    ({ value }) =>
      new Promise((resolve) => {
        const document = { path: '/pets.yaml', hash: String(value), name: 'pets.yaml' }
        answers.push(() => resolve({ success: true, document }))
      }),
  )
  state().update('pets', 'two')
  // Both ask for the same text 'two' and must share one host call. The third, asked for after
  // 'three' was typed, needs a call of its own: three asks, two writes.
  const saves = [state().save('pets'), state().save('pets')]
  state().update('pets', 'three')
  saves.push(state().save('pets'))
  await expect.poll(() => answers).toHaveLength(1)
  answers[0]!()
  // The second call appears only once the first has been answered. Two at the same time would both
  // carry hash 'h1', and the later one would no longer match the file.
  await expect.poll(() => answers).toHaveLength(2)
  // The first answer brings its hash but must not clear the edits: the file has 'two' while the
  // document already says 'three'.
  expect(document()).toMatchObject({ value: 'three', dirty: true, hash: 'two' })
  answers[1]!()
  expect(await Promise.all(saves)).toEqual([true, true, true])
  // The second write carries 'two', the hash that the first one returned, which shows that the
  // hash is read when the write begins and not when it was asked for.
  expect(host.saveDocument.mock.calls.map(([{ value, hash }]) => [value, hash])).toEqual([
    ['two', 'h1'],
    ['three', 'two'],
  ])
})

test('what is typed during a save is compared with what was saved, which is the latest draft at once', async () => {
  const { state, host, document, flush } = await started([{}])
  state().update('pets', 'two')
  // Replaced as soon as the promise below is built, since its executor runs at once. The empty
  // function is only there so that the variable has a value for the types.
  let answer = () => {}
  host.saveDocument.mockReturnValueOnce(
    new Promise((resolve) => {
      const file = { path: '/pets.yaml', hash: 'h2', name: 'pets.yaml' }
      answer = () => resolve({ success: true, document: file })
    }),
  )
  const saving = state().save('pets')
  // Checked without awaiting anything: the drafts must be written while the save is still open,
  // not after it.
  expect(flush, 'before its answer').toHaveBeenCalledOnce()
  // From here the document has 'three' and the host is writing 'two'. The answer must make 'two'
  // the text to compare with, although it is no longer the current one.
  state().update('pets', 'three')
  answer()
  await saving
  expect(document()).toMatchObject({ dirty: true, hash: 'h2' })
  state().update('pets', 'two')
  expect(document().dirty, 'back at what is in the file').toBe(false)
})

// Each row pairs a host answer with the state it must leave. A cancel is no error, so `error`
// stays null, while a success without a document is treated as a failure because there is no new
// hash to build on.
test.each<[string, Awaited<ReturnType<Host['saveDocument']>>, object]>([
  ['a refusal', { success: false, error: 'Disk full' }, { error: 'Disk full', errorCode: 'save_failed' }],
  ['a cancel', { success: true, canceled: true }, { error: null }],
  ['a conflict', { success: true, conflict: change({}) }, { conflicts: [change({})] }],
  [
    'no hash',
    { success: true },
    { error: 'Save did not return a valid document. Your edits have been retained.' },
  ],
])('a save that ends in %s keeps the edits', async (_, answer, expected) => {
  const { state, host, document } = await started([{}])
  host.saveDocument.mockResolvedValue(answer)
  state().update('pets', 'two')
  // All four ways resolve to false instead of throwing, so a caller only has to look at the
  // result.
  expect(await state().save('pets')).toBe(false)
  expect(state()).toMatchObject(expected)
  // Hash 'h1' must stay too: a later attempt still has to say which state of the file the edits
  // began from.
  expect(document()).toMatchObject({ value: 'two', dirty: true, hash: 'h1' })
})

test('of a long text only the change is sent, and the whole when the host has another', async () => {
  // Five characters a line make 300,000 in all, enough for the store to send a change instead of
  // the full text.
  const text = 'a: 1\n'.repeat(60_000)
  const { state, host, document } = await started([{ value: text }])
  const sent = () => host.saveDocument.mock.calls.map(([{ value }]) => value)
  state().update('pets', `b: 2\n${text}`)
  await state().save('pets')
  // Only the '2' at index 3 of 'b: 2' becomes a '3'. The change is therefore start 3, end 4, and
  // the length stays at that of the text after the first save.
  state().update('pets', `b: 3\n${text}`)
  // The host can't apply a change to a text it doesn't have. The same save then has to go on with
  // the whole text, sent as a Blob, so two saves make three calls.
  host.saveDocument.mockResolvedValueOnce({ success: false, code: 'text_needed', error: '' })
  expect(await state().save('pets')).toBe(true)
  expect(sent()).toEqual([
    { start: 0, end: 0, inserted: 'b: 2\n', length: text.length + 5 },
    { start: 3, end: 4, inserted: '3', length: text.length + 5 },
    expect.any(Blob),
  ])
  // The refusal was dealt with inside the save, so no trace of it may stay on the document.
  expect(document()).toMatchObject({ dirty: false, error: undefined })
})

test('the first save takes the name of the file that was chosen, unless somebody has given one meanwhile', async () => {
  const { state, document } = await started([], [unsaved, { ...unsaved, id: 'other' }])
  expect(await state().save('new')).toBe(true)
  expect(document('new')).toMatchObject({ path: '/new.yaml', name: 'new.yaml', dirty: false })
  // Not awaited, so that the rename falls between the question and its answer. The path is still
  // taken over, but the name from the file must not replace the one just given.
  const saving = state().save('other')
  state().rename('other', 'The shop')
  await saving
  expect(document('other')).toMatchObject({ path: '/other.yaml', name: 'The shop' })
})

test('a clean document follows the disk', async () => {
  const { state, host, document } = await started([{}])
  state().diskChanged(change({}))
  expect(document()).toMatchObject({ value: 'theirs', hash: 'h2', dirty: false })
  expect(state().conflicts).toEqual([])
  // The host has to learn which state the store now builds on, as no save was made that would have
  // told it.
  expect(host.updateBaseline).toHaveBeenCalledWith({ id: 'pets', hash: 'h2' })
})

// The first value is passed on to `resolve`: true takes the text from the disk, false keeps the
// edits. Only taking the disk raises `revision` here, as it replaces the text from outside.
test.each([
  [true, { value: 'newest', dirty: false, revision: 1 }],
  [false, { value: 'mine', dirty: true }],
])('an edited document raises one conflict; taking the disk: %s', async (takeDisk, expected) => {
  const { state, host, document } = await started([{}])
  state().update('pets', 'mine')
  state().diskChanged(change({}))
  // A later change to the same document takes the place of the earlier conflict, so the user is
  // asked once and about the newest text, 'newest' at 'h3'.
  state().diskChanged(change({ value: 'newest', hash: 'h3' }))
  expect(state().conflicts).toHaveLength(1)
  // While the question is open a save is turned down before it reaches the host, or it would
  // decide the conflict by itself.
  expect(await state().save('pets')).toBe(false)
  expect(host.saveDocument).not.toHaveBeenCalled()

  state().resolve('pets', takeDisk)
  expect(state().conflicts).toEqual([])
  // Both choices end at 'h3'. With the edits kept, the old 'h1' would make the next save run into
  // the same conflict again.
  expect(document()).toMatchObject({ ...expected, hash: 'h3' })
  const { value } = document()
  await state().save('pets')
  // The host is called in both rows, so saving a loaded document writes it even when it has no
  // edits.
  expect(host.saveDocument).toHaveBeenCalledWith({ id: 'pets', value, hash: 'h3' })
})

/**
 * Gives each name a line of its own: `lines('a', 'b')` is 'a: 1' and 'b: 1', each with a line end.
 * Edits to different names thus fall on different lines and can be merged.
 */
const lines = (...texts: string[]) => texts.map((text) => `${text}: 1\n`).join('')
/**
 * Differs from a, b, c, d in the first line only, so it goes together with an edit of the last
 * one.
 */
const pulled = lines('theirs', 'b', 'c', 'd')

test('what a colleague has changed comes into the edits, and both can be taken back', async () => {
  const { state, host, document } = await started([{ value: lines('a', 'b', 'c', 'd') }])
  // Ours is the fourth line, theirs the first. No line was changed by both, which is why no
  // conflict comes up and the merged text is still dirty against 'h2'.
  state().update('pets', lines('a', 'b', 'c', 'mine'))
  state().diskChanged(change({ value: pulled }))
  expect(state().conflicts).toEqual([])
  expect(document()).toMatchObject({ value: lines('theirs', 'b', 'c', 'mine'), dirty: true, hash: 'h2' })
  // The next one begins where this has ended: what was taken over is no edit of ours.
  state().diskChanged(change({ value: lines('a', 'b', 'c', 'd'), hash: 'h1' }))
  // The first line goes back to 'a' because 'theirs' was counted as the disk's text. Had it been
  // taken for our edit, it would have stayed.
  expect(document().value).toBe(lines('a', 'b', 'c', 'mine'))
  // The disk now has exactly what the document has. Equal texts leave nothing to save, so it
  // becomes clean without a write.
  state().diskChanged(change({ value: document().value, hash: 'h4' }))
  expect(document()).toMatchObject({ dirty: false, hash: 'h4' })
  expect(host.saveDocument).not.toHaveBeenCalled()
})

test('a save that meets a change of somebody else writes both', async () => {
  const { state, host, document } = await started([{ value: lines('a', 'b', 'c', 'd') }])
  // Only the first save meets the conflict. The merged text is then written within the same call,
  // now on top of 'h2', and that is why `save` still gives true.
  host.saveDocument.mockResolvedValueOnce({ success: true, conflict: change({ value: pulled }) })
  state().update('pets', lines('a', 'b', 'c', 'mine'))
  expect(await state().save('pets')).toBe(true)
  const value = lines('theirs', 'b', 'c', 'mine')
  expect(host.saveDocument).toHaveBeenLastCalledWith({ id: 'pets', value, hash: 'h2' })
  expect(document()).toMatchObject({ value, dirty: false })
})

test.each([
  [true, 'theirs'],
  [false, 'mine'],
])(
  'where both changed the same, the rest is there whatever the user takes; the disk: %s',
  async (takeDisk, name) => {
    const { state, document } = await started([{ value: lines('a', 'b', 'c', 'd', 'e', 'f') }])
    state().update('pets', lines('mine', 'b', 'c', 'd', 'e', 'my f'))
    state().diskChanged(change({ value: lines('theirs', 'b', 'their c', 'd', 'e', 'f') }))
    expect(state().conflicts).toHaveLength(1)
    // The question comes when the typing rests.
    state().update('pets', lines('mine', 'b', 'c', 'd', 'e', 'my last f'))
    state().resolve('pets', takeDisk)
    expect(document().value).toBe(lines(name, 'b', 'their c', 'd', 'e', 'my last f'))
    expect(document()).toMatchObject({ dirty: true, hash: 'h2' })
  },
)

test('a document without edits waits for a file that a branch does not have, and takes it as it comes back', async () => {
  const { state, host, document } = await started([{}])
  // What a switch of branches looks like from here: the file is gone but the document has no
  // edits. Keeping the text 'one' without a question lets the file come back later.
  const gone = change({ value: null, hash: null, missing: true })
  state().diskChanged(gone)
  expect(state().conflicts).toEqual([])
  expect(document()).toMatchObject({ value: 'one', dirty: false })
  state().diskChanged(change({}))
  expect(document()).toMatchObject({ value: 'theirs', dirty: false, hash: 'h2' })
  // Who saves it where there is no file decides about it.
  host.saveDocument.mockResolvedValueOnce({ success: true, conflict: gone })
  // The same deletion that was passed over in silence above becomes a conflict here, because a
  // save would create the file again.
  expect(await state().save('pets')).toBe(false)
  expect(state().conflicts).toEqual([gone])
})

test('a document is not taken for a clean one while an editor still holds what was typed', async () => {
  const { state, document } = await started([{}])
  // Plays an editor that has not yet handed over what was typed. The callback runs later, when the
  // store asks for held edits, so `release` has its value by then. It lets go first and then
  // updates, as a real editor would on handing over.
  const release = holdEdit(() => {
    release()
    state().update('pets', 'typed')
  })
  // Held text has to be collected before the document is judged clean. Otherwise 'theirs' would be
  // taken over and 'typed' would be lost or set against the wrong text.
  state().diskChanged(change({}))
  expect(document()).toMatchObject({ value: 'typed', dirty: true })
  expect(state().conflicts).toHaveLength(1)
})

test('a conflict ends by itself when the file comes back to where the edits began', async () => {
  const { state } = await started([{}])
  state().update('pets', 'mine')
  state().diskChanged(change({ value: null, hash: null, missing: true }))
  expect(state().conflicts).toHaveLength(1)
  // Text and hash are again those the edits began from, so there is nothing left to decide. The
  // edits themselves stay as they were.
  state().diskChanged(change({ value: 'one', hash: 'h1' }))
  expect(state().conflicts).toEqual([])
})

test('a document without its text takes a change silently and is never written', async () => {
  // Only the first document is active and gets its text at the start, so 'shop' is known by its
  // record alone.
  const { state, host, document } = await started([{}, { id: 'shop', path: '/shop.yaml', value: 'shop' }])
  state().diskChanged(change({ id: 'shop' }))
  expect(state().conflicts).toEqual([])
  expect(document('shop')).toMatchObject({ loaded: false, hash: 'h2', dirty: false })
  // Saving gives true, as there are no edits to lose, but writes nothing: its value is not the
  // text of the file, and sending it would overwrite what is there.
  expect(await state().save('shop')).toBe(true)
  expect(host.saveDocument).not.toHaveBeenCalled()
})

test('a start brings back unsaved edits, and shows what happened to their files meanwhile', async () => {
  const lost = { ...edited, id: 'lost', path: '/lost.yaml' }
  // One case for each thing that can have happened: 'pets' was changed (drafts at 'h1', file at
  // 'h2'), 'lost' has no file, 'shop' is as it was, 'new' has never had a file, and the closed one
  // is unknown to the host and has no edits.
  const { state, host, document } = await started(
    [{ hash: 'h2', value: 'theirs' }, { id: 'lost', path: '/lost.yaml', hash: null }, { id: 'shop' }],
    [edited, lost, { ...edited, id: 'shop' }, unsaved, { ...pets, id: 'closed long ago', closed: true }],
  )
  expect(state().documents.map(({ id, value, dirty }) => [id, value, dirty])).toEqual([
    ['pets', 'mine', true],
    ['lost', 'mine', true],
    ['shop', 'mine', true],
    ['new', 'new text', true],
  ])
  // Only the two whose files differ from where the edits began are asked about. 'shop' still has
  // 'h1' and goes on without a question.
  expect(state().conflicts.map(({ id, value, missing }) => [id, value, missing])).toEqual([
    ['pets', 'theirs', false],
    ['lost', null, true],
  ])
  expect(host.createDocument.mock.calls).toEqual([[{ id: 'new' }]])
  // The hash stays at the old state until the conflict is decided, although the host already has
  // 'h2'.
  expect(document().hash).toBe('h1')
  expect(state().ready).toBe(true)
})

test('unsaved edits that can not be read are spoken of, and keep nobody from the files', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Called only for the host it puts in place. The store under test is built by hand below, since
  // its `restore` has to fail.
  storeOn([pets])
  const restore = () => Promise.reject(new Error('It is damaged.'))
  const store = createDocumentStore({ restore, keep: () => {}, flush: async () => true, leave: () => {} })
  await store.getState().initialize()
  const { documents, error, ready } = store.getState()
  // The failed drafts must not end the start: the documents of the host are listed and `ready` is
  // set all the same.
  expect([documents.map(({ id }) => id), ready]).toEqual([['pets'], true])
  expect(error).toMatch(/^Unsaved edits of earlier could not be read/)
})

test('a start finds the documents in their order, in front the new one that its user was last in', async () => {
  // The draft remembers '/pets.yaml' while the host has the file under '/moved'. Text comes from
  // the draft and path from the host, so a save doesn't write to the old place.
  const { state, document } = await started([{ path: '/moved/pets.yaml' }], [unsaved, edited])
  expect([state().activeId, state().documents.map(({ id }) => id)]).toEqual(['new', ['new', 'pets']])
  expect(document(), 'edits go to where the file is now').toMatchObject({
    value: 'mine',
    path: '/moved/pets.yaml',
  })
})

test('a draft that the host refuses is kept, and registered before its first save', async () => {
  const { state, host, document } = storeOn([], [unsaved])
  // One refusal for the start and one for the first save. The third attempt finds the default
  // answer, which makes three calls in all by the end.
  host.createDocument.mockRejectedValueOnce(new Error('')).mockRejectedValueOnce(new Error('Still busy.'))
  await state().initialize()
  expect(document('new')).toMatchObject({ value: 'new text', recoveryPending: true })
  expect(state().error).toBe('Draft recovery could not be registered. Your edits have been preserved.')
  // The save stops at the failed registration and doesn't go on to write, because the host doesn't
  // know the document yet.
  expect(await state().save('new')).toBe(false)
  expect(host.saveDocument).not.toHaveBeenCalled()
  expect(state().error).toContain('Still busy.')
  expect(document('new')).toMatchObject({ dirty: true, recoveryPending: true })
  await state().save('new')
  expect(host.createDocument).toHaveBeenCalledTimes(3)
  expect(document('new')).toMatchObject({ dirty: false, path: '/new.yaml' })
})

test('a file that can not be read says why, and the next one opens', async () => {
  // 'pets' would be in front, but its text can't be had, so the start moves on to 'shop'. The
  // message stays visible even though another document has opened.
  const { state, document } = await started([{ hash: null }, { id: 'shop', value: 'shop' }])
  expect(state()).toMatchObject({ ready: true, activeId: 'shop', error: 'Error: It is gone.' })
  expect(document()).toMatchObject({ error: 'It is gone.', loaded: false })
  expect(document('shop').value).toBe('shop')
})

test('the placeholder of a lost draft is never saved; the disk version replaces it', async () => {
  // A draft of which only the record was found. Its empty value is not what the user typed, and
  // writing it would empty the file, hence the refused save.
  const placeholder = { ...edited, value: '', loaded: false, recoveryBodyMissing: true, error: 'Lost.' }
  const { state, host, document } = await started([{}], [placeholder])
  expect(await state().save('pets')).toBe(false)
  expect(state().error).toBe('Lost.')
  expect(host.saveDocument).not.toHaveBeenCalled()
  // Taking the disk is the way out: it brings the text 'one' and removes the mark that blocked
  // saving.
  state().resolve('pets', true)
  expect(document()).toMatchObject({ value: 'one', dirty: false, recoveryBodyMissing: undefined })
})

test.each([
  [['first', 'last'], 'last'],
  [['last', 'first'], 'last'],
  [['unreadable', 'last'], 'last'],
  [['last', 'unreadable'], 'last'],
  // It was in front already, and is chosen again.
  [['first', 'pets'], 'pets'],
  [['created', 'first'], 'created'],
])('of documents whose texts come as %j, the one that was chosen last is in front', async (order, chosen) => {
  const ids = ['first', 'unreadable', 'last']
  const { state, host } = await started([{}, ...ids.map((id) => ({ id }))])
  // Collects the resolvers by id, so that texts can arrive in another order than they were asked
  // for.
  const answers = new Map<string, () => void>()
  host.loadDocument.mockImplementation(
    (id) =>
      new Promise((resolve) => {
        const document = { ...pets, id }
        const failure = { success: false as const, error: 'It is gone.' }
        answers.set(id, () => resolve(id === 'unreadable' ? failure : { success: true, document }))
      }),
  )
  // Puts the chosen one last and leaves the rest in place: answers in the order last, first with
  // 'last' chosen give the choices first, last. `toSorted` makes a copy, so `order` still tells in
  // which order to answer.
  const choices = order.toSorted((a, b) => Number(a === chosen) - Number(b === chosen))
  // All choices are made before a single answer comes. Each load is asked for at once, so the map
  // below is filled when the loop starts.
  const done = choices.map((id) => (id === 'created' ? state().create() : state().select(id)))
  for (const id of order) {
    // 'pets' has its text already and 'created' isn't loaded, so these two have no resolver and
    // are simply awaited.
    answers.get(id)?.()
    await done[choices.indexOf(id)]
  }
  // Also covers a load that fails after its user has moved on: its error must not appear over the
  // document chosen later.
  expect(state()).toMatchObject({ activeId: chosen, error: null })
})

test('closing keeps a saved document and removes an unsaved one', async () => {
  const { state, host, document } = await started([{}], [unsaved])
  state().close('pets')
  expect(document()).toMatchObject({ closed: true })
  expect(state().activeId).toBe('new')
  // A failed removal leaves the document in the list, as its text is in no file and would
  // otherwise be gone.
  host.removeDocument.mockResolvedValueOnce({ success: false, error: 'The disk is full.' } as never)
  expect(await state().remove('new')).toBe(false)
  expect(state()).toMatchObject({ documents: { length: 2 }, error: 'The disk is full.' })
  // To the host the document doesn't exist any more, which is as good as removed, so here it
  // leaves the list.
  host.removeDocument.mockResolvedValueOnce({ success: false, code: 'not_found', error: '' } as never)
  state().close('new')
  // `close` starts the removal of a document without a path but returns nothing to wait for, so
  // the list is polled.
  await expect.poll(() => state().documents).toHaveLength(1)
  expect(host.removeDocument).toHaveBeenCalledWith('new')
})

test('without a host, documents are made here and files can not be opened by path', async () => {
  // Null takes the host away altogether, so whatever succeeds here has to work within the store
  // alone.
  const { state } = await started(null)
  await state().create()
  expect(await state().importText('Shop', 'shop')).toMatchObject({ ok: true })
  expect(state().documents).toMatchObject([
    {
      name: 'Untitled API',
      value: 'openapi: 3.2.0\ninfo:\n  title: Untitled API\n  version: 1.0.0\npaths: {}\n',
      dirty: true,
      closed: false,
    },
    { name: 'Shop', value: 'shop', closed: false },
  ])
  expect(state().activeId, 'the new one is in front').toBe(state().documents[1]!.id)
  const error = 'Native file opening is unavailable.'
  // The failure is reported for each path instead of being thrown, in the same form as files that
  // a host could not open.
  expect(await state().openPaths(['/a'])).toEqual({ failures: [{ path: '/a', error }] })
})

test('a document can be made while the line is down, and the host learns of it when it is saved', async () => {
  const { state, host, document } = await started([])
  // A small line that the test can cut: `isDown` gives its state, and `tell` gets hold of the
  // callback to announce the change.
  let isDown = false
  let tell = () => {}
  const onChange = (callback: () => void) => {
    tell = callback
    return () => {}
  }
  vi.stubGlobal('lineApi', { isDown: () => isDown, onChange })
  // Without this, tests that run later would still find the line down.
  onTestFinished(() => void vi.stubGlobal('lineApi', undefined))
  // This promise never settles, so only the news that the line is down can end the waiting.
  host.createDocument.mockReturnValueOnce(new Promise(() => {}))
  const begun = state().create()
  // The call must be under way before the line is cut, so that this covers a break in the middle
  // and not a line that was down from the start.
  await expect.poll(() => host.createDocument.mock.calls).toHaveLength(1)
  isDown = true
  tell()
  await begun
  const { documentId } = (await state().importText('Shop', 'shop')) as { documentId: string }
  expect(state().documents).toHaveLength(2)
  expect(await state().save(documentId)).toBe(true)
  // The import made no call while the line was down. The second one comes from the save, with the
  // id that the document had already been given here.
  expect(host.createDocument.mock.calls).toEqual([[{ title: 'Untitled API' }], [{ id: documentId }]])
  expect(document(documentId)).toMatchObject({ path: `/${documentId}.yaml`, dirty: false })
})

test('edits to a file that the host has lost sight of are there after the start', async () => {
  // The host lists 'shop' only, while the drafts have edits to 'pets'. Dropping what the host
  // doesn't list would lose them.
  const { state, document, host } = await started([{ id: 'shop', path: '/shop.yaml' }], [edited])
  expect(document()).toMatchObject({ value: 'mine', dirty: true })
  expect(host.createDocument).toHaveBeenCalled()
  // An unchanged one that was closed elsewhere is simply gone.
  const others = await started([{ id: 'shop', path: '/shop.yaml' }], [pets])
  // Two documents where there were edits to keep, one where the stored record was clean.
  expect([state(), others.state()].map(({ documents }) => documents.length)).toEqual([2, 1])
})

test('a file that has moved takes its document along, with a name that was its own', async () => {
  // 'pets' is named like its file, 'shop' is not ('The shop' against 'shop.yaml'). That difference
  // decides which of them takes a new name on moving.
  const { state, document } = await started([{}, { id: 'shop', name: 'The shop', path: '/old/shop.yaml' }])
  state().update('pets', 'mine')
  // The old path is reported missing first and the move only afterwards, so a conflict is already
  // there and has to be taken back.
  state().diskChanged(change({ value: null, hash: null, missing: true }))
  expect(state().conflicts).toHaveLength(1)
  state().moved({ id: 'pets', path: '/new/animals.yaml', before: '/pets.yaml' })
  // A path with backslashes, so both kinds of separator are covered.
  state().moved({ id: 'shop', path: 'C:\\new\\market.yaml', before: '/old/shop.yaml' })
  expect(document()).toMatchObject({
    path: '/new/animals.yaml',
    name: 'animals.yaml',
    value: 'mine',
    dirty: true,
  })
  expect(document('shop'), 'its user has named it').toMatchObject({ name: 'The shop' })
  expect(state().conflicts, 'it was not deleted').toEqual([])
  // Would give false if the conflict were still open, as an open conflict blocks saving.
  expect(await state().save('pets')).toBe(true)
})

test('a document whose file is lost opens again where its user has found it', async () => {
  const { state, host, document } = await started([{ hash: null }, { id: 'shop', path: '/shop.yaml' }])
  expect(state()).toMatchObject({ activeId: 'shop', lostId: 'pets' })
  // The default answer is a success without a document, which is what choosing no file comes to.
  // The old error has to stay, since nothing was found.
  await state().relocate('pets')
  expect(document(), 'who chose no file').toMatchObject({ error: 'It is gone.' })
  const found = { ...pets, path: '/new/pets.yaml', value: 'found', hash: 'h5' }
  host.relocateDocument.mockResolvedValueOnce({ success: true, document: found })
  // Needed besides the answer above, because selecting the document afterwards loads its text
  // anew.
  host.loadDocument.mockResolvedValue({ success: true, document: found })
  await state().relocate('pets')
  expect(state()).toMatchObject({ activeId: 'pets', error: null })
  expect(document()).toMatchObject({ value: 'found', hash: 'h5', error: undefined, dirty: false })
  host.relocateDocument.mockRejectedValueOnce(new Error('It is no text.'))
  await state().relocate('pets')
  expect(state().error).toBe('It is no text.')
})

test('a text that is older than what was heard of its file meanwhile is fetched again', async () => {
  const { state, host, document } = await started([{}, { id: 'shop', path: '/shop.yaml' }])
  let answer = () => {}
  const shop = { ...pets, id: 'shop', path: '/shop.yaml' }
  // The first answer is held back and will bring 'one' at 'h1'. Before it arrives the store hears
  // of 'h2', so it is out of date on arrival.
  host.loadDocument.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = () => resolve({ success: true, document: shop })
    }),
  )
  host.loadDocument.mockResolvedValueOnce({
    success: true,
    document: { ...shop, value: 'theirs', hash: 'h2' },
  })
  const selected = state().select('shop')
  state().diskChanged(change({ id: 'shop' }))
  answer()
  await selected
  // The second load brought 'theirs'. Keeping the first answer would show the old text, as no
  // further change would be announced.
  expect(document('shop')).toMatchObject({ value: 'theirs', hash: 'h2', dirty: false })
})

test('files that are opened come to the front, the others say why not; edits of an open one stay', async () => {
  const { host, state, document } = await started([{}, { id: 'b', path: '/b.yaml', name: 'b.yaml' }])
  // The default answer is a refusal. The array is filled from left to right, so the error is read
  // after `open` has finished.
  expect([await state().open(), state().error]).toEqual([false, expect.stringContaining('No window')])
  // An editor still holds it.
  const release = holdEdit(() => {
    release()
    state().update('pets', 'typed')
  })
  // One file that is new here and one that is already open, for which the host has a newer text
  // than the editor.
  const opened = [
    { ...pets, id: 'new', path: '/new.yaml', name: 'new.yaml', value: 'new' },
    { ...pets, value: 'theirs', hash: 'h9' },
  ]
  const failures = [{ path: '/bad.yaml', error: 'No text.' }]
  host.openDocuments.mockResolvedValueOnce({ success: true, documents: opened, failures })
  expect(await state().open()).toBe(true)
  // The opened file is in front although another one failed, and the failure is named together
  // with its path.
  expect([state().activeId, state().error]).toEqual(['new', '/bad.yaml: No text.'])
  expect(state().documents.map(({ id }) => id)).toEqual(['pets', 'b', 'new'])
  expect(document()).toMatchObject({ value: 'typed', dirty: true })
  // A success with no files at all is a closed dialog: nothing was opened, so the result is false,
  // the active document stays and the old message goes.
  host.openDocuments.mockResolvedValueOnce({ success: true, documents: [], failures: [] })
  expect([await state().open(), state().activeId, state().error]).toEqual([false, 'new', null])
})

test('a name and a pin are those of one document', async () => {
  const { state, document } = await started([{}, { id: 'b' }])
  state().rename('pets', 'Shop')
  // An id that doesn't exist must change nothing, and above all must not rename some other
  // document.
  state().rename('gone', 'Shop')
  state().togglePin('b')
  expect([document(), document('b')]).toMatchObject([{ name: 'Shop' }, { name: 'pets.yaml', pinned: true }])
  state().togglePin('b')
  // Unpinning leaves false, while a document that was never pinned has no value there at all.
  expect([document().pinned, document('b').pinned]).toEqual([undefined, false])
})

test('a save of which the host is in doubt leaves the document unsaved, and says why', async () => {
  const { host, state, document } = await started([{}])
  state().update('pets', 'two')
  const file = { path: '/pets.yaml', hash: 'h2', name: 'pets.yaml' }
  // A success with a warning: the host names a file and a hash but isn't sure of the result. The
  // document has to stay dirty so that the text isn't taken for saved.
  host.saveDocument.mockResolvedValueOnce({ success: true, document: file, warning: 'Look at it.' })
  await state().save('pets')
  expect([document().dirty, state().error]).toEqual([true, 'Look at it.'])
  await state().save('pets')
  expect([document().dirty, state().error]).toEqual([false, null])
})

test('a file that can not be opened now leaves its user where they were, and is looked for if they wish', async () => {
  const { host, state } = await started([{}, { id: 'b', path: '/b.yaml', hash: null }])
  await state().select('b')
  expect(state()).toMatchObject({ activeId: 'pets', lostId: 'b', error: expect.stringContaining('gone') })
  // Choosing the document that is already in front still does something here: it clears the
  // message and the lost file of the failed attempt.
  await state().select('pets')
  expect(state()).toMatchObject({ activeId: 'pets', lostId: null, error: null })
  // The host is told of a choice only after the text could be loaded, so it never hears of 'b'.
  expect(host.selectDocument.mock.calls.flat()).not.toContain('b')
})

test('edits of a file that can not be read now are not taken for those of one that is missing', async () => {
  const all = storeOn([{ hash: null }], [edited])
  // Set between building the store and starting it, because the load happens during the start. The
  // code 'unreadable' differs from the default 'missing' and must lead to `missing: false`.
  all.host.loadDocument.mockResolvedValue({ success: false, code: 'unreadable', error: 'No right.' })
  await all.state().initialize()
  expect(all.state().conflicts).toMatchObject([{ id: 'pets', value: null, missing: false }])
  expect(all.document()).toMatchObject({ value: 'mine', dirty: true })
})

test('a text that came with a byte-order mark gets it back in its first file', async () => {
  const { host, state } = await started([], [{ ...unsaved, hasMark: true }])
  await state().save('new')
  // The mark is added only to what is sent, in front of the text, since the value in the store is
  // held without it.
  expect(host.saveDocument.mock.calls[0]![0].value).toBe('\uFEFFnew text')
})
