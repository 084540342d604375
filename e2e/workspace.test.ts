/*
 * Drives the app through puppeteer as a user would and compares what appears on the page with the
 * text held in the document store or written to disk. The helpers at the top find controls by
 * accessible name and wait until they can be used; the tests chain them into whole journeys, or
 * import a text straight into the store when only a later step matters. Views and store settle
 * some time after an action, so results are mostly polled, not read once. Two tests open and quit
 * an app of their own, while the others share one that starts at '/spec'.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput, Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { openApp } from './app'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { patienceMs } from './patience'
import { requestAction } from './request-action'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')

/**
 * Without a role the selector asks for the name alone, because an empty string makes the second
 * part vanish. With 'Endpoints' and 'button' it becomes [name="Endpoints"][role="button"], which
 * is needed where controls of different kinds bear the same name. The name goes in unescaped, so
 * it must not contain a double quote.
 */
const click = (page: Page, name: string, role = '') =>
  page.locator(`::-p-aria([name="${name}"]${role && `[role="${role}"]`})`).click()

/** The explorer stands beside the document, too, in the place of the conversation. */
const showOperations = (page: Page) => click(page, 'Endpoints', 'button')

/**
 * Keys go down in the order given and come up in reverse, so the modifiers are still held when the
 * last key is struck. Control, Shift, ArrowLeft is released as ArrowLeft, Shift, Control.
 */
async function chord(page: Page, ...keys: KeyInput[]) {
  for (const key of keys) await page.keyboard.down(key)
  for (const key of keys.toReversed()) await page.keyboard.up(key)
}

/** The rows of the explorer in view, each indented by its level. */
const explorer = (page: Page) =>
  page.$$eval('.kr-explorer [role="treeitem"]', (rows) =>
    rows
      .filter((row) => (row as HTMLElement).offsetParent)
      .map((row) => '  '.repeat(Number(row.ariaLevel) - 1) + row.ariaLabel),
  )

/**
 * Gives the element handle of a row together with its x, y, width and height in the viewport. The
 * box is a snapshot: whatever moves the row afterwards makes it stale, so callers ask again right
 * before they need a position.
 */
const placeOf = (page: Page, name: string) =>
  vi.waitFor(async () => {
    // Several explorers can be in the DOM at once, so a name may match hidden rows, too. The first
    // visible one wins; if there is none, the error makes waitFor try again until its time is up.
    const rows = await page.$$(`.kr-explorer ::-p-aria([name="${name}"][role="treeitem"])`)
    for (const row of rows) if (await row.isVisible()) return { row, ...(await row.boundingBox())! }
    throw new Error(`The explorer does not show ${name}.`)
  }, patienceMs)

/**
 * Takes one tuple of title, method, path and folder, and leaves the page with the dialog closed,
 * so calls can follow one another directly.
 */
async function addRequest(page: Page, [title, method, path, folder]: string[]) {
  await click(page, 'New quick request')
  await click(page, 'HTTP', 'menuitem')
  await requestAction(page, 'Save to spec')
  await page.locator('::-p-aria([name="Operation name"])').fill(title!)
  await page.locator('::-p-aria([name="Method"])').fill(method!)
  await page.locator('::-p-aria([name="Path"])').fill(path!)
  // This looks once and does not wait, which is enough because the dialog is already open and its
  // fields are filled. The first request for 'Pets' finds no such button and creates the folder;
  // the second finds it and only picks it.
  if (await page.$(`[role="dialog"] ::-p-aria([name="${folder}"][role="button"])`)) {
    await click(page, folder!, 'button')
  } else {
    await click(page, 'New folder', 'button')
    await page.keyboard.type(folder!)
    await page.keyboard.press('Enter')
  }
  await click(page, 'Save to specification')
  // Until the dialog is gone it would lie over the page and catch the next click.
  await page.waitForSelector('.kr-modal', { hidden: true })
}

/**
 * Moves a row into a folder with real mouse events. The pointer has to rest on the row before its
 * handle is looked up, and the handle, not the row, is what gets pressed.
 */
async function drag(page: Page, name: string, onto: string) {
  const { row, x, y } = await placeOf(page, name)
  await page.mouse.move(x + 60, y + 10)
  const handle = (await (await row.$('.kre-tree-dragHandle'))!.boundingBox())!
  await page.mouse.move(handle.x + 4, handle.y + 8)
  await page.mouse.down()
  // The target is measured only after the press, so its position is the one that holds while the
  // drag is under way.
  const target = await placeOf(page, onto)
  // The steps send intermediate move events, as a hand would, where a single jump would give the
  // tree just one. The short move that follows keeps the pointer over the same row.
  await page.mouse.move(target.x + 80, target.y + 12, { steps: 5 })
  await page.mouse.move(target.x + 80, target.y + 14)
  // Releasing before the indicator shows could drop the row nowhere or beside the folder.
  await page.waitForSelector('.kre-tree-dropIndicatorChild')
  await page.mouse.up()
}

const written = `openapi: 3.2.0
info:
  title: Shop
  version: 1.0.0
servers:
  - url: http://localhost:8080
paths:
  /pets:
    get:
      tags:
        - Pets
      summary: List pets
      operationId: getPets
      responses:
        '200':
          description: Successful response
    post:
      tags:
        - Sales
      summary: Buy a pet
      operationId: postPets
      responses:
        '200':
          description: Successful response
  /orders:
    get:
      tags:
        - Sales
      summary: List orders
      operationId: getOrders
      responses:
        '200':
          description: Successful response
tags:
  - name: Pets
  - name: Sales
`

/** Takes the title that is proposed. */
async function nameApi(page: Page) {
  // Enter goes to whatever has the focus, so the field must have it first.
  await page.waitForSelector('.kr-modal input:focus')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.kr-modal', { hidden: true })
}

// The sign-in is chosen while the request does not yet belong to any document. The dialog is then
// saved as it opens, with no field filled in, and the Auth tab has to show the same choice
// afterwards.
test('a request that joins the document keeps how it signs in', async () => {
  const { page } = app
  await click(page, 'New specification')
  await nameApi(page)
  await showOperations(page)
  await click(page, 'New quick request')
  await click(page, 'HTTP', 'menuitem')
  await click(page, 'Auth', 'tab')
  await click(page, 'Authorization type')
  await click(page, 'Bearer token', 'option')
  await requestAction(page, 'Save to spec')
  await click(page, 'Save to specification')
  await page.waitForSelector('.kr-modal', { hidden: true })
  // The search is limited to the workbench, and the tab is matched by its text, not by its whole
  // accessible name.
  await page.locator('.kr-test-workbench [role="tab"]::-p-text(Auth)').click()
  await page.waitForSelector('::-p-aria([name="Authorization type"]) ::-p-text(Bearer token)')
})

// One journey in four stages: build the tree with the dialogs and a drag, rename a folder, change
// the title in the text, then save and reload. Each stage works on the result of the one before,
// so an early slip shows up again in the final file.
test('a new API is designed, saved and found again, and its file reads as if written by hand', async () => {
  const { page, home } = app
  await click(page, 'New specification')
  await nameApi(page)
  await showOperations(page)
  await addRequest(page, ['List pets', 'get', '/pets', 'Pets'])
  await addRequest(page, ['Buy a pet', 'post', '/pets', 'Pets'])
  await addRequest(page, ['List orders', 'get', '/orders', 'Orders'])
  // The request was made in Pets on purpose, so that only the drag can bring it under Orders. In
  // the tree below it stands before 'List orders', just as /pets stands before /orders in the
  // file.
  await drag(page, 'POST Buy a pet', 'Orders')

  const { row } = await placeOf(page, 'Orders')
  // Shift+F10 opens the context menu of the focused element, so the row needs the focus first.
  await row.focus()
  await chord(page, 'Shift', 'F10')
  await click(page, 'Rename folder')
  await page.locator('::-p-aria([name="Folder name"])').fill('Sales')
  await page.keyboard.press('Enter')
  const tree = ['Spec', '  Pets', '    GET List pets', '  Sales', '    POST Buy a pet', '    GET List orders']
  await expect.poll(() => explorer(page)).toEqual(tree)

  await click(page, 'API Workspace', 'button')
  await click(page, 'YAML')
  await page.locator('.monaco-editor .view-lines').click()
  await chord(page, 'Control', 'Home')
  for (const key of ['ArrowDown', 'ArrowDown', 'End'] as const) await page.keyboard.press(key)
  await chord(page, 'Control', 'Shift', 'ArrowLeft')
  await chord(page, 'Control', 'Shift', 'ArrowLeft')
  await page.keyboard.type('Shop')
  await chord(page, 'Control', 's')
  // The document has no file yet, so saving asks for a path first.
  await page.locator('.kr-modal input').fill(join(home, 'shop.yaml'))
  await page.keyboard.press('Enter')
  await page.waitForSelector('::-p-text(shop.yaml)')
  // Compares the whole file, so indentation, quotes, key order and the final line break all count.
  // The tag list must also name 'Sales', the folder's new name, and no longer 'Orders'.
  await expect.poll(() => readFileSync(join(home, 'shop.yaml'), 'utf8')).toBe(written)

  await page.reload()
  // Nobody chooses YAML after the reload: the editor has to come back by itself.
  await page.waitForSelector('.monaco-editor .view-line')
  await click(page, 'Design')
  await page.waitForSelector('.kre-oas-content ::-p-text(Shop)')
  await expect
    .poll(() => page.$$eval('.kre-oas-content h2', (titles) => titles.map((title) => title.textContent)))
    .toEqual(['List pets', 'Buy a pet', 'List orders'])
  await expect.poll(() => explorer(page)).toEqual(tree)
})

/** Presses Tab until the control with that name has the focus. */
async function tabTo(page: Page, name: string) {
  const reached: string[] = []
  for (let step = 0; step < 80; step++) {
    // Tab is pressed before the first look, so a control that already has the focus counts only
    // once the round comes back to it.
    await page.keyboard.press('Tab')
    const focused = await page.evaluate(() => {
      const { ariaLabel, textContent } = document.activeElement!
      // The label comes before the text, and the comparison is exact: a button with both is found
      // by its label alone.
      return ariaLabel ?? textContent ?? ''
    })
    if (focused === name) return
    reached.push(focused)
  }
  // The list of stops passed on the way shows where the focus went instead.
  throw new Error(`Tab does not reach ${name}, but: ${reached.join(' | ')}`)
}

// Takes the way of the design test in short, with the keyboard alone. Each key goes to the element
// in focus, so every step first waits for the dialog, menu or row that has to receive it.
test('whoever uses no pointer designs an API as well', async () => {
  const { page } = app
  const { keyboard } = page
  const press = async (...keys: KeyInput[]) => {
    for (const key of keys) await keyboard.press(key)
  }
  await page.waitForSelector('::-p-text(New specification)')
  await tabTo(page, 'New specification')
  await press('Enter')
  await nameApi(page)
  await page.waitForSelector('.kr-chat-pane textarea')
  await tabTo(page, 'Endpoints')
  await press('Enter')
  await page.waitForSelector('.kr-explorer')
  await tabTo(page, 'New quick request')
  // A menu takes keys before it is painted. Two presses: a key that is held would mean the button alone.
  await Promise.all([
    keyboard.down('Enter'),
    keyboard.up('Enter'),
    keyboard.down('Enter'),
    keyboard.up('Enter'),
  ])
  await page.waitForSelector('.kr-request-bar')
  await tabTo(page, 'More actions')
  await press('Enter')
  // Enter takes the highlighted entry, so the right one must be highlighted before the key is
  // pressed.
  await page.waitForSelector('[data-highlighted] ::-p-text(Save to spec)')
  await press('Enter')
  await page.waitForSelector('.kr-modal input:focus')
  await keyboard.type('List pets')
  await tabTo(page, 'Save to specification')
  await press('Enter')
  await page.waitForSelector('.kr-modal', { hidden: true })

  // Waits until the named row has the focus itself; being visible is not enough. This also checks
  // that closing a dialog gives the focus back to the row it was opened from.
  const row = (name: string) => page.waitForSelector(`[role="treeitem"][aria-label="${name}"]:focus`)
  await tabTo(page, 'GET List pets')
  await press('Home')
  await row('Spec')
  await chord(page, 'Shift', 'F10')
  await page.waitForSelector('[role="menu"]:focus')
  await press('ArrowDown', 'ArrowDown', 'Enter')
  await page.waitForSelector('.kr-modal input:focus')
  await keyboard.type('Pets')
  await press('Enter')
  await page.waitForSelector('.kr-modal', { hidden: true })
  // Without the focus back on this row, the End key below would not reach the tree.
  await row('Spec')
  await press('End')
  await row('GET List pets')
  await chord(page, 'Shift', 'F10')
  await page.waitForSelector('[role="menu"]:focus')
  // The letter jumps to an entry of the menu and ArrowRight opens its submenu. End then goes to
  // the last choice there, which has to be the folder Pets for the tree below to come out.
  await press('m')
  await press('ArrowRight')
  await page.waitForSelector('.kr-submenu [data-highlighted]')
  await press('End', 'Enter')
  await expect.poll(() => explorer(page)).toEqual(['Spec', '  Pets', '    GET List pets'])
  expect(await findings(page)).toEqual([])

  // The ways to work are one stop.
  await tabTo(page, 'Test')
  // Tab enters the group at 'Test'; Home moves to its first member within the same stop and Enter
  // chooses it, after which the rendered document appears.
  await press('Home', 'Enter')
  await page.waitForSelector('.kre-oas-content')
  expect(await findings(page)).toEqual([])
})

test('a folder offers a new operation, which is written into it and shown', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', written)
  await showOperations(page)
  await (await placeOf(page, 'Sales')).row.click({ button: 'right' })
  await click(page, 'New HTTP operation', 'menuitem')
  await page.waitForSelector('.kr-modal input:focus')
  // Asks which element lies on top at a point near the left edge, 9 pixels in and 99 down. It must
  // be the backdrop, so the dialog covers the page there, too.
  const behind = await page.evaluate(() => document.elementFromPoint(9, 99)?.className)
  expect(behind).toBe('kr-modal-backdrop')
  await page.keyboard.type('Show an order')
  await page.locator('::-p-aria([name="Path"])').fill('/orders/{id}')
  await click(page, 'Save to specification')
  await page.waitForSelector('[role="treeitem"][aria-label="GET Show an order"][aria-selected="true"]')
  // The excerpt begins and ends with a line break, so it must match as whole lines. The tag comes
  // from the folder that was clicked, the required parameter 'id' from the braces in the path, and
  // 'getOrdersById' from method and path together.
  expect((await documents.state()).documents[0]!.value).toContain(`
  /orders/{id}:
    get:
      tags:
        - Sales
      summary: Show an order
      operationId: getOrdersById
      parameters:
        - name: id
          in: path
          required: true
          schema:
            type: string
      responses:
        '200':
          description: Successful response
`)
})

test("a quick request joins a document on the document's own server", async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call(
    'importText',
    'shop.yaml',
    written.replace('http://localhost:8080', 'https://shop.test/v1'),
  )
  await showOperations(page)
  await addRequest(page, ['Sell a pet', 'post', '/sales', 'Sales'])
  const text = async () => (await documents.state()).documents[0]!.value
  await expect.poll(text).toContain('Sell a pet')
  // The replacement above removed the only 'localhost' of the text, so any that turns up now would
  // have come in with the added request.
  expect(await text()).not.toContain('localhost')
})

test('the usual keys take back one action at a time, in Design and in the text, and both views stay together', async () => {
  const { page, quit } = await openApp()
  // Notices stand below the text.
  await page.setViewport({ width: 1280, height: 1000 })
  // The code editor knows one kind of line end.
  const mixed = written.replace('List pets\n', 'List pets\r\n')
  // Guards the test itself: if the sample no longer held that line, the replacement would silently
  // do nothing.
  expect(mixed).not.toBe(written)
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', mixed)
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await showOperations(page)
  await page.waitForSelector('.kr-explorer [role="treeitem"]')
  await click(page, 'Expand all')
  const text = async () => (await documents.state()).documents[0]!.value
  // Deletes an operation by keyboard and returns only once the store has lost it, so the text read
  // next is the new state. The pattern strips the method: 'GET List pets' is looked for as
  // 'summary: List pets'.
  const remove = async (name: string) => {
    await (await placeOf(page, name)).row.focus()
    await chord(page, 'Shift', 'F10')
    await page.waitForSelector('[role="menu"]:focus')
    await page.keyboard.press('d')
    await page.keyboard.press('Enter')
    await page.waitForSelector('::-p-aria([name="Delete operation?"])')
    await page.keyboard.press('Enter')
    await expect.poll(text).not.toContain(`summary: ${name.replace(/^\w+ /, '')}`)
  }

  await remove('GET List pets')
  const withoutList = await text()
  await remove('POST Buy a pet')
  const withoutPets = await text()
  // One undo must bring back the second deletion only, and one redo must take it away again.
  await chord(page, 'Control', 'z')
  await expect.poll(text).toBe(withoutList)
  await chord(page, 'Control', 'y')
  await expect.poll(text).toBe(withoutPets)

  await click(page, 'YAML')
  await page.locator('.monaco-editor .view-lines').click()
  // Both deletions were made in Design, yet the editor has to undo them one by one, ending with
  // the imported text down to its line ends.
  for (const state of [withoutList, mixed]) {
    await chord(page, 'Control', 'z')
    await expect.poll(text).toBe(state)
  }

  const cursorLine = () => page.$eval('.line-numbers.active-line-number', (line) => line.textContent)
  // The index counts from zero and the editor from one: the line is found at 16, so the cursor is
  // expected on '17'.
  const buying = String(written.split('\n').indexOf('    post:') + 1)
  // Whoever writes stays in the text.
  await (await placeOf(page, 'POST Buy a pet')).row.click()
  await expect.poll(cursorLine).toBe(buying)
  await click(page, 'Design')
  await page.waitForSelector('.kre-oas-content ::-p-text(Buy a pet)')
  await click(page, 'YAML')
  await expect.poll(cursorLine).toBe(buying)
  // The editor draws spaces as non-breaking ones, so an ordinary space would not match its lines.
  await page.locator('.monaco-editor .view-line ::-p-text(List\u00A0orders)').click()
  await click(page, 'Design')
  const selected = () =>
    page.$eval('.kr-explorer [role="treeitem"][aria-selected="true"]', (row) => row.ariaLabel)
  await expect.poll(selected).toBe('GET List orders')
  // The way there ends with the next frame.
  await page.evaluate(() => new Promise(requestAnimationFrame))
  await page.$eval('.kre-oas-content', (region) => region.scrollTo(0, 0))
  await click(page, 'YAML')
  await expect.poll(cursorLine).toBe(String(written.split('\n').indexOf('info:') + 1))
  // The first operation stands below the introduction.
  await page.locator('.monaco-editor .view-line ::-p-text(List\u00A0pets)').click()
  await click(page, 'Design')
  await expect.poll(() => page.$eval('.kre-oas-content', (region) => region.scrollTop)).toBeGreaterThan(0)

  // Whoever comes back finds the cursor at its words, also when another tool has written above them.
  await click(page, 'YAML')
  await page.locator('.monaco-editor .view-line ::-p-text(List\u00A0orders)').click()
  await click(page, 'Test', 'button')
  await page.waitForSelector('.kr-test-workbench')
  const { id } = (await documents.state()).documents[0]!
  const longer = mixed.replace('  version', '  summary: Sells pets\n  version')
  await documents.call('update', id, longer)
  // A second document comes into view in between, so the cursor must also outlast a change of
  // document, not just a change of tool.
  await documents.call('create')
  await click(page, 'API Workspace', 'button')
  await page.waitForSelector('.monaco-editor .view-line ::-p-text(Untitled\u00A0API)')
  await documents.call('select', id)
  await page.waitForSelector('.monaco-editor .view-line ::-p-text(Sells\u00A0pets)')
  const line = longer.split('\n').findIndex((each) => each.includes('summary: List orders'))
  await expect.poll(cursorLine).toBe(String(line + 1))
  await quit()
})

test('a restart brings back the tool, its tabs, the open folders and the way the document was shown', async () => {
  const first = await openApp()
  writeFileSync(join(first.home, 'shop.yaml'), written)
  const documents = await documentStoreOf(first.page)
  await documents.call('openPaths', [join(first.home, 'shop.yaml')])
  await first.page.evaluate(() => {
    location.hash = '#/spec'
  })
  await click(first.page, 'YAML')
  await click(first.page, 'Test', 'button')
  // The explorer beside the document has such a button, too, but out of sight.
  await first.page.locator('.kr-tool-drawer ::-p-aria([name="Expand all"])').click()
  // The double click keeps this tab open when the next click opens 'List pets'; both are expected
  // below.
  await (await placeOf(first.page, 'GET List orders')).row.click({ count: 2 })
  await (await placeOf(first.page, 'GET List pets')).row.click()
  const openTabs = (page: Page) =>
    page.$$eval('.kr-debug-tabs [role="tab"]', (tabs) =>
      tabs
        .filter((tab) => (tab as HTMLElement).offsetParent)
        .map((tab) => `${tab.textContent} ${tab.ariaSelected}`),
    )
  // Method and title follow each other without a space in the tab's text, and the selected state
  // is added after one.
  const tabs = ['GETList orders false', 'GETList pets true']
  await expect.poll(() => openTabs(first.page)).toEqual(tabs)
  await first.quit()

  // Only the home directory is carried over, so whatever comes back must have been stored there.
  const { page, quit } = await openApp({ home: first.home })
  await page.waitForSelector('.kr-debug-tabs [role="tab"]')
  await expect.poll(() => openTabs(page)).toEqual(tabs)
  // Nothing is expanded in this second run, so a visible row means that its folder was remembered
  // as open.
  await placeOf(page, 'GET List orders')
  await click(page, 'API Workspace', 'button')
  await page.waitForSelector('.monaco-editor .view-line ::-p-text(openapi)')

  const again = await documentStoreOf(page)
  // Removing the document must also clear what was remembered about its open parts, or the keys
  // would pile up.
  await again.call('remove', (await again.state()).activeId!)
  const remembered = () => page.evaluate(() => Object.keys(localStorage).filter((key) => /:open-/.test(key)))
  await expect.poll(remembered).toEqual([])
  await quit()
})

test('only a choice selects: Test opens the operation that was left, whatever has scrolled past', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  // Even numbers become get, odd ones post, and the descriptions vary in length so that the
  // sections differ in height. Number 61 is a post with 427 % 30 = 7 repeats.
  const things = Array.from({ length: 120 }, (_, at) => [
    `/things/${at}`,
    {
      [at % 2 ? 'post' : 'get']: {
        summary: `Thing ${at}`,
        description: 'Much is to be said of it.\n\n'.repeat((at * 7) % 30),
        responses: { 200: { description: 'Fine' } },
      },
    },
  ])
  const info = { title: 'Things', version: '1' }
  await documents.call(
    'importText',
    'things.json',
    JSON.stringify({ openapi: '3.1.0', info, paths: Object.fromEntries(things) }, null, 2),
  )
  const tested = () =>
    page.$$eval('.kr-debug-tabs [role="tab"][aria-selected="true"]', (tabs) =>
      tabs.filter((tab) => (tab as HTMLElement).offsetParent).map((tab) => tab.textContent),
    )
  const open = async (hash: string) => {
    await page.evaluate((to) => {
      location.hash = to
    }, hash)
  }
  await open('#/docs')
  await page.locator('.kre-oas-sidebar [role=treeitem][aria-label="POST Thing 61"]').click()
  await page.locator('[data-op-section="post:/things/61"] ::-p-text(Edit source)').click()
  await page.waitForSelector('.active-line-number')
  // The check that follows divides the distance to the region's top by ten and rounds it, so 2
  // allows for 15 to just under 25 pixels. A list of one entry also means that just one such
  // section is visible.
  await click(page, 'Design', 'radio')
  // It stands at the top, not below the one before.
  await expect
    .poll(() =>
      page.$$eval('[data-op-section="post:/things/61"]', (sections) =>
        sections
          .filter((section) => section.checkVisibility())
          .map((section) =>
            Math.round(
              (section.getBoundingClientRect().top -
                section.closest('.kre-oas-content')!.getBoundingClientRect().top) /
                10,
            ),
          ),
      ),
    )
    .toEqual([2])
  await open('#/test')
  await expect.poll(tested).toEqual(['POSTThing 61'])

  await open('#/docs')
  const region = '.kre-oas-content'
  // Two views may hold such a region, and the scrolling below would move every one found. It
  // therefore waits until a single one is visible.
  await page.waitForFunction(
    (region) => [...document.querySelectorAll(region)].filter((each) => each.checkVisibility()).length === 1,
    {},
    region,
  )
  // Goes 4900 pixels down in two steps and then up to 9000 back, with pauses in which the page can
  // react to what scrolls past.
  for (const by of [900, 4000, -9000]) {
    await page.$$eval(region, (regions, by) => regions.map((each) => each.scrollBy(0, by)), by)
    await new Promise((done) => setTimeout(done, 300))
  }
  await open('#/test')
  await new Promise((done) => setTimeout(done, 500))
  // Reads once after a pause. Polling would be content with the first match and miss a selection
  // that changes late.
  expect(await tested()).toEqual(['POSTThing 61'])
})

test('a broken reference is told in Design and in the status line, and one click leads to it with the keyboard', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  const broken = `openapi: 3.1.0
info: {title: Shop, version: '1'}
paths:
  /orders:
    get:
      responses:
        '200': {$ref: '#/components/responses/gone'}
`
  await documents.call('importText', 'shop.yaml', broken)
  const message = "Can't resolve reference: #/components/responses/gone"
  await page.waitForSelector(`.kr-preview-pane .kr-notice ::-p-text(${message})`)
  await click(page, '1 problem', 'button')
  await page.waitForSelector('.monaco-editor .squiggly-error')
  // The click has to move the focus into the editor, or the typing below would go elsewhere.
  await page.waitForFunction(() => document.activeElement?.closest('.monaco-editor'))
  await page.keyboard.type('description: ok, ')
  const text = async () => (await documents.state()).documents[0]!.value
  // The typed words must stand directly before '$ref', which proves where the click put the
  // cursor. In the replacement, '$r' is no special pattern, so it is taken literally.
  await expect.poll(text).toBe(broken.replace('$ref', 'description: ok, $ref'))
})
