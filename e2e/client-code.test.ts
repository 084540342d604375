/*
 * Goes both ways between an operation and a command line: the tests copy client code from the
 * menu, choose a client in the dialog, and paste a curl command to see which request opens. They
 * share one application and import the same small document, whose two operations are picked for
 * what clients can not send. Clicks and keys act on whatever is shown or focused, so the steps
 * wait for the page to arrive at one state before they go on.
 */
import type { KeyInput } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { requestAction } from './request-action'
import { sharedApp } from './shared-app'

const app = sharedApp('/test')

/**
 * The first operation uploads a file, which wget can not do but curl can. The second needs an `id`
 * that has no value, so no client can send it. The tests below rest on these two differences.
 */
const shop = `openapi: 3.1.0
info: { title: Shop, version: '1' }
servers: [{ url: 'http://localhost:8080' }]
paths:
  /pets:
    post:
      summary: Add a photo
      requestBody:
        content: { multipart/form-data: { schema: { properties: { photo: { type: string, format: binary } } } } }
  /pets/{id}:
    get: { summary: One pet, parameters: [{ name: id, in: path, required: true }] }
`

test('an operation becomes a program in the clipboard by a few keys', async () => {
  const { page } = app
  // The page reads the clipboard by script here, which a browser without a user to ask allows only
  // by a granted permission.
  await page
    .browserContext()
    .overridePermissions(new URL(page.url()).origin, ['clipboard-read', 'clipboard-write'])
  await (await documentStoreOf(page)).call('importText', 'shop.yaml', shop)

  /** Picks the client of the shell from the menu of the operation. */
  const copyFor = async (client: string) => {
    // The click also puts the focus on the entry, and Shift+F10 opens the menu of what has the
    // focus.
    await page.locator('.kr-tool-drawer ::-p-aria([name="POST Add a photo"][role="treeitem"])').click()
    await page.keyboard.down('Shift')
    await page.keyboard.press('F10')
    await page.keyboard.up('Shift')
    // The first time, the languages are on their way.
    await page.waitForSelector('[aria-haspopup="menu"]:not([aria-disabled="true"]) .kr-icon-code-xml')
    // Goes down three levels by typing names: the command, the language, the client.
    for (const name of ['Copy client code', 'Shell', client]) {
      // In one go: a pause begins another word.
      await Promise.all(
        [...name].map((key) => page.keyboard.press((key === ' ' ? 'Space' : key) as KeyInput)),
      )
      // The key that follows acts on the highlighted entry, so the highlight must have arrived
      // first.
      await page.waitForSelector(`[data-highlighted]::-p-text(${name})`)
      // The client is the last level and is chosen; the two before it open their submenus.
      await page.keyboard.press(name === client ? 'Enter' : 'ArrowRight')
    }
    // A menu that is still closing could catch the next click.
    await page.waitForSelector('[role="menu"]', { hidden: true })
  }

  await copyFor('cURL')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  // The clipboard is filled a while after the menu has closed, so it is asked again until the text
  // is there.
  await expect.poll(copied).toContain("--url 'http://localhost:8080/pets'")

  await copyFor('wget')
  await page.waitForSelector('::-p-text(use curl or HTTPie instead)')
  // The clipboard still held the cURL command from before; this line shows that the note for wget
  // has replaced it.
  expect(await copied()).toContain('# Requires curl')
})

test('a request that one client cannot send leaves the choice of others; one that none can send says why', async () => {
  const { page } = app
  await (await documentStoreOf(page)).call('importText', 'shop.yaml', shop)
  // The name alone may also stand on a tab or elsewhere, so the search is kept to the tree, the
  // dialog and the open lists.
  const click = (name: string, role: string) =>
    page
      .locator(
        `:is(.kr-tool-drawer, .kr-modal, [role="listbox"], [role="menu"]) ::-p-aria([name="${name}"][role="${role}"])`,
      )
      .click()
  await click('POST Add a photo', 'treeitem')
  await requestAction(page, 'Client code')
  await page.locator('.kr-client-code button ::-p-text(cURL)').click()
  await click('wget', 'option')
  await page.waitForSelector('.kr-client-code ::-p-text(use curl or HTTPie instead)')
  // The button bears the name of the client in use, so it is now found as wget.
  await page.locator('.kr-client-code button ::-p-text(wget)').click()
  await click('cURL', 'option')
  await page.waitForSelector('.kr-client-code ::-p-text(--url)')
  await page.keyboard.press('Escape')

  await click('GET One pet', 'treeitem')
  // The action belongs to the request in view. Without this wait it could still be the one for the
  // photo.
  await page.waitForSelector('.kr-debug-tab [aria-selected=true] ::-p-text(One pet)', { visible: true })
  await requestAction(page, 'Client code')
  await page.waitForSelector('.kr-modal ::-p-text(Enter path parameter id)')
  await click('Back', 'button')
  await page.waitForSelector('.kr-modal', { hidden: true })
})

test('a pasted command opens the operation that it calls, else a new request', async () => {
  const { page } = app
  // Writing is all that is granted: a paste by keys gets the text without permission to read the
  // clipboard.
  await page.browserContext().overridePermissions(new URL(page.url()).origin, ['clipboard-sanitized-write'])
  await (await documentStoreOf(page)).call('importText', 'shop.yaml', shop)
  const open = () => page.locator('.kr-tool-drawer ::-p-aria([name="GET One pet"][role="treeitem"])').click()
  const shown = () =>
    page.evaluate(() => {
      // Request bars of other tabs may stay in the page unseen, so the visible one is picked.
      // Without any the answer is `undefined`, and the poll goes on.
      const bar = [...document.querySelectorAll('.kr-request-bar')].find((each) => each.checkVisibility())
      return bar?.querySelector('.kr-request-url')?.textContent
    })
  const paste = async (command: string) => {
    await page.evaluate((text) => navigator.clipboard.writeText(text), command)
    const bars = await page.$$('.kr-request-url [role="textbox"]')
    // The same holds for the fields: the click gives the focus to the one in view, where the paste
    // then lands.
    for (const field of bars) if (await field.isVisible()) await field.click()
    await page.keyboard.down('Control')
    await page.keyboard.press('v')
    await page.keyboard.up('Control')
  }
  await open()
  await expect.poll(shown).toContain('/pets/{id}')
  // With `-F` and no method curl sends a POST, which fits `POST /pets`, so the known operation
  // opens.
  await paste("curl http://localhost:8080/pets -F 'photo=@cat.png'")
  await expect.poll(shown).toMatch(/\/pets$/)
  await page.waitForSelector('[role="tab"][aria-selected="true"]::-p-text(Add a photo)')
  // Enter sends it.
  await page.waitForSelector('.kr-request-url :focus')

  await open()
  await expect.poll(shown).toContain('/pets/{id}')
  // The path fits `/pets/{id}`, but that has no PATCH in the document. So a new request opens and
  // keeps the 7 of the command, not the template.
  await paste('curl -X PATCH http://localhost:8080/pets/7 --json \'{"a": 1}\'')
  await expect.poll(shown).toMatch(/\/pets\/7$/)
  await page.waitForSelector('[role="tab"][aria-selected="true"]::-p-text(New)')
  await page.waitForSelector('.kr-request-url :focus')
})
