/*
 * Runs the chat-sessions handlers of a test host against a real folder, then checks both their
 * answers and the files they leave behind. A second start on the same home stands for a restart:
 * the new host has nothing in memory, so what it answers must come from the disk. To make the
 * index fail, some tests move it aside and put a directory in its place, then move it back and
 * look at what survived.
 */
import { mkdir, readdir, readFile, rename, rmdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderOf } from '../record-place'
import { hostForTests } from '../test/host-for-tests'
import { ConversationFiles } from './conversation-files'
import { serveConversations } from './serve-conversations'

/**
 * Called without a folder it takes the one that hostForTests gives; called with an earlier home it
 * opens the same files with a new host.
 */
function start(folder?: string) {
  const { host, ask, folder: home } = hostForTests(folder)
  serveConversations(host)
  return { ask, home, folder: join(home, 'conversations') }
}
/**
 * The assistant speaks first on purpose: the titles expected below come from the user's message,
 * not from the first one.
 */
const session = (text: string) => ({
  messages: [
    { role: 'assistant', content: 'Hi' },
    { role: 'user', content: text },
  ],
})

test('conversations come back as they were, behind their titles', async () => {
  const { ask, home, folder } = start()
  // The title joins the white space and stops at 120 characters: "Add a pet " has 10, so 110 of
  // the 200 x are left.
  const pets = session(`  Add\n a pet ${'x'.repeat(200)}`)
  // An id may hold colons, a conversation may have no messages and so an empty title, and a field
  // such as odd must come back untouched.
  const upserts = { 'doc:chat:1': pets, 'global-chat': { messages: [], odd: [null] }, gone: session('bye') }
  expect(await ask('chat-sessions:patch', { upserts, removed: [] })).toEqual({ success: true })
  // Removing an id that was never stored is no failure.
  expect(await ask('chat-sessions:patch', { upserts: {}, removed: ['gone', 'unknown'] })).toEqual({
    success: true,
  })

  const again = start(home)
  expect(await again.ask('chat-sessions:titles')).toEqual({
    success: true,
    titles: { 'doc:chat:1': `Add a pet ${'x'.repeat(110)}`, 'global-chat': '' },
  })
  expect(await again.ask('chat-sessions:read-session', { id: 'doc:chat:1' })).toEqual({
    success: true,
    session: pets,
  })
  // A removed conversation is answered with null and success, so the page can tell it from one
  // that could not be read.
  expect(await again.ask('chat-sessions:read-session', { id: 'gone' })).toEqual({
    success: true,
    session: null,
  })
  // The index and one file for each of the two conversations left; the file of the removed one
  // must be gone.
  expect(await readdir(folder)).toHaveLength(3)

  // Unlike a patch, a write drops whatever it does not name.
  await again.ask('chat-sessions:write', { sessions: { only: pets } })
  expect(await again.ask('chat-sessions:read')).toEqual({ success: true, sessions: { only: pets } })
})

test('what somebody pastes with its credentials is not to be read on the disk', async () => {
  const { ask, home, folder } = start()
  const pasted = session(
    'curl -u me:sw0rdfish7 -H "Authorization: Bearer abc123secretTOKEN" https://shop.test/orders',
  )
  await ask('chat-sessions:patch', { upserts: { a: pasted }, removed: [] })
  // Nothing but a setting elsewhere tells that this is one.
  await ask('chat-sessions:patch', { upserts: { b: session('Use zebra/cr0ssing 7 please') }, removed: [] })
  // The index is read along with the conversations, since a title repeats the start of the message
  // and could give away the same words.
  const files = await readdir(folder)
  const texts = await Promise.all(files.map((file) => readFile(join(folder, file), 'utf8')))
  expect(texts.join()).not.toMatch(/sw0rdfish7|abc123|Bearer ab|zebra/)
  const again = start(home)
  // Hiding the text on the disk must lose nothing: read back, the message is whole.
  expect((await again.ask('chat-sessions:read')).sessions).toMatchObject({ a: pasted })
  // The pattern fixes both ends of the title and leaves open what it shows between them.
  expect((await again.ask('chat-sessions:titles')).titles?.a).toMatch(
    /^curl -u me:.* https:\/\/shop\.test\/orders$/,
  )
})

test('a patch that fails half-way changes nothing', async () => {
  const { ask, home } = start()
  await ask('chat-sessions:patch', { upserts: { a: session('old') }, removed: [] })
  // JSON.stringify calls toJSON, so this conversation throws when it is turned into text.
  const unwritable = {
    toJSON: () => {
      throw new Error('no')
    },
  }
  // The good one stands before the one that throws, so a patch that stored them one by one would
  // already have replaced a.
  const upserts = { a: session('new'), b: unwritable }
  expect(await ask('chat-sessions:patch', { upserts, removed: [] })).toMatchObject({ success: false })
  expect((await start(home).ask('chat-sessions:read')).sessions).toEqual({ a: session('old') })
})

test('while the index can not be written, what it names stays', async () => {
  const { ask, home, folder } = start()
  await ask('chat-sessions:patch', { upserts: { a: session('old'), b: session('gone') }, removed: [] })
  const index = join(folder, 'index.json')
  await rename(index, `${index}.before`)
  // A file can be neither read nor written where a directory stands, while the rest of the folder
  // still works.
  await mkdir(index)
  const change = { upserts: { a: session('new') }, removed: ['b'] }
  // The old index will be back, so the files it names must survive: neither may a be overwritten
  // nor b deleted before the new index is written.
  expect(await ask('chat-sessions:patch', change)).toMatchObject({ success: false })
  await rmdir(index)
  await rename(`${index}.before`, index)
  expect((await start(home).ask('chat-sessions:read')).sessions).toEqual({
    a: session('old'),
    b: session('gone'),
  })
  // The same host is asked again: the failed patch must not have left it believing that the change
  // was made, or that it can't be.
  expect(await ask('chat-sessions:patch', change), 'as soon as it can be').toEqual({ success: true })
  expect((await start(home).ask('chat-sessions:read')).sessions).toEqual({ a: session('new') })
})

test('the conversations of a document go with it, and an index that could not be read once is read again', async () => {
  const { ask, home, folder } = start()
  // The first two ids belong to the document shop, the second as a chat under it; game must stay.
  const upserts = { shop: session('a'), 'shop:chat:1': session('b'), game: session('c') }
  await ask('chat-sessions:patch', { upserts, removed: [] })
  const index = join(folder, 'index.json')
  await rename(index, `${index}.before`)
  await mkdir(index)
  // Used without a host, because removeWith is behind none of the handlers.
  const files = new ConversationFiles(home)
  await expect(files.titles()).rejects.toThrow()
  await rmdir(index)
  await rename(`${index}.before`, index)
  // The same object goes on after its failed read. Had it kept the failure, or taken it for an
  // empty index, the files of shop would stay.
  await files.removeWith([folderOf('shop')])
  expect(await files.titles()).toEqual({ game: 'c' })
  expect(await readdir(folder)).toHaveLength(2)
})

test('a damaged index is made again from the conversations that can be read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { ask, home, folder } = start()
  const upserts = { a: session('first'), b: session('second'), c: session('third') }
  await ask('chat-sessions:patch', { upserts, removed: [] })
  const index = JSON.parse(await readFile(join(folder, 'index.json'), 'utf8'))
  const { b, c } = index
  // Only the title of b is spoiled; the index is still valid JSON and still names all three files.
  await writeFile(join(folder, 'index.json'), JSON.stringify({ ...index, b: { ...b, sealedTitle: 'v1.A' } }))
  const { titles } = await start(home).ask('chat-sessions:titles')
  expect(titles, 'one without its title is still there').toEqual({ a: 'first', b: '', c: 'third' })
  // The file breaks off in the middle of its JSON while the index still names it. Reading all then
  // has to fail, as leaving c out would look as if it had never been there.
  await writeFile(join(folder, c.file), '{"id": "c", "sess')
  expect(await start(home).ask('chat-sessions:read')).toMatchObject({ success: false })

  // Now the index itself can't be parsed. Made again from the files, it has the title of b back,
  // which is taken from the messages, but not c.
  await writeFile(join(folder, 'index.json'), '{"a": {')
  // The second run shows that the first left an index behind that gives the same answer.
  for (let run = 0; run < 2; run++) {
    expect((await start(home).ask('chat-sessions:titles')).titles).toEqual({ a: 'first', b: 'second' })
  }
  await start(home).ask('chat-sessions:patch', { upserts: {}, removed: ['a'] })
  // A later change must not clear away the unreadable file: it stays under another name.
  expect(await readdir(folder)).toContain(`${c.file}.damaged`)
})

test('an old conversation comes without the documents that it holds, and is stored without them', async () => {
  const { ask, home } = start()
  // Two texts of 7005 characters each that differ in their first line alone.
  const [before, after] = ['a: 1\n', 'a: 2\n'].map((line) => line + '# long\n'.repeat(1000))
  const step = { revisionId: 'r', timestamp: 1, version: 1, kind: 'apply', cardId: 'c' }
  const old = { ...session('Change a'), revisions: [{ ...step, beforeSnapshot: before, snapshot: after }] }
  await ask('chat-sessions:patch', { upserts: { a: old }, removed: [] })
  const read = await ask('chat-sessions:read-session', { id: 'a' })
  expect(read.session).toMatchObject({ revisions: [{ cardId: 'c', step: { start: 0 } }] })
  // With even one of the two documents in it, the answer would be longer than 7000 characters.
  expect(JSON.stringify(read).length).toBeLessThan(1000)
  // It waits until the former is written.
  await ask('chat-sessions:patch', { upserts: { b: session('Hi') }, removed: [] })
  const again = start(home)
  expect((await again.ask('chat-sessions:read')).sessions).toEqual({ a: read.session, b: session('Hi') })

  // What is said while it is being read stays.
  await again.ask('chat-sessions:patch', { upserts: { a: old }, removed: [] })
  // Asked at the same time, the read may have the shortened old conversation to store while the
  // patch stores a newer one. The newer must win, whichever ends first.
  await Promise.all([
    again.ask('chat-sessions:patch', { upserts: { a: session('Go on') }, removed: [] }),
    again.ask('chat-sessions:read-session', { id: 'a' }),
  ])
  // This patch waits for earlier writes, as above, so the check that follows sees the final state.
  await again.ask('chat-sessions:patch', { upserts: {}, removed: ['b'] })
  expect((await again.ask('chat-sessions:read')).sessions).toEqual({ a: session('Go on') })
})
