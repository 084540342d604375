/*
 * Tests the frame around the documents: sidebar, bottom panel, tools, file list, and what is kept
 * when somebody moves between them. The first test starts its own programs, because it needs a
 * restart on the same home; the others use the shared application. Documents are put in and read
 * back through the document store, while what is tested happens through clicks and keys. As the
 * page follows with some delay, the helpers and tests wait for a visible sign before the next
 * step.
 */
import { setTimeout } from 'node:timers/promises'
import type { KeyInput, Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { openApp } from './app'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')

async function openWorkspace(home?: string) {
  const app = await openApp({ home })
  await app.page.setViewport({ width: 1280, height: 800 })
  await app.page.evaluate(() => {
    location.hash = '#/spec'
  })
  await app.page.waitForSelector('.kr-file-list')
  return app
}

/**
 * Finds elements by their accessible name, so the dot behind a document's name has to be given
 * too.
 */
const click = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"])`).click()

async function press(page: Page, ...keys: KeyInput[]) {
  for (const key of keys) await page.keyboard.press(key)
}

/**
 * The stage begins where the sidebar ends, so its left edge is the sidebar's width, rounded to
 * whole pixels.
 */
const sidebarWidth = (page: Page) =>
  page.$eval('#korrindal-body-stage', (stage) => Math.round(stage.getBoundingClientRect().left))

async function dragSidebarTo(page: Page, x: number) {
  const handle = await page.waitForSelector('[aria-label="Resize navigation sidebar"]')
  const { x: left, width } = (await handle!.boundingBox())!
  // Takes the handle in its middle. The height of 300 only has to lie on the handle.
  await page.mouse.move(left + width / 2, 300)
  await page.mouse.down()
  await page.mouse.move(x, 300, { steps: 5 })
  await page.mouse.up()
}

test('a sidebar that is dragged too narrow becomes a rail; it and the bottom panel outlive a restart', async () => {
  const first = await openWorkspace()
  await dragSidebarTo(first.page, 400)
  // Dragging to 400 runs into the upper limit, while 210 below is within the range and is
  // followed.
  expect(await sidebarWidth(first.page)).toBeLessThanOrEqual(321)
  await dragSidebarTo(first.page, 210)
  const width = await sidebarWidth(first.page)
  expect(width).toBeGreaterThan(205)
  // Icons alone take no more room than they need.
  await first.page.setViewport({ width: 800, height: 800 })
  await expect.poll(() => sidebarWidth(first.page)).toBeLessThan(56)
  // A window that was larger, or smaller, for a while leaves no trace.
  for (const window of [2560, 900]) {
    await first.page.setViewport({ width: window, height: 800 })
    // Waits until the page has the new size; otherwise the sizes could follow each other
    // unnoticed, and nothing would be tested.
    await first.page.waitForFunction((given) => innerWidth === given, {}, window)
  }
  await first.page.setViewport({ width: 1280, height: 800 })
  await expect.poll(() => sidebarWidth(first.page)).toBe(width)
  await dragSidebarTo(first.page, 130)
  await first.page.waitForSelector('.kr-file-list[data-collapsed="true"]')
  await click(first.page, 'Open terminal')
  await first.quit()

  const { page, quit } = await openWorkspace(first.home)
  // The restarted program shows the rail at 52 pixels.
  expect(await sidebarWidth(page)).toBe(52)
  await page.waitForSelector('[aria-label="Collapse panel"]')
  await click(page, 'Expand sidebar')
  await page.waitForSelector('.kr-file-list[data-collapsed="false"]')
  // The width from before the drag to 130 comes back, so becoming a rail doesn't overwrite the
  // last usable width.
  expect(await sidebarWidth(page)).toBe(width)
  await quit()
})

test('whoever goes back from a tool finds the keyboard in the page', async () => {
  const { page } = app
  const focused = () => page.evaluate(() => document.activeElement?.className)
  await page.evaluate(() => location.assign('#/spec'))
  await page.locator('nav button::-p-text(Docs)').click()
  // The class of the focused element tells where the keyboard is: first in the drawer of the tool,
  // after going back in the stage.
  await expect.poll(focused).toBe('kr-tool-drawer')
  await page.evaluate(() => history.back())
  await expect.poll(focused).toBe('kr-body-stage')
})

test('sixty documents are at hand by keyboard, and only those in view are in the page', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  for (let number = 1; number <= 60; number++) {
    await documents.call('importText', `service-${number}.yaml`, `openapi: 3.2.0\ninfo: {title: ${number}}\n`)
  }
  const focused = () => page.evaluate(() => document.activeElement?.textContent)
  const menuIsReady = () => page.waitForFunction(() => document.activeElement?.role === 'menu')
  // Closed documents remain in the state of the store and have to be left out, or the removed one
  // would still come first.
  const names = async () =>
    (await documents.state()).documents.filter(({ closed }) => !closed).map(({ name }) => name)

  // Only one row of the list can be reached with Tab, and that is the one with tabindex 0; here it
  // is the document imported last.
  await page.waitForFunction(() => document.querySelector('.kr-list-main[tabindex="0"]')?.checkVisibility())
  await page.focus('.kr-list-main[tabindex="0"]')
  expect(await focused()).toBe('service-60.yaml •')
  await press(page, 'Home')
  await expect.poll(focused).toBe('service-1.yaml •')
  await press(page, 'Enter')
  // Of sixty rows fewer than 40 may exist, though Home and Enter have just reached the first from
  // the last.
  expect(await page.$$eval('.kr-document-rows li', (rows) => rows.length)).toBeLessThan(40)

  // The menu of a row: rename, then remove.
  await press(page, 'Tab', 'Tab', 'Enter')
  await menuIsReady()
  await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter')
  // The name field has to have the focus before typing, or the letters would go elsewhere. They
  // replace the old name, as the result is "Orders" alone.
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Document name')
  await page.keyboard.type('Orders')
  await press(page, 'Enter')
  // After the dialog the focus returns to the button of the same row, which by now carries the new
  // name.
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Actions for Orders')
  expect((await names())[0]).toBe('Orders')
  // Nobody has seen the new name sooner, and Enter in a hurry is not meant for the button behind the dialog.
  await setTimeout(400)
  await press(page, 'Enter')
  await menuIsReady()
  await press(page, 'End', 'Enter')
  // The dialog opens with the focus on Cancel, so the tabs that follow are counted from there.
  await page.waitForFunction(() => document.activeElement?.textContent === 'Cancel')
  // Past the offer to save it first.
  await press(page, 'Tab', 'Tab', 'Enter')
  await page.waitForFunction(() => !document.querySelector('[role="dialog"]'))
  expect((await names())[0]).toBe('service-2.yaml')
  // With its row gone, the focus moves on to the next document instead of getting lost.
  await page.waitForFunction(() => document.activeElement?.textContent === 'service-2.yaml •')
})

test('tools stay as they were left, and the bottom panel while documents change', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  for (const name of ['a', 'b']) {
    const text = `openapi: 3.2.0\ninfo: {title: ${name}, version: "1"}\npaths: {/${name}: {get: {}}}\n`
    await documents.call('importText', `${name}.yaml`, text)
  }
  await click(page, 'Docs')
  await page.locator('.kr-tool-drawer input[type="search"]').fill('find me')
  await click(page, 'Open terminal')
  // Leaves the tool and comes back, so that the search field has to keep its words while it is out
  // of sight.
  await click(page, 'API Workspace')
  await click(page, 'Docs')
  const search = await page.waitForSelector('.kr-tool-drawer input[type="search"]', { visible: true })
  expect(await search!.evaluate((field) => (field as HTMLInputElement).value)).toBe('find me')

  const panel = await page.waitForSelector('[id$="terminal"] .xterm')
  await click(page, 'a.yaml •')
  await page.waitForFunction(() => document.querySelector('.kr-title-bar')?.textContent?.startsWith('a.yaml'))
  // Asks the element found before the change. A terminal built anew would leave this one detached,
  // and it would no longer be visible.
  expect(await panel!.evaluate((element) => element.checkVisibility())).toBe(true)
})

test('a document is found as it was left: its operation, its text and the undo steps', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  // Thirty operations make the page long enough to scroll, so number 20 is not in view from the
  // start.
  const paths = Array.from({ length: 30 }, (_, index) => `  /${index}: {get: {summary: Thing ${index}}}\n`)
  for (const name of ['a', 'b']) {
    const text = `openapi: 3.2.0\ninfo: {title: ${name}, version: "1"}\npaths:\n${paths.join('')}`
    await documents.call('importText', `${name}.yaml`, text)
  }
  const show = async (name: string) => {
    await click(page, `${name}.yaml •`)
    // The title changes once the other document is in front; without this wait the next step could
    // still hit the old one.
    await page.waitForFunction(
      (start) => document.querySelector('.kr-title-bar')?.textContent?.startsWith(start),
      {},
      name,
    )
  }
  const atThing20 = () =>
    page.waitForSelector('[role="treeitem"][aria-selected="true"][aria-label$="Thing 20"]')
  await click(page, 'Endpoints')
  const section = await page.waitForSelector('[data-op-section="get:/20"]')
  // Nothing is clicked: the selection in the tree has to follow the scrolling.
  await section!.evaluate((element) => element.scrollIntoView())
  await atThing20()
  await show('a')
  // The other document shows its own beginning, so the place found again in b was kept for b and
  // not just left standing.
  await page.waitForSelector('.kre-oas-content ::-p-text(Thing 0)')
  await show('b')
  await atThing20()

  await click(page, 'YAML')
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.type('typed')
  const text = async () => (await documents.state()).documents.find(({ name }) => name === 'b.yaml')!.value
  await expect.poll(text).toContain('typed')
  await show('a')
  await show('b')
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.down('Control')
  await page.keyboard.press('z')
  await page.keyboard.up('Control')
  // The undo steps have to outlive the visit to the other document; one step takes the whole word
  // away.
  await expect.poll(text).not.toContain('typed')
})

test('undo in the text leads to what was done before it opened, and redo back to the newest word', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  const paths = Array.from({ length: 60 }, (_, index) => `  /${index}: {get: {summary: Thing ${index}}}\n`)
  const textOf = (tag: string) =>
    `openapi: 3.2.0\ninfo: {title: a, version: "1"}\npaths:\n${paths.join('')}  /last: {get: {tags: [${tag}]}}\n`
  await documents.call('importText', 'a.yaml', textOf('Start'))
  await click(page, 'Endpoints')
  // Each renaming is one step made before the text editor opens, and each begins with the name
  // that the last one gave.
  for (const [old, name] of [
    ['Start', 'Shelf'],
    ['Shelf', 'Rack'],
  ] as const) {
    const folder = `.kr-explorer [role="treeitem"][aria-label$="${old}"]`
    await (await page.waitForSelector(folder))!.click({ button: 'right' })
    await click(page, 'Rename folder')
    await page.locator('.kr-modal input').fill(name)
    await page.keyboard.press('Enter')
    await page.waitForSelector(folder, { hidden: true })
  }

  await click(page, 'YAML')
  await page.locator('.monaco-editor .view-line').click()
  await page.keyboard.type('#')
  const text = async () => (await documents.state()).documents[0]!.value
  const typed = await text()
  // Where the click put the cursor doesn't matter: without the typed character the text must equal
  // the last renaming.
  expect(typed.replace('#', '')).toBe(textOf('Rack'))
  const chord = async (...keys: KeyInput[]) => {
    // Keys go down in the given order and up in reverse, so the modifiers are held while the last
    // key is pressed.
    for (const key of keys) await page.keyboard.down(key)
    for (const key of keys.reverse()) await page.keyboard.up(key)
  }
  // The first undo removes the typed character, the next two take back the renamings. The fourth
  // finds nothing more to undo and must leave the text alone.
  for (const expected of ['Rack', 'Shelf', 'Start', 'Start'].map(textOf)) {
    await chord('Control', 'z')
    await expect.poll(text).toBe(expected)
  }
  // The cursor is where the text has changed.
  await page.waitForSelector('.active-line-number ::-p-text(64)')
  await chord('Control', 'y')
  await expect.poll(text).toBe(textOf('Shelf'))
  // Both usual keys for redo are used in turn. The last redo crosses from the renamings back to
  // the character typed in the editor.
  await chord('Control', 'Shift', 'z')
  await expect.poll(text).toBe(textOf('Rack'))
  await chord('Control', 'y')
  await expect.poll(text).toBe(typed)
})

test('folders stay open through a new name and another document, and Design says when the text is broken', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  const textOf = (name: string) =>
    `openapi: 3.2.0\ninfo: {title: ${name}, version: "1"}\npaths:\n  /${name}:\n    get: {summary: Shown, tags: [Start]}\n    post: {summary: First, tags: [Folder]}\n`
  for (const name of ['other', 'mine']) await documents.call('importText', `${name}.yaml`, textOf(name))
  // Compares the end of the label only, and waits until such a row exists, so calling it is a
  // check in itself.
  const row = (name: string) => page.waitForSelector(`.kr-explorer [role="treeitem"][aria-label$="${name}"]`)

  await click(page, 'Endpoints')
  await (await row('Folder'))!.click()
  // This operation lies within the folder, so its row shows that the folder is open.
  await row('First')
  await (await row('Folder'))!.click({ button: 'right' })
  await click(page, 'Rename folder')
  await page.locator('.kr-modal input').fill('Shelf')
  await page.keyboard.press('Enter')
  await row('Shelf')
  // The folder has another name now, but is still open without a second click.
  await row('First')
  await click(page, 'other.yaml •')
  await row('Start')
  await click(page, 'mine.yaml •')
  await row('Shelf')
  await row('First')

  const { activeId } = await documents.state()
  // The brace is never closed, which makes the text unreadable as YAML. It goes in through the
  // store, so no editor can add the closing one.
  await documents.call('update', activeId!, `${textOf('mine')}  {`)
  await page.waitForSelector('.kr-preview-pane [role="alert"] ::-p-text(Cannot parse document.)')
  await documents.call('update', activeId!, textOf('mine'))
  // The message has to go away by itself once the text can be read again.
  await page.waitForSelector('.kr-preview-pane [role="alert"]', { hidden: true })
})
