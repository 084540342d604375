/*
 * Runs the application on a temporary home, ends it by a crash, a quit or a closed window, and
 * checks what the next start finds; other tests change the files underneath it while it runs.
 * `start` writes the files and opens them through the document store, the test then acts through
 * that store or with real keys, and `reopen` launches a second application on the same home. The
 * home carries the state from one run to the next, so the first application is ended before
 * `reopen`. Changes that arrive by way of the disk are polled, as they take an unknown time.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { largeDocument } from '../bench/large-document'
import { type App, openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { patienceMs } from './patience'

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
/**
 * With the title 'Untitled API' this is also the exact text that the store's `create` gives a new
 * document, which the first crash test compares.
 */
const spec = (title: string) => `openapi: 3.2.0\ninfo:\n  title: ${title}\n  version: 1.0.0\npaths: {}\n`
/**
 * Repeats in the test what the store helper's `type` does in the page, so both must cut at the
 * same place. For 'abcde' the middle is 2, and typing X gives 'abXcde'.
 */
const typedInto = (text: string, typed: string) => {
  const middle = Math.trunc(text.length / 2)
  return text.slice(0, middle) + typed + text.slice(middle)
}

/**
 * Ends the application as a power cut would, some milliseconds `after` the page's last action. What was on its way to the disk arrives:
 * how long a busy machine takes for that is not the subject, when the page begins to write is.
 */
async function crash(app: App, after = 0) {
  await app.page.evaluate(async (wait) => {
    await new Promise((resolve) => setTimeout(resolve, wait))
    // One batch may be under way, and the next one wait for it: who reads is answered after both.
    for (let batch = 0; batch < 2; batch++) await window.recordsApi!.read([], '')
  }, after)
  await app.kill()
}

/** Writes files into the home and opens them all. */
async function start(files: Record<string, string>, home = temporaryHome()) {
  // `ids` maps file names to document ids as they are right after opening. A document created
  // later is not in it, and two files of the same name would share one entry.
  const path = (name: string) => join(home, name)
  for (const [name, text] of Object.entries(files)) writeFileSync(path(name), text)
  const app = await openApp({ home })
  const store = await documentStoreOf(app.page)
  await store.call('openPaths', Object.keys(files).map(path))
  const { documents } = await store.state()
  const ids = Object.fromEntries(documents.map(({ id, name }) => [name, id]))
  return { app, store, ids, path, home }
}

/**
 * What comes back, apart from `app` and `store`, is a snapshot taken when the store was ready.
 * Later changes have to be read through `store.state()`.
 */
async function reopen(home: string) {
  const app = await openApp({ home })
  const store = await documentStoreOf(app.page)
  const { documents, ...state } = await store.state()
  return {
    app,
    store,
    ...state,
    documents,
    byName: Object.fromEntries(documents.map((each) => [each.name, each])),
  }
}

test('what was typed half a second before a crash is there again, in 13 MB as well', async () => {
  const large = largeDocument()
  const { app, store, ids, home } = await start({ 'small.yaml': spec('Pets'), 'large.json': large })
  await store.call('create')
  // People look at a document before they type.
  await store.rest()
  // `ids` does not hold the document just created, so that one stays as `create` made it.
  for (const [name, id] of Object.entries(ids)) await store.type(id, `typed into ${name}`)
  await crash(app, 500)

  const again = await reopen(home)
  expect(again.conflicts).toEqual([])
  // The edit was kept without saving the file, so the document comes back dirty.
  expect(again.byName['small.yaml']).toMatchObject({
    dirty: true,
    value: typedInto(spec('Pets'), 'typed into small.yaml'),
  })
  expect(again.byName['large.json']!.dirty).toBe(true)
  // Comparing to a boolean first keeps a failure from printing a difference of 13 MB.
  expect(again.byName['large.json']!.value === typedInto(large, 'typed into large.json')).toBe(true)
  // A created document has no file yet: its path is null, and what the application itself keeps is
  // its whole text.
  expect(again.byName['Untitled API']).toMatchObject({ dirty: true, path: null, value: spec('Untitled API') })
  await again.app.kill()
})

test('whoever types into 13 MB without a pause loses no more than half a second in a crash', async () => {
  const large = largeDocument()
  const { app, store, home } = await start({ 'large.json': large })
  const { page } = app
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await page.locator('::-p-aria([name="JSON"])').click()
  await page.locator('.monaco-editor .view-line').click()
  await store.rest()
  // The click left the cursor in some line. From the very start of the text, the typed keys become
  // a prefix that can be cut off again below.
  await page.keyboard.down('Control')
  await page.keyboard.press('Home')
  await page.keyboard.up('Control')
  // Hundredths of a second in which page and database had their turn: on a busy machine the clock runs on without them.
  const clock = await page.evaluateHandle(() => {
    const clock = { turns: 0 }
    const turn = async () => {
      // A turn ends when the database has answered and a timer of 10 ms begins the next one. If
      // either is held up, the count stands still too.
      await window.recordsApi!.read([], '')
      clock.turns++
      setTimeout(turn, 10)
    }
    void turn()
    return clock
  })
  const now = () => clock.evaluate(({ turns }) => turns)
  const typed: { key: string; at: number }[] = []
  while ((await now()) < 170) {
    // The letters run from a to z and start over: key 0 is 'a', key 25 is 'z', key 26 is 'a'
    // again. A lost or swapped letter thus breaks the sequence.
    const key = String.fromCharCode(97 + (typed.length % 26))
    await page.keyboard.press(key as KeyInput)
    typed.push({ key, at: await now() })
    // Far shorter than the half second in question, so that the typing has no real pause in it.
    await pause(60)
  }
  const end = await now()
  await crash(app)

  const again = await reopen(home)
  const { value } = again.byName['large.json']!
  // Fifty turns stand for the half second that may be lost. If the end is at 172, a key noted at
  // 121 must have survived, while one at 122 may be missing.
  const safe = typed.filter(({ at }) => at < end - 50).map(({ key }) => key)
  // Without this, an empty list would pass: the pattern would be just `^`, which matches
  // everything.
  expect(safe.length).toBeGreaterThan(5)
  // What stands before the original text is what was typed. It may hold more than the safe keys,
  // so just its beginning is compared.
  expect(value.slice(0, -large.length)).toMatch(new RegExp(`^${safe.join('')}`))
  expect(value.endsWith(large)).toBe(true)
  await again.app.kill()
})

test('what belongs to a document goes with it, comes back with it, and is gone from the disk in the end', async () => {
  const { app, ids, home } = await start({ 'pets.yaml': spec('Pets'), 'shop.yaml': spec('Shop') })
  const { page } = app
  const id = ids['pets.yaml']!
  await page.evaluate(async (documentId) => {
    location.hash = '#/spec'
    // An entry names its document in a way that depends on where it is kept: records begin their
    // key with the id and a slash, chats with the id and `:chat:`, and variables carry `document:`
    // and the id as their server.
    const records = [
      { key: `${documentId}/quick/q`, value: { id: 'q', title: 'Mine' }, revision: 'test.1' },
      { key: `${documentId}/auth/a`, value: { type: 'none' }, revision: 'test.1' },
    ]
    await window.recordsApi!.write(records)
    const session = { messages: [{ role: 'user', content: 'About pets' }] }
    await window.chatSessionsApi!.patch({ upserts: { [`${documentId}:chat:1`]: session }, removed: [] })
    const token = { id: 'v', name: 'token', value: 't1', scope: 'collection', enabled: true }
    const variables = [{ ...token, serverId: `document:${documentId}` }]
    const state = { servers: [], activeServerId: '', variables }
    await window.environmentStorageApi!.write(JSON.stringify({ state, version: 0 }))
  }, id)
  // The entries were written past the page's own state, so it has to load again to know them. That
  // also drops `window.documentStore`, which is why the store is looked up anew.
  await page.reload()
  const store = await documentStoreOf(page)
  // Lists what is left in a fixed order: the sorted last parts of the record keys, then the chat
  // titles, then the variable names. With everything in place this is 'a', 'q', 'About pets',
  // 'token'.
  const kept = () =>
    page.evaluate(async () => {
      const { records = [] } = await window.recordsApi!.read(['quick', 'auth'])
      const { titles = {} } = await window.chatSessionsApi!.titles()
      const { value } = await window.environmentStorageApi!.read()
      const names = JSON.parse(value!).state.variables.map(({ name }: { name: string }) => name)
      return [...records.map(({ key }) => key.split('/')[2]).sort(), ...Object.values(titles), ...names]
    })
  // Goes through the context menu and the confirmation, which both have a "Remove" and are told
  // apart by role. It returns while the removal can still be undone.
  const remove = async () => {
    const row = await page.waitForSelector('.kr-list-main ::-p-text(pets.yaml)')
    await row!.click({ button: 'right' })
    await page.locator('::-p-aria([name="Remove"][role="menuitem"])').click()
    await page.waitForSelector('::-p-text(go with it)')
    await page.locator('::-p-aria([name="Remove"][role="button"])').click()
    await page.waitForSelector('::-p-aria([name="Undo"])')
  }
  await remove()
  expect((await store.state()).documents.map(({ name }) => name)).toEqual(['shop.yaml'])
  // Records and variables go at once. The chat is still on the disk as long as there is an undo.
  await expect.poll(kept).toEqual(['About pets'])
  await page.locator('::-p-aria([name="Undo"])').click()
  await expect.poll(kept).toEqual(['a', 'q', 'About pets', 'token'])
  // The document returns with its old id and at its old place, not at the end of the list.
  expect((await store.state()).documents.map((document) => document.id)).toEqual(Object.values(ids))

  // This time nobody undoes it and the process is killed, so the next start has to finish the
  // removal.
  await remove()
  await app.kill()
  const again = await reopen(home)
  expect(again.documents.map(({ name }) => name)).toEqual(['shop.yaml'])
  await expect
    .poll(() => again.app.page.evaluate(async () => (await window.chatSessionsApi!.titles()).titles))
    .toEqual({})
  // What was set aside for an undo is gone as well. The directory itself must exist, since
  // `readdirSync` throws otherwise.
  expect(readdirSync(join(home, 'removed-records'))).toEqual([])
  await again.app.quit()
})

test.each<[string, (app: App) => Promise<unknown>]>([
  ['the application', (app) => app.quit()],
  ['the window by the system', (app) => app.page.close()],
])('closing %s right after a key loses nothing', async (_, close) => {
  const { app, store, ids, home } = await start({ 'pets.yaml': spec('Pets') })
  await store.type(ids['pets.yaml']!, '# first')
  await pause(400)
  // Nothing waits between this edit and the closing, so the closing itself has to bring it to the
  // disk.
  await store.type(ids['pets.yaml']!, '# last')
  await close(app)
  // `exitCode` stays null while the process runs and also when a signal ends it. Zero therefore
  // means that it ended by itself and in order, also when just its window was closed.
  await vi.waitFor(() => expect(app.process.exitCode).toBe(0), patienceMs)

  const again = await reopen(home)
  expect(again.byName['pets.yaml']).toMatchObject({ dirty: true, value: expect.stringContaining('# last') })
  await again.app.quit()
})

test('other programs change files: clean documents follow, edited ones ask once', async () => {
  const names = Array.from({ length: 10 }, (_, index) => `${index}.yaml`)
  const files = Object.fromEntries(names.map((name) => [name, spec(name)]))
  const home = temporaryHome()
  // The identity is passed with the command, so the test needs no git settings on the machine. A
  // command that fails throws and ends the test.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', ...args], {
      cwd: join(home, 'api'),
      stdio: 'pipe',
    })
  mkdirSync(join(home, 'api'))
  for (const [name, text] of Object.entries(files)) writeFileSync(join(home, 'api', name), text)
  git('init', '--quiet', '--initial-branch=main')
  git('add', '.')
  git('commit', '--quiet', '--message=one')
  git('switch', '--quiet', '--create=other')
  for (const name of names) writeFileSync(join(home, 'api', name), spec(`other ${name}`))
  git('commit', '--quiet', '--all', '--message=two')
  // The files must hold the texts of `main` again before the application opens them; the later
  // switch is then the foreign change.
  git('switch', '--quiet', 'main')

  const app = await openApp({ home })
  const store = await documentStoreOf(app.page)
  const path = (name: string) => join(home, 'api', name)
  await store.call('openPaths', names.map(path))
  const id = Object.fromEntries((await store.state()).documents.map((each) => [each.name, each.id]))
  // The first two get edits that collide with the other branch. The text for '0.yaml' has 64
  // characters, so the cut at 32 falls behind `  title: 0.`, in the very line that the other
  // branch changes.
  for (const name of ['0.yaml', '1.yaml']) await store.type(id[name]!, '# mine\n')

  git('switch', '--quiet', 'other')
  await vi.waitFor(async () => {
    const { documents, conflicts } = await store.state()
    // The eight untouched documents take the new text and stay clean. `slice(2)` relies on the
    // documents keeping the order in which they were opened.
    expect(documents.slice(2).map(({ value, dirty }) => [value, dirty])).toEqual(
      names.slice(2).map((name) => [spec(`other ${name}`), false]),
    )
    // A conflict holds the text from the disk, while the document goes on holding the edited one.
    expect(conflicts.map((conflict) => [conflict.path, conflict.value]).sort()).toEqual([
      [path('0.yaml'), spec('other 0.yaml')],
      [path('1.yaml'), spec('other 1.yaml')],
    ])
  }, patienceMs)

  // With false the edited text stays and is still unsaved; with true the text from the disk
  // replaces it and the document is clean.
  await store.call('resolve', id['0.yaml']!, false)
  await store.call('resolve', id['1.yaml']!, true)
  const { documents } = await store.state()
  expect(documents[0]).toMatchObject({ value: typedInto(spec('0.yaml'), '# mine\n'), dirty: true })
  expect(documents[1]).toMatchObject({ value: spec('other 1.yaml'), dirty: false })
  // Saving answers true for the clean documents too.
  for (const name of names) expect(await store.call('save', id[name]!)).toBe(true)
  for (const { name, value } of (await store.state()).documents)
    expect(readFileSync(path(name), 'utf8')).toBe(value)

  // In place and by rename, and no word about our own saves.
  writeFileSync(path('2.yaml'), spec('in place'))
  writeFileSync(path('new'), spec('renamed'))
  // The rename puts a different file under the same name, which a watch bound to the old file
  // itself would miss.
  renameSync(path('new'), path('3.yaml'))
  await vi.waitFor(async () => {
    const { documents, conflicts } = await store.state()
    expect(documents.slice(2, 4).map(({ value }) => value)).toEqual([spec('in place'), spec('renamed')])
    expect(conflicts).toEqual([])
  }, patienceMs)
  await app.quit()
})

test('a document that no screen has shown keeps its text through a foreign change and a save', async () => {
  // After the restart, the text of the document that is not on the screen has not been read yet,
  // as `loaded` shows below.
  const first = await start({ 'shown.yaml': spec('Shown'), 'hidden.yaml': spec('Hidden') })
  await first.app.quit()
  const { app, store, byName } = await reopen(first.home)
  const hidden = byName['hidden.yaml']!
  expect(hidden.loaded).toBe(false)
  writeFileSync(hidden.path!, spec('Changed'))
  await vi.waitFor(async () => {
    // With no text loaded to compare, the changed hash is the sign that the store has noticed the
    // new content.
    expect((await store.state()).documents.find(({ id }) => id === hidden.id)!.hash).not.toBe(hidden.hash)
  }, patienceMs)
  expect((await store.state()).conflicts).toEqual([])
  // Neither call has a text to work with. If one took the missing text for an empty one, the file
  // would be emptied here.
  await store.call('resolve', hidden.id, false)
  await store.call('save', hidden.id)
  expect(readFileSync(hidden.path!, 'utf8')).toBe(spec('Changed'))
  await store.call('select', hidden.id)
  expect((await store.state()).documents.find(({ id }) => id === hidden.id)!.value).toBe(spec('Changed'))
  await app.quit()
})

test('documents that can not be read say why, and the others open', async () => {
  const names = ['latin', 'gone', 'a', 'b', 'c'].map((name) => `${name}.yaml`)
  const first = await start(Object.fromEntries(names.map((name) => [name, spec(name)])))
  // The document about to become unreadable is made the active one, so the restart has to find
  // another to show.
  await first.store.call('select', first.ids['latin.yaml']!)
  await first.app.quit()
  // In Latin-1 the é is the single byte E9. UTF-8 expects two continuation bytes after it, but a
  // line break follows, so the file can not be decoded.
  const latin = Buffer.from(spec('Caf\xe9'), 'latin1')
  writeFileSync(first.path('latin.yaml'), latin)
  rmSync(first.path('gone.yaml'))

  const { app, store, byName, activeId, error } = await reopen(first.home)
  expect(byName['latin.yaml']!.error).toBe('This file is not valid UTF-8 text. It was left as it is.')
  expect(byName['gone.yaml']!.error).toBe('The file does not exist any more.')
  // The first readable document takes over as the active one, and the store's own error still
  // tells why.
  expect([activeId, error]).toEqual([byName['a.yaml']!.id, expect.stringContaining('UTF-8')])
  // Selecting makes the store try to load a text; the two unreadable documents remain without one.
  for (const name of names) await store.call('select', byName[name]!.id)
  const { documents } = await store.state()
  expect(documents.filter(({ loaded }) => loaded !== false).map(({ value }) => value)).toEqual(
    names.slice(2).map(spec),
  )
  // The call succeeds although there is no text to write, and the bytes on the disk must stay
  // exactly as they were.
  expect(await store.call('save', byName['latin.yaml']!.id)).toBe(true)
  expect(readFileSync(first.path('latin.yaml'))).toEqual(latin)
  await app.quit()
})

test('an editor goes on suggesting after a comparison beside it was closed', async () => {
  const { app, store, ids, path } = await start({ 'pets.yaml': spec('Pets') })
  const { page } = app
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await page.locator('::-p-aria([name="YAML"])').click()
  await page.waitForSelector('.monaco-editor .view-line')
  // The edit makes the document dirty. A clean one would just follow the file, and no comparison
  // would open.
  await store.call('update', ids['pets.yaml']!, spec('Dogs'))
  writeFileSync(path('pets.yaml'), spec('Cats'))
  await page.waitForSelector('.kr-compared-texts .monaco-diff-editor .view-line')
  await page.locator('::-p-aria([name="Keep my edits"])').click()
  // The second editor has to be gone before typing begins, since the test is about what its
  // closing leaves behind.
  await page.waitForSelector('.kr-compared-texts', { hidden: true })

  await page.locator('.monaco-editor .view-line ::-p-text(version)').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.keyboard.type('desc')
  await page.waitForSelector('.suggest-widget.visible ::-p-text(description)')
  await app.quit()
})

test('whoever types stays in the line while other programs change those around it, and sees what came in', async () => {
  const { app, store, path } = await start({ 'pets.yaml': spec('Pets') })
  const { page } = app
  const text = async () => (await store.state()).documents[0]!.value
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await page.locator('::-p-aria([name="YAML"])').click()
  await page.locator('.monaco-editor .view-line ::-p-text(Pets)').click()
  await page.keyboard.press('End')
  const pulled = `# one\n# two\n${spec('Pets').replace('paths:', '# three\npaths:')}`
  writeFileSync(path('pets.yaml'), pulled)
  await expect.poll(text).toBe(pulled)
  await page.keyboard.type(' & ', { delay: 60 })
  // The document is edited by now, and this version knows nothing of what was typed. It arrives
  // between two stretches of typing, without a pause.
  writeFileSync(path('pets.yaml'), `# zero\n${pulled}`)
  await page.keyboard.type('other animals', { delay: 60 })
  // Both sides are in the text: the new line at the top, and the typed words in one piece behind
  // `Pets`.
  await expect.poll(text).toBe(`# zero\n${pulled.replace('Pets', 'Pets & other animals')}`)
  await page.locator('::-p-aria([name="Show changes"])').click()
  await page.waitForSelector('.kr-compared-texts .view-line ::-p-text(zero)')
  await app.quit()
})
