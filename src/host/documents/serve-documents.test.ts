/*
 * Tests the document service through the requests that a page sends, over real folders, real
 * watching and real pauses. A test starts a host, opens files, changes the disk as another program
 * would, and then reads the answers, the disk or the list of events. What happens after an answer
 * is polled for, while the absence of an event is checked after a fixed wait. Starting again over
 * the same home plays the next run of the program, which knows just what the index and the record
 * of places have kept.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import {
  chmod,
  lstat,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  rmdir,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atOnce } from '../../base/steps'
import type { KeptRecord } from '../../bridge/services/records'
import type { DiskChange } from '../../bridge/services/workspace'
import type { OpenApiDocument } from '../../openapi/document'
import { parseYaml } from '../../openapi/parse-spec'
import { joinFiles } from '../../openapi/reading/join-files'
import { operationsOf } from '../../openapi/reading/operations'
import { outerReferences, type ReferredFiles } from '../../openapi/reading/other-files'
import { dereference } from '../../openapi/references/resolve-reference'
import { serveRecords } from '../records/serve-records'
import { hostForTests } from '../test/host-for-tests'
import { serveDocuments } from './serve-documents'

/**
 * Without a folder the host gets one from the helper; with the home of an earlier start it finds
 * the index that was left there. Every event lands in `changes` in the order of its arrival, and
 * tests empty that array themselves when earlier news would be in the way.
 */
function start(folder?: string) {
  const { host, shell, ask, folder: home } = hostForTests(folder)
  serveDocuments(host, serveRecords(host))
  const changes: DiskChange[] = []
  // The cast says more than holds for all events: news of a file that a document refers to carries
  // nothing but an id.
  host.connect((message) => {
    if ('event' in message) changes.push(message.payload as DiskChange)
  })
  // Stands where the user would answer a dialog. Tests queue one answer at a time, a list with the
  // chosen path or null for a cancelled dialog, and can see from the calls whether anybody was
  // asked, and with which suggestion.
  const answerOfUser = vi.spyOn(host, 'ask')
  // Writes before it opens, so the hash that comes back belongs to exactly this text. The check of
  // the failures makes a test stop here and not later at a missing document.
  const open = async (name: string, text: string | Uint8Array) => {
    const path = join(home, name)
    await writeFile(path, text)
    const { documents, failures } = await ask('workspace:open-paths', { paths: [path] })
    expect(failures).toEqual([])
    return { ...documents![0]!, path }
  }
  return { host, shell, ask, home, changes, answerOfUser, open }
}

/** Long enough for a change to be told, were there one. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 500))

// The page gets its text without the byte-order mark and sends it back without one, so a save has
// to take the mark from the bytes that stand on the disk. Line ends are part of the text and have
// to pass through unchanged, as has a last line without an end.
test.each([
  ['line ends and a missing last one', 'a: 1\r\nb: 2', 'a: 1\r\nb: 3'],
  ['a byte-order mark', '\uFEFFa: ü', '\uFEFFa: é'],
])("a save keeps %s and the file's mode, and is no news", async (_, before, after) => {
  const { ask, open, changes } = start()
  const { id, path, value, hash } = await open('pets.yaml', before)
  expect(value).toBe(before.replace('\uFEFF', ''))
  // Changes the mode but no byte, so the hash still fits and the save is no conflict. A file that
  // is made anew with usual settings would not get 640, so a save that loses the mode is noticed.
  await chmod(path, 0o640)
  const edited = after.replace('\uFEFF', '')
  const answer = await ask('workspace:save-document', { id, value: edited, hash })
  expect(answer).toMatchObject({ success: true, document: { path, name: 'pets.yaml' } })
  expect(await readFile(path, 'utf8')).toBe(after)
  expect((await stat(path)).mode & 0o777).toBe(0o640)
  expect(await ask('workspace:load-document', { id })).toMatchObject({
    document: { value: edited, hash: answer.document!.hash },
  })
  // The watcher hears the program's own save as well. It keeps quiet because the save has made the
  // new hash the known state, and 500 ms is ten times the pause after which a change is told.
  await settle()
  expect(changes).toEqual([])
})

test('a save goes through a link and leaves nothing beside the file', async () => {
  const { ask, home } = start()
  await mkdir(join(home, 'real'))
  await writeFile(join(home, 'real/pets.yaml'), 'one')
  await symlink(join(home, 'real/pets.yaml'), join(home, 'link.yaml'))
  const { documents } = await ask('workspace:open-paths', { paths: [join(home, 'link.yaml')] })
  const { id, hash } = documents![0]!
  await ask('workspace:save-document', { id, value: 'two', hash })
  // A save that renames its draft onto the path it was given would put a plain file where the link
  // was, and leave the real file at 'one'.
  expect((await lstat(join(home, 'link.yaml'))).isSymbolicLink()).toBe(true)
  expect(await readFile(join(home, 'real/pets.yaml'), 'utf8')).toBe('two')
  expect(await readdir(join(home, 'real'))).toEqual(['pets.yaml'])
})

test('what an end in the middle of a save left beside a file goes, and nothing else', async () => {
  const { home, open } = start()
  // Just the first of these is an old draft of the file that is opened. The second is named in
  // another way, as an editor's own file, and the third is the draft of a neighbour.
  const left = ['.pets.yaml.0123456789ab.tmp', '.pets.yaml.swp', '.cats.yaml.0123456789ab.tmp']
  const beingWritten = '.pets.yaml.ba9876543210.tmp'
  for (const name of [...left, beingWritten]) await writeFile(join(home, name), '')
  // Sets their times to 1970. The draft in `beingWritten` keeps the present time, since it could
  // belong to a save that is still going on, and therefore has to stay.
  for (const name of left) await utimes(join(home, name), 0, 0)
  await open('pets.yaml', 'a: 1')
  const hidden = async () => (await readdir(home)).filter((name) => /^\.(pets|cats)/.test(name))
  // Polled, because the first read of a document starts the tidying without waiting for it: the
  // answer to the opening may come before the old draft is gone.
  await vi.waitFor(async () => expect(await hidden()).toEqual([left[2], left[1], beingWritten].sort()))
})

test('a save replaces only the text that the edits began with', async () => {
  const { ask, open } = start()
  const { id, path, hash } = await open('pets.yaml', 'one')
  const save = (value: string, base: string | null) =>
    ask('workspace:save-document', { id, value, hash: base })

  // The base is still the hash of 'one' while the disk has 'theirs', so nothing is written and the
  // answer brings the other text with its hash, from which the page can go on.
  await writeFile(path, 'theirs')
  const { conflict } = await save('mine', hash)
  expect(conflict).toMatchObject({ id, path, value: 'theirs', missing: false })
  expect(await readFile(path, 'utf8')).toBe('theirs')
  // The base is outdated here too, but the bytes to write are those that stand there already. This
  // is looked at before the hashes are compared, so it counts as saved and not as a conflict.
  expect(await save('theirs', hash)).toMatchObject({ document: { hash: conflict!.hash } })
  expect(await save('mine', conflict!.hash)).toMatchObject({ document: { path } })

  await rm(path)
  // A missing file has the state null. A base with a hash therefore conflicts with it, and a
  // deleted file does not come back without the page having heard of the deletion.
  expect(await save('mine', conflict!.hash)).toMatchObject({ conflict: { missing: true, hash: null } })
  await writeFile(path, 'back again')
  // The other way round, a base of null means that no file is expected. The file that has come
  // back is a conflict; once it is removed again, null fits and the same save goes through.
  expect(await save('mine', null)).toMatchObject({ conflict: { value: 'back again' } })
  await rm(path)
  expect(await save('mine', null)).toMatchObject({ document: { path } })
  expect(await readFile(path, 'utf8')).toBe('mine')
})

test('a change is saved as the text that it makes, and asks for that when the file is another', async () => {
  const { ask, open } = start()
  const { id, path, hash } = await open('pets.yaml', '\uFEFFä: 1\r\nb: 2\r\n')
  // The offsets count in the text without its mark: 'ä: 1' has the 1 from 3 to 4. The text has 12
  // characters; one goes and four come, which makes the 15 that `length` states for the result.
  const change = { start: 3, end: 4, inserted: 'drei', length: 15 }
  const save = (value: typeof change, base: string | null) =>
    ask('workspace:save-document', { id, value, hash: base })
  // The hash fits, but the result would have 15 characters and not 14. The change is refused
  // before anything is written, which is why the next save can still use the same base.
  expect(await save({ ...change, length: 14 }, hash)).toMatchObject({ code: 'text_needed' })
  const { document } = await save(change, hash)
  expect(await readFile(path, 'utf8')).toBe('\uFEFFä: drei\r\nb: 2\r\n')
  // The second text is as long as the first one was, 12 characters, so the change would give the
  // right length of 15 there as well. It takes the hash to see that this is another file.
  for (const theirs of ['theirs', 'c: 1\r\nd: 2\r\n']) {
    await writeFile(path, theirs)
    expect(await save(change, document!.hash)).toMatchObject({ code: 'text_needed' })
    expect(await readFile(path, 'utf8')).toBe(theirs)
  }
})

// Other programs write in one go here: on a busy machine half of it could lie there long enough to be told.
test.each<[string, (path: string) => unknown, Partial<DiskChange>]>([
  ['written in place', (path) => writeFileSync(path, 'theirs'), { value: 'theirs', missing: false }],
  [
    'deleted and renamed into place',
    async (path) => {
      // The new text lies beside the file before that goes, and its name ends in a tilde, so the
      // search for a renamed description passes it over.
      writeFileSync(`${path}~`, 'theirs')
      rmSync(path)
      // For this long there is no file. A look in the gap finds it missing, but that is told only
      // if it still holds after the pause; the expected list has no room for such an entry before
      // the text.
      await new Promise((resolve) => setTimeout(resolve, 50))
      renameSync(`${path}~`, path)
    },
    { value: 'theirs', missing: false },
  ],
  ['deleted', (path) => rmSync(path), { value: null, hash: null, missing: true }],
  [
    'garbled',
    (path) => writeFileSync(path, Buffer.from([0x61, 0xff])),
    { value: null, hash: null, missing: false },
  ],
])('a file %s by another program is told once', async (_, work, expected) => {
  const { open, changes } = start()
  const { id, path } = await open('pets.yaml', 'one')
  await work(path)
  await expect.poll(() => changes).toHaveLength(1)
  expect(changes[0]).toMatchObject({ id, path, ...expected })
  // One save by another program may wake the watcher several times. After the first telling the
  // state is known, so later looks at the same state have to stay silent.
  await settle()
  expect(changes).toHaveLength(1)
})

test('a checkout that replaces whole folders is followed, and so is what comes after it', async () => {
  const { ask, home, changes } = start()
  const folder = join(home, 'project/api')
  const write = (text: string) => {
    mkdirSync(folder, { recursive: true })
    for (let file = 0; file < 10; file++) writeFileSync(join(folder, `${file}.yaml`), `${text} ${file}`)
  }
  write('one')
  const paths = Array.from({ length: 10 }, (_, file) => join(folder, `${file}.yaml`))
  await ask('workspace:open-paths', { paths })
  // Removing and writing are synchronous, so no callback of a watcher can run in between: when the
  // first one looks, all ten files have their new text. The folders, however, are others than
  // those that were there when watching began.
  rmSync(join(home, 'project'), { recursive: true })
  write('two')
  await expect.poll(() => changes).toHaveLength(10)
  // Sorted, because ten documents are read independently of each other and may be told in any
  // order.
  expect(changes.map(({ value }) => value).sort()).toEqual(paths.map((_, file) => `two ${file}`))
  write('three')
  // Ten more on top of the first ten. This needs watchers that have found their way to the new
  // folders; one that clings to a deleted folder would hear the second change at best.
  await expect.poll(() => changes).toHaveLength(20)
})

test('a document follows its file into a folder with another name, and back', async () => {
  const first = start()
  const { home } = first
  const texts = { 'api/shop.yaml': 'shop', 'api/pets.yaml': 'pets' }
  const write = async (folder: string) => {
    await mkdir(join(home, folder, 'api'), { recursive: true })
    for (const [name, text] of Object.entries(texts)) await writeFile(join(home, folder, name), text)
  }
  await write('project')
  const pathsIn = (folder: string) => Object.keys(texts).map((name) => join(home, folder, name))
  const { documents } = await first.ask('workspace:open-paths', { paths: pathsIn('project') })
  const ids = documents!.map(({ id }) => id)
  const listed = async ({ ask }: ReturnType<typeof start>) =>
    (await ask('workspace:list-documents', { lazy: true })).documents!.map(({ id, path, error }) => [
      id,
      path,
      error,
    ])
  const expected = (folder: string) => pathsIn(folder).map((path, index) => [ids[index], path, undefined])

  // While it is open, saved right after that.
  renameSync(join(home, 'project'), join(home, 'renamed'))
  const save = (value: string) =>
    first.ask('workspace:save-document', { id: ids[0]!, value, hash: documents![0]!.hash })
  // The save finds nothing at the old path, follows the folder to its new name and tries again
  // there with the same base, which still fits since the text has not changed.
  expect(await save('shop!')).toMatchObject({ document: { path: join(home, 'renamed/api/shop.yaml') } })
  await vi.waitFor(async () => expect(await listed(first)).toEqual(expected('renamed')))
  // Missing folders are made before a write. Following has to come first, or the save would have
  // built the old folder again and put the file there.
  expect(await readdir(home)).not.toContain('project')
  await first.host.shutdown()

  // While it is closed, with another text.
  await writeFile(join(home, 'renamed/api/pets.yaml'), 'cats')
  // The text of one file has changed, so its hash is of no use. The folder is recognised by its
  // inode number and the time of its making, which a new name leaves alone, and the file is then
  // expected below it by its old name.
  renameSync(join(home, 'renamed'), join(home, 'again'))
  const second = start(home)
  expect(await listed(second)).toEqual(expected('again'))
  await second.ask('workspace:load-document', { id: ids[0]! })
  await second.host.shutdown()

  // By git, which writes all files anew; and back to where they were before.
  await rm(join(home, 'again'), { recursive: true })
  // Now neither folders nor texts are the ones last seen: the documents had 'shop!' and 'cats',
  // the disk has 'shop' and 'pets'. What remains are the earlier places that were kept with each
  // document, and 'project' is among them.
  await write('project')
  const third = start(home)
  expect(await listed(third)).toEqual(expected('project'))
  await third.host.shutdown()
})

test('a document goes with its own file, not to another one that took an earlier place of it', async () => {
  const { ask, home, open, host } = start()
  const place = (name: string) => join(home, name)
  const { id } = await open('openapi.yaml', 'shop')
  const at = async () =>
    (await ask('workspace:list-documents', { lazy: true })).documents!.map((one) => one.path)
  renameSync(place('openapi.yaml'), place('shop.yaml'))
  await vi.waitFor(async () => expect(await at()).toEqual([place('shop.yaml')]))
  await ask('workspace:load-document', { id })
  // Takes the first place of the document, which is kept among its earlier ones. The text is as
  // long as 'shop', so its size does not give it away; its hash and its mark do.
  await writeFile(place('openapi.yaml'), 'pets')
  renameSync(place('shop.yaml'), place('orders.yaml'))
  // Waits for any move at all, and the exact place is checked once afterwards. Polling for the
  // right place would hide a first step to the wrong file.
  await vi.waitFor(async () => expect(await at()).not.toEqual([place('shop.yaml')]))
  expect(await at()).toEqual([place('orders.yaml')])
  await ask('workspace:load-document', { id })
  await rm(place('orders.yaml'))
  // The old name is taken by a file that stood there while this document had another place, so it
  // is no longer among the places to go back to. The document is missing rather than turned into
  // 'pets'.
  expect(await ask('workspace:load-document', { id })).toMatchObject({ code: 'missing' })
  await host.shutdown()
})

test('a copy that was there all the time is not the file that has gone', async () => {
  const { ask, home, open, host } = start()
  for (const folder of ['v1', 'v2']) await mkdir(join(home, folder))
  await writeFile(join(home, 'v1/openapi.yaml'), 'shop')
  const { id, path } = await open('v2/openapi.yaml', 'shop')
  // The clock of a disk is coarse.
  await settle()
  const load = () => ask('workspace:load-document', { id })
  // Another branch, and back.
  await rm(join(home, 'v2'), { recursive: true })
  // The file in v1 has the same name and the same text below a neighbouring folder. It last
  // changed before the document's own file was last seen, so it cannot be what that one has
  // become.
  expect(await load()).toMatchObject({ code: 'missing' })
  await mkdir(join(home, 'v3'))
  await writeFile(join(home, 'v3/openapi.yaml'), 'shop')
  // The file in v3 differs from the one in v1 in its time alone: it came after the last sight of
  // the lost file, and may therefore be that file, written anew.
  expect(await load()).toMatchObject({ document: { path: path.replace('v2', 'v3') } })
  await host.shutdown()
})

test('of two files with the text of one that has gone nobody can tell which it is', async () => {
  const { ask, home, open, host } = start()
  const { id } = await open('shop.yaml', 'shop')
  await settle()
  await rm(join(home, 'shop.yaml'))
  const load = () => ask('workspace:load-document', { id })
  // Two of the four are left as candidates. 'shop.yaml~' has not the ending of a description, and
  // 'longer.yaml' has five bytes where the lost file had four. 'a.yaml' and 'b.json' both have the
  // right text, so neither is taken.
  for (const name of ['a.yaml', 'b.json', 'shop.yaml~', 'longer.yaml'])
    await writeFile(join(home, name), name === 'longer.yaml' ? 'shop!' : 'shop')
  expect(await load()).toMatchObject({ code: 'missing' })
  await rm(join(home, 'a.yaml'))
  // With one candidate left the answer is clear. The ending may differ from the old one, as long
  // as it is one that descriptions have.
  expect(await load()).toMatchObject({ document: { path: join(home, 'b.json') } })
  await host.shutdown()
})

test('a file whose folder was renamed and that was changed at once is known by what it describes', async () => {
  const { ask, home, open, host } = start()
  await mkdir(join(home, 'api'))
  const { id, path } = await open('api/openapi.yaml', 'info: { title: Shop, version: 1 }')
  await settle()
  await rm(join(home, 'api'), { recursive: true })
  // Both folders are new and both texts differ from the lost one, so neither mark nor hash helps.
  // The title is read up to the comma, which gives 'Shop' for the old file and for the one in
  // 'apis', and 'Orders' for the other.
  const texts = { orders: 'info: { title: Orders }', apis: 'info: { title: Shop, version: 2.0.1 }' }
  for (const [folder, text] of Object.entries(texts)) {
    await mkdir(join(home, folder))
    await writeFile(join(home, folder, 'openapi.yaml'), text)
  }
  const { document } = await ask('workspace:load-document', { id })
  expect(document).toMatchObject({ path: path.replace('api/', 'apis/'), value: texts.apis })
  await host.shutdown()
})

test('a file that is opened at another place is the document that has lost it, or the one that its user names', async () => {
  const { ask, home, answerOfUser, open } = start()
  for (const name of ['a.yaml', 'b.yaml', 'c.yaml']) {
    await mkdir(join(home, 'here/x'), { recursive: true })
    await open(`here/x/${name}`, name)
  }
  const { documents } = await ask('workspace:list-documents', { lazy: true })
  const [a, b, c] = documents!.map(({ id }) => id)
  await mkdir(join(home, 'far/away'), { recursive: true })
  // Too far for the search, which looks among the neighbours of the renamed folder: 'here' still
  // exists and is now empty, and nothing looks into 'far'. It takes the user, who opens one of the
  // files at the new place.
  renameSync(join(home, 'here/x'), join(home, 'far/away/y'))
  const moved = join(home, 'far/away/y/a.yaml')
  const opened = await ask('workspace:open-paths', { paths: [moved] })
  // The opened text has the hash of a document whose own file is missing, so that document moves
  // and keeps its id. From the two paths follows that 'here/x' is now 'far/away/y', and b.yaml is
  // found by putting its name below the new folder.
  expect(opened.documents).toMatchObject([{ id: a, path: moved }])

  // Its neighbours have come along.
  expect(await ask('workspace:load-document', { id: b! })).toMatchObject({ document: { value: 'b.yaml' } })

  // Leaves its folder for one further up, where the search does not look, so the document stays
  // missing until its user names the file.
  renameSync(join(home, 'far/away/y/c.yaml'), join(home, 'elsewhere.yaml'))
  await vi.waitFor(async () =>
    expect(await ask('workspace:load-document', { id: c! })).toMatchObject({ code: 'missing' }),
  )
  // This path belongs to the first document by now. Two documents with one file would overwrite
  // each other, so the choice is refused and the document stays where it was.
  answerOfUser.mockResolvedValueOnce([moved])
  expect(await ask('workspace:relocate-document', { id: c! })).toMatchObject({ success: false })
  answerOfUser.mockResolvedValueOnce([join(home, 'elsewhere.yaml')])
  const found = await ask('workspace:relocate-document', { id: c! })
  expect(found).toMatchObject({ document: { id: c, value: 'c.yaml' } })
  answerOfUser.mockResolvedValueOnce([join(home, 'elsewhere.yaml')])
  // Choosing the place where the document already is must not count as taken by another one.
  // Nothing moves then, and the answer is the same as before.
  expect(await ask('workspace:relocate-document', { id: c! }), 'where it is').toMatchObject(found)
})

test('of a project that lies there twice a document leaves the first for the second alone', async () => {
  const { ask, home, open } = start()
  for (const folder of ['first', 'second']) await mkdir(join(home, folder))
  const [a, b] = [await open('first/a.yaml', 'a'), await open('first/b.yaml', 'b')]
  for (const name of ['a', 'b']) await writeFile(join(home, `second/${name}.yaml`), name)
  // Just this file goes. Opening the copy in 'second' therefore moves this document, while its
  // neighbour still has its own file in 'first' and must not be drawn along, although a copy of
  // that lies in 'second' too.
  await rm(a.path)
  const opened = await ask('workspace:open-paths', { paths: [join(home, 'second/a.yaml')] })
  expect(opened.documents).toMatchObject([{ id: a.id }])
  const { documents } = await ask('workspace:list-documents', { lazy: true })
  expect(documents).toMatchObject([{ path: join(home, 'second/a.yaml') }, { id: b.id, path: b.path }])
  // An id is made from the path, and this path has already given one to the document that moved
  // away. A new file here gets a random id, or two documents would share their records.
  expect((await open('first/a.yaml', 'another')).id, 'what comes to its old place').not.toBe(a.id)
})

test('a document that moves along with its neighbour never takes the file of another one', async () => {
  const { ask, home, open } = start()
  for (const folder of ['first', 'second']) await mkdir(join(home, folder))
  await open('first/a.yaml', 'a')
  const b = await open('first/b.yaml', 'b')
  // Becomes a document of its own, because the file with the same text in 'first' is still there.
  // That makes 'second/b.yaml' taken before its namesake loses its file.
  const copy = await open('second/b.yaml', 'b')
  await rm(join(home, 'first'), { recursive: true })
  // Moves the first document from 'first' to 'second'. By the same step its neighbour would land
  // on 'second/b.yaml', which is open already, so that one keeps its old path, even with no file
  // there.
  await open('second/a.yaml', 'a')
  const { documents } = await ask('workspace:list-documents', { lazy: true })
  expect(documents).toMatchObject([
    { path: join(home, 'second/a.yaml') },
    { path: b.path },
    { path: copy.path },
  ])
})

test('a copy of an open file is a document of its own, and a link tells of what it leads to', async () => {
  const { ask, home, open, changes } = start()
  const first = await open('a.yaml', 'shop')
  const copy = await open('b.yaml', 'shop')
  // The same text alone does not make it the same document: that would need the first file to be
  // missing.
  expect(copy.id).not.toBe(first.id)
  const { documents } = await ask('workspace:list-documents', { lazy: true })
  expect(documents!.map(({ path }) => path)).toEqual([first.path, copy.path])

  await mkdir(join(home, 'far'))
  await writeFile(join(home, 'far/real.yaml'), 'far')
  await symlink(join(home, 'far/real.yaml'), join(home, 'link.yaml'))
  const path = join(home, 'link.yaml')
  const [link] = (await ask('workspace:open-paths', { paths: [path] })).documents!
  // Written in another folder than the link's, so watching the folder of the link would not be
  // enough. The news still carries the path by which the user opened the file.
  writeFileSync(join(home, 'far/real.yaml'), 'further')
  await expect.poll(() => changes).toMatchObject([{ id: link!.id, path, value: 'further' }])
})

test('one bad file keeps no other from opening, and stays as it is', async () => {
  const { ask, home, host } = start()
  // In Latin-1 the last letter is the single byte E9, which begins a longer sequence in UTF-8 and
  // has nothing after it here. Reading it leniently and saving it later would destroy the letter.
  const latin = Buffer.from('title: Caf\xe9', 'latin1')
  const path = (name: string) => join(home, name)
  await writeFile(path('good.yaml'), 'good')
  await writeFile(path('latin.yaml'), latin)
  // Four that fail for different reasons stand before the good one, so stopping at the first
  // failure would open nothing. Failures are told in the order of the paths.
  const wanted = [path('latin.yaml'), path('gone.yaml'), home, 'relative.yaml', path('good.yaml')]
  const { documents, failures } = await ask('workspace:open-paths', { paths: wanted })
  expect(documents).toMatchObject([{ name: 'good.yaml', value: 'good' }])
  expect(failures!.map(({ error }) => error)).toEqual([
    'This file is not valid UTF-8 text. It was left as it is.',
    'The file does not exist any more.',
    'This is not a file.',
    'The path of a file must be absolute.',
  ])

  // The same happens to a file that was opened in better days.
  const { id } = documents![0]!
  await writeFile(path('good.yaml'), latin)
  // Naming the document as edited has its file read for the list. The trouble comes as part of the
  // entry, and the list as a whole succeeds.
  expect(await ask('workspace:list-documents', { lazy: true, edited: [id] })).toMatchObject({
    success: true,
    documents: [{ id, hash: null, loaded: false, error: expect.stringContaining('UTF-8') }],
  })
  expect(await ask('workspace:load-document', { id })).toMatchObject({ success: false, code: 'unreadable' })
  // An unreadable file has no hash, so a base of null would seem to fit. The save has to give up
  // on such a file before it compares the two, or it would write over it.
  const save = await ask('workspace:save-document', { id, value: 'mine', hash: null })
  expect(save).toMatchObject({ success: false, error: expect.stringContaining('UTF-8') })
  expect(await readFile(path('good.yaml'))).toEqual(latin)
  await host.shutdown()
})

test('documents keep their ids, order and choice from run to run', async () => {
  const first = start()
  const a = await first.open('a.yaml', 'a')
  const b = await first.open('b.yaml', 'b')
  expect((await first.ask('workspace:open-paths', { paths: [a.path] })).documents![0]!.id).toBe(a.id)
  // Ends with the first document in front, although the second was opened later, so the choice
  // seen in the next run can come neither from the order of the files nor from the last opening.
  for (const { id } of [b, a]) await first.ask('workspace:select-document', { id })
  await first.host.shutdown()

  const second = start(first.home)
  const listed = await second.ask('workspace:list-documents', { lazy: true, edited: [a.id] })
  // The first document has its hash, because it was named as edited and therefore read. The second
  // was not read and has null, which stands for unknown here and not for a missing file.
  expect(listed).toEqual({
    success: true,
    activeId: a.id,
    documents: [
      { ...a, value: '', loaded: false },
      { ...b, value: '', hash: null, loaded: false },
    ],
  })
  expect(await second.ask('workspace:remove-document', { id: a.id })).toEqual({ success: true })
  expect(await second.ask('workspace:remove-document', { id: a.id })).toMatchObject({ code: 'not_found' })
  expect(await readFile(a.path, 'utf8')).toBe('a')
  expect((await second.open('a.yaml', 'a')).id).toBe(a.id)
})

test('the first save asks for a file, and never takes one that is open', async () => {
  const { ask, open, answerOfUser, home } = start()
  const { path: taken } = await open('taken.yaml', 'taken')
  const { document } = await ask('workspace:create-document', { title: 'Pets / Shop: 2' })
  expect(document).toMatchObject({
    path: null,
    hash: null,
    value: expect.stringContaining('Pets / Shop: 2'),
  })
  const save = () =>
    ask('workspace:save-document', { id: document!.id, value: 'mine', hash: null, name: 'Pets / Shop: 2' })

  // A cancelled dialog is no failure: the answer is a success without a document, and the draft
  // stays as it was for the next try.
  answerOfUser.mockResolvedValueOnce(null)
  expect(await save()).toEqual({ success: true, canceled: true })
  // The title serves as the suggested name, with the slash and the colon replaced, since those
  // cannot stand in file names everywhere.
  expect(answerOfUser.mock.calls[0]![1]).toMatchObject({ name: 'Pets - Shop- 2.yaml', folder: home })
  answerOfUser.mockResolvedValueOnce([taken])
  expect(await save()).toMatchObject({ success: false, code: 'document_already_open' })
  expect(await readFile(taken, 'utf8')).toBe('taken')

  // A path below a plain file can not be written. The document gets its path after a successful
  // write and not before, so it is still without one and the list shows just the file that was
  // opened first.
  answerOfUser.mockResolvedValueOnce([join(taken, 'in-a-file.yaml')])
  expect(await save()).toMatchObject({ success: false })
  expect(
    (await ask('workspace:list-documents', { lazy: true })).documents,
    'it has no file yet',
  ).toHaveLength(1)

  const path = join(home, 'new.yaml')
  answerOfUser.mockResolvedValueOnce([path])
  expect(await save()).toMatchObject({ document: { path, name: 'new.yaml' } })
  expect(await readFile(path, 'utf8')).toBe('mine')
  // The read bits for owner, group and others are all there. A draft that is made for its owner
  // alone and then renamed into place would fail this.
  expect((await stat(path)).mode & 0o444).toBe(0o444)
  expect((await ask('workspace:list-documents', { lazy: true })).documents).toHaveLength(2)
})

test('an imported document has a name, a place in the list once it is saved, and no file before', async () => {
  const { ask, home, answerOfUser } = start()
  const { document } = await ask('workspace:import-document', { name: 'Shop', value: 'shop' })
  expect(document).toMatchObject({ name: 'Shop', value: 'shop', path: null, hash: null })
  answerOfUser.mockResolvedValueOnce([join(home, 'shop.yaml')])
  await ask('workspace:save-document', { id: document!.id, value: 'shop', hash: null, name: 'Shop' })
  // Documents without a path are left out of the list, so this entry shows that the save has tied
  // the imported id to its file.
  expect((await ask('workspace:list-documents', { lazy: true })).documents).toMatchObject([
    { id: document!.id },
  ])
})

test('a document that was removed can be taken back: with its records, its place, and an ear for its file', async () => {
  const { ask, open, changes } = start()
  const [a, b] = [await open('a.yaml', 'a'), await open('b.yaml', 'b')]
  const records = async ({ id } = b) =>
    (await ask('records:read', { kinds: ['text'], document: id })).records!
  // Gives each document one record of its own, to see whether records go and return together with
  // their document.
  for (const { id, hash } of [a, b]) await ask('workspace:store-text', { id, hash: hash! })
  const listed = async () => {
    const { documents, activeId } = await ask('workspace:list-documents', { lazy: true })
    return [documents!.map(({ id }) => id), activeId]
  }
  const remove = () => ask('workspace:remove-document', { id: b.id })
  const before = await records()
  expect(before).toHaveLength(1)
  await remove()
  // The document opened last was in front. When it is removed, no other one moves up: the choice
  // is null.
  expect(await listed(), 'the one in front has gone').toEqual([[a.id], null])
  expect(await records()).toEqual([])
  // Nobody watches this file while its document is removed, so this text is no news. It has to
  // show up when the document is taken back, which reads the file again.
  writeFileSync(b.path, 'b, later')

  const { document } = await ask('workspace:create-document', { id: b.id })
  expect(document).toMatchObject({ id: b.id, path: b.path, value: 'b, later' })
  expect(await records()).toEqual(before)
  // A document that is taken back joins the end of the list and does not come to the front; asking
  // for it by its id leaves the choice as it was.
  expect(await listed()).toEqual([[a.id, b.id], null])
  writeFileSync(b.path, 'b, at last')
  await expect.poll(() => changes).toMatchObject([{ id: b.id, value: 'b, at last' }])

  // Whoever opens its file again means the same, be it among others.
  const beforeOfOther = await records(a)
  await remove()
  await ask('workspace:remove-document', { id: a.id })
  expect([await records(), await records(a)]).toEqual([[], []])
  // Opened in the reverse order. The removed documents are recognised by their paths, so ids and
  // records return, while the order of the list and the document in front follow this request.
  const { documents } = await ask('workspace:open-paths', { paths: [b.path, a.path] })
  expect(documents).toMatchObject([{ id: b.id, value: 'b, at last' }, { id: a.id }])
  expect([await records(), await records(a), await listed()]).toEqual([
    before,
    beforeOfOther,
    [[b.id, a.id], b.id],
  ])
})

test('a document whose folder has gone is saved where its user wants it, and only then', async () => {
  const { ask, home, open, answerOfUser, changes } = start()
  await mkdir(join(home, 'api'))
  const { id, path, hash } = await open('api/pets.yaml', 'one')
  await rm(join(home, 'api'), { recursive: true })
  const save = (base: string | null) => ask('workspace:save-document', { id, value: 'mine', hash: base })
  // The page still believes in the old text, so it first has to hear that the file is gone. The
  // user is not bothered with a dialog before that.
  expect(await save(hash)).toMatchObject({ conflict: { path, missing: true } })
  expect(answerOfUser).not.toHaveBeenCalled()

  const chosen = join(home, 'new/place/cats.yaml')
  answerOfUser.mockResolvedValueOnce([chosen])
  // A base of null says that the page knows. Now the user is asked, with the old name as the
  // suggestion, and the folders on the way to the chosen file are made.
  expect(await save(null)).toMatchObject({ document: { path: chosen, name: 'cats.yaml' } })
  expect(answerOfUser.mock.calls[0]![1]).toMatchObject({ kind: 'save-file', name: 'pets.yaml' })
  expect(await readFile(chosen, 'utf8')).toBe('mine')
  expect(await readdir(home)).not.toContain('api')
  // Drops what may have been told about the deletion, so that the list below can hold nothing but
  // news from the new place.
  changes.length = 0
  writeFileSync(chosen, 'theirs')
  await expect.poll(() => changes).toMatchObject([{ id, path: chosen, value: 'theirs' }])
})

test('the settings tell what lies where, and how large it is', async () => {
  const { ask, home, open, shell } = start()
  // A second home serves as a folder outside the first, so that one open document does not lie
  // among the files of the program.
  const { folder: elsewhere } = hostForTests()
  const { id, path } = await open('pets.yaml', 'pets')
  const far = join(elsewhere, 'far.yaml')
  await writeFile(far, 'far away')
  await ask('workspace:open-paths', { paths: [far] })
  await writeFile(join(home, 'settings.json'), '{}')
  await mkdir(join(home, 'conversations/d'), { recursive: true })
  await writeFile(join(home, 'conversations/d/one.json'), '[1]')

  // Counts on its own what lies in the home, to be compared with what the service tells.
  const sizeOfHome = async () => {
    const names = await readdir(home, { recursive: true })
    const found = await Promise.all(names.map((name) => stat(join(home, name))))
    return found.reduce((sum, each) => sum + (each.isFile() ? each.size : 0), 0)
  }
  // Repeated as a whole, because the index and the record of places are written in the background
  // and both sums can shift between two looks.
  await vi.waitFor(async () => {
    const told = await ask('workspace:get-storage-info')
    // 'pets.yaml' is an open document and also lies in the home; its 4 bytes must not count twice.
    // The 8 bytes of 'far.yaml' lie elsewhere and are added.
    expect(told.totalBytes, 'each file counts once').toBe((await sizeOfHome()) + 'far away'.length)
    expect(told.workspaceYaml).toMatchObject({ path: join(home, 'workspace.yaml') })
    expect(told.documents).toMatchObject([
      { id, name: 'pets.yaml', path, exists: true, sizeBytes: 4 },
      { name: 'far.yaml', path: far, exists: true, sizeBytes: 8 },
    ])
    const files = Object.fromEntries(told.personalFiles!.map((each) => [each.key, each]))
    expect(files).toMatchObject({
      appSettings: { exists: true, sizeBytes: 2 },
      chatSessions: { exists: true, sizeBytes: 3 },
      databaseProfiles: { exists: false, sizeBytes: 0 },
    })
  })

  const { spec } = await ask('workspace:get-workspace-spec')
  await vi.waitFor(async () => expect(await readFile(join(home, 'workspace.yaml'), 'utf8')).toBe(spec))
  expect(spec).toContain(far)
  expect(await ask('workspace:locate-document', { id })).toMatchObject({ path, dir: home })
  expect(await ask('workspace:locate-document', { id: 'gone' })).toMatchObject({ success: false })
  await ask('workspace:reveal-document', { id })
  shell.revealPath.mockResolvedValueOnce(false)
  expect(await ask('workspace:reveal-file')).toMatchObject({ success: false })
  expect(shell.revealPath.mock.calls).toEqual([[path], [join(home, 'workspace.yaml')]])
})

test('a damaged index is set aside, an unreadable one is no empty workspace and is read again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const damaged = start()
  await writeFile(join(damaged.home, 'workspace.yaml'), 'documents: [')
  expect(await damaged.ask('workspace:list-documents', { lazy: true })).toMatchObject({
    success: true,
    documents: [],
  })
  const aside = (await readdir(damaged.home)).find((name) => /^workspace\.damaged-\d+\.yaml$/.test(name))
  expect(await readFile(join(damaged.home, aside!), 'utf8'), 'its owner can mend it').toBe('documents: [')

  const { home, open } = start()
  const { id } = await open('pets.yaml', 'a: 1')
  const index = join(home, 'workspace.yaml')
  await rename(index, `${index}.before`)
  // A folder in the place of the index makes reading fail in another way than a missing file does,
  // whoever runs the test.
  await mkdir(index)
  const locked = start(home)
  // An empty list would be worse than an error here: the next write of the index would make it
  // true, and the documents would be forgotten.
  expect(await locked.ask('workspace:list-documents', { lazy: true })).toMatchObject({ success: false })
  await rmdir(index)
  await rename(`${index}.before`, index)
  // The same host succeeds now. A failed reading of the index is not kept, so the next request
  // starts afresh.
  expect(await locked.ask('workspace:list-documents', { lazy: true })).toMatchObject({ documents: [{ id }] })
})

test('the text of a file is stored for edits to come, in whole characters, and not once it has changed', async () => {
  const { ask, open } = start()
  // One round has 7 units in a string but 12 bytes in UTF-8, with characters of one to four bytes.
  // A cut at a fixed number of bytes would soon fall into the middle of one.
  const text = `\uFEFF${'aü€😀\r\n'.repeat(200_000)}`
  const { id, path, hash } = await open('large.yaml', text)
  const { pieces } = await ask('workspace:store-text', { id, hash: hash! })
  expect(pieces!.length).toBeGreaterThan(1)
  const { records } = await ask('records:read', { kinds: ['text'], document: id })
  const partOf = ({ key }: { key: string }) =>
    records!.find((record) => record.key === `${id}/text/${key}`)?.value as string
  // Compared outside of the expectation, so that a failure does not print more than a million
  // characters. The first character, the mark, is no part of the stored text.
  expect(pieces!.map(partOf).join('') === text.slice(1)).toBe(true)
  expect(pieces!.map(({ length }) => length)).toEqual(pieces!.map((piece) => partOf(piece).length))

  await writeFile(path, 'another')
  // The hash names the text that the page means. Storing what stands there now under that hash
  // would give later edits a wrong base.
  expect(await ask('workspace:store-text', { id, hash: hash! })).toMatchObject({ success: false })
})

test('of a text that can not be stored whole nothing is left', async () => {
  const { host, ask, folder } = hostForTests()
  const stored = new Set<string>()
  let writes = 0
  const write = async (records: KeptRecord[]) => {
    // Lets the first write pass and the second fail, so something is already stored when the
    // trouble comes. Later writes succeed, including those that clear up.
    if (++writes === 2) throw new Error('The disk is full.')
    for (const { key, value } of records) value === undefined ? stored.delete(key) : stored.add(key)
  }
  // Removing does nothing here, so the set can become empty in one way: by writes that give the
  // stored keys no value.
  serveDocuments(host, { write, remove: async () => {}, takeBack: async () => {} })
  const path = join(folder, 'large.yaml')
  await writeFile(path, 'a: 1\n'.repeat(500_000))
  const [document] = (await ask('workspace:open-paths', { paths: [path] })).documents!
  const wanted = { id: document!.id, hash: document!.hash! }
  expect(await ask('workspace:store-text', wanted)).toMatchObject({ error: expect.stringContaining('full') })
  expect(stored).toEqual(new Set())
  expect((await ask('workspace:store-text', wanted)).pieces).toHaveLength(stored.size)
  // More than one piece means that the first attempt did fail halfway, and not after all had been
  // stored.
  expect(stored.size).toBeGreaterThan(1)
})

test('a document brings along the files that it refers to', async () => {
  const { ask, home, open, changes } = start()
  await mkdir(join(home, 'paths'))
  // Refers back to the file that brings it along. In the joined document this has to become a
  // reference within it, without the name of the file.
  const list = "get: {summary: List, responses: {200: {$ref: '../api.yaml#/components/responses/Pets'}}}"
  await writeFile(join(home, 'paths/pets.yaml'), list)
  await writeFile(join(home, 'pet.json'), '{"type": "string"}')
  const text = `openapi: 3.1.0
paths: {/pets: {$ref: ./paths/pets.yaml}, /gone: {$ref: gone.yaml}, /own: {get: {}}}
components: {schemas: {Pet: {$ref: pet.json}}, examples: {Key: {$ref: pet.json}}}`
  const { id } = await open('api.yaml', text)
  const document = parseYaml(text) as OpenApiDocument
  const references = [...atOnce(outerReferences(document))]
  // 'pet.json' is referred to twice and asked for once.
  expect(references).toEqual(['./paths/pets.yaml', 'gone.yaml', 'pet.json'])
  const answer = await ask('workspace:read-beside', { id, references })
  const whole = joinFiles(document, answer as ReferredFiles)
  // The path whose file is missing drops out, and the others stay: one lost file does not spoil
  // the rest.
  expect(operationsOf(whole).map(({ path, operation }) => [path, operation])).toEqual([
    ['/pets', { summary: 'List', responses: { 200: { $ref: '#/components/responses/Pets' } } }],
    ['/own', {}],
  ])
  expect(dereference({ $ref: '#/components/schemas/Pet' }, whole)).toEqual({ type: 'string' })
  // What stands in an example is data, so something that looks like a reference there is left as
  // it is.
  expect(whole.components!.examples).toEqual({ Key: { $ref: 'pet.json' } })

  // One that was missing may come, too.
  await writeFile(join(home, 'gone.yaml'), 'get: {}')
  // The news has no text, just the id of the document that refers to the file, since it is this
  // document that has to be put together again.
  await vi.waitFor(() => expect(changes).toContainEqual({ id }))

  const other = await open('other.yaml', text)
  await ask('workspace:read-beside', { id: other.id, references })
  await ask('workspace:remove-document', { id })
  changes.length = 0
  await writeFile(join(home, 'gone.yaml'), 'put: {}')
  // Both documents asked for the same file. Waiting for the news of the one that is still open
  // shows that the change was heard, before the silence about the removed one is checked.
  await vi.waitFor(() => expect(changes).toContainEqual({ id: other.id }))
  expect(changes, 'nobody asks for a closed one').not.toContainEqual({ id })
})
