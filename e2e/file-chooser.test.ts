/*
 * Drives the app's file chooser through the page and checks the outcome both on screen and on disk
 * below `app.home`. Calls that open the chooser are started without being awaited, then keys
 * answer it, and only then is the promise awaited; awaiting first would block, since the answer
 * comes from the test itself. The first test is one long sequence in which each step relies on the
 * folder the step before ended in.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { sharedApp } from './shared-app'

const app = sharedApp()

test('files are opened, saved and replaced in the file chooser, by keyboard alone', async () => {
  const folder = join(app.home, 'apis')
  mkdirSync(join(folder, 'more'), { recursive: true })
  // `notes.txt` is there to be missing later: the list expected below holds the folder and the
  // three YAML files only.
  for (const name of ['a.yaml', 'b.yaml', 'old.yaml', 'notes.txt'])
    writeFileSync(join(folder, name), 'openapi: 3.2.0\n')
  const { page } = app
  const { keyboard } = page

  const opened = page.evaluate(async () => (await window.workspaceApi!.openDocuments()).documents)
  await page.waitForSelector('[role="listbox"]')
  await page.type('[role="dialog"] input', folder)
  await keyboard.press('Enter')
  await page.waitForSelector('[role="option"]::-p-text(b.yaml)')
  expect(await page.$$eval('[role="option"] span', (names) => names.map((name) => name.textContent))).toEqual(
    ['more', 'a.yaml', 'b.yaml', 'old.yaml'],
  )
  await page.focus('[role="listbox"]')
  // One ArrowDown ends on `a.yaml`, past the folder `more`, and the second, with Shift held,
  // extends the choice to `b.yaml`. Enter therefore returns both.
  await keyboard.press('ArrowDown')
  await keyboard.down('Shift')
  await keyboard.press('ArrowDown')
  await keyboard.up('Shift')
  await keyboard.press('Enter')
  expect((await opened)?.map(({ name }) => name)).toEqual(['a.yaml', 'b.yaml'])

  // Saving over another file asks first.
  const saved = page.evaluate(async () => {
    const { document } = await window.workspaceApi!.createDocument({ title: 'Pets' })
    return window.workspaceApi!.saveDocument({
      id: document!.id,
      value: 'new',
      hash: null,
      name: 'old',
    })
  })
  // The name `old` was passed without an ending, and the field holds `old.yaml`, which exists
  // already. Enter has to wait for the enabled button, or it could come before the form can be
  // sent.
  await page.waitForSelector('form:has([value="old.yaml"]) [type="submit"]:enabled')
  await keyboard.press('Enter')
  await page.waitForSelector('[role="alert"]::-p-text(Replace it?)')
  // The first Enter only raised the question, so the old content must still be on disk; the second
  // one confirms.
  expect(readFileSync(join(folder, 'old.yaml'), 'utf8')).toBe('openapi: 3.2.0\n')
  await keyboard.press('Enter')
  expect((await saved).document?.path).toBe(join(folder, 'old.yaml'))
  expect(readFileSync(join(folder, 'old.yaml'), 'utf8')).toBe('new')

  // The next one begins where a file was typed to, too.
  const typed = page.evaluate(async () => {
    const { document } = await window.workspaceApi!.createDocument({ title: 'Cats' })
    return window.workspaceApi!.saveDocument({ id: document!.id, value: 'new', hash: null, name: 'cats' })
  })
  const field = await page.waitForSelector('form [value="cats.yaml"]')
  // Three clicks select the suggested name, so the typed path replaces it instead of being
  // inserted into it.
  await field!.click({ count: 3 })
  await keyboard.type(join(folder, 'more', 'cats.yaml'))
  await keyboard.press('Enter')
  await typed
  const next = page.evaluate(async () => (await window.workspaceApi!.openDocuments()).documents)
  // `cats.yaml` was saved in `more`, not in `folder`, so seeing it here shows which folder the
  // chooser opened in.
  await page.waitForSelector('[role="option"]::-p-text(cats.yaml)')
  await keyboard.press('Escape')
  await next

  // Where it was last is gone, so it begins anew.
  renameSync(folder, join(app.home, 'moved'))
  const left = page.evaluate(async () => (await window.workspaceApi!.openDocuments()).documents)
  await page.waitForSelector('.kr-file-chooser-places [aria-current]')
  await keyboard.type('~/')
  await keyboard.press('Enter')
  // A visible placeholder means that the field is empty again: `~/` was taken as a place to go to
  // and not left standing as text.
  await page.waitForSelector('[role="dialog"] input:placeholder-shown')
  expect(await page.$('.kr-file-chooser [role="alert"]')).toBeNull()
  await keyboard.press('Escape')
  await left
})

test('a Postman collection chosen for a tool becomes a document with its requests', async () => {
  const { page } = app
  const path = join(app.home, 'shop.json')
  const item = [{ name: 'Orders', request: { method: 'GET', url: 'https://api.example.com/orders' } }]
  writeFileSync(path, JSON.stringify({ info: { name: 'Shop', _postman_id: '1' }, item }))
  await page.evaluate(() => location.assign('#/docs'))
  const button = page.locator('.kr-docs-tool ::-p-aria([name="Open file"])')
  await button.wait()
  // The wait has to be set up before the click, because it only catches a chooser that opens
  // afterwards.
  const chosen = page.waitForFileChooser()
  // A click overtakes the wish to catch the chooser; an answer of the page comes after it.
  await page.evaluate(() => document.title)
  await button.click()
  await (await chosen).accept([path])
  await page.waitForSelector('.kr-docs-tool [data-op-section] ::-p-text(Orders)')
  expect(readFileSync(path, 'utf8')).toContain('_postman_id')
})

test('a question that comes before the first screen stands is shown with it', async () => {
  const { page } = app
  // This script runs ahead of the page's own on every later load, so it takes the reload below to
  // make it count.
  await page.evaluateOnNewDocument(() => {
    document.addEventListener('DOMContentLoaded', () => void window.workspaceApi!.openDocuments())
  })
  await page.reload()
  await page.waitForSelector('[role="listbox"]')
})
