import type { KeyInput } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/test')

const shop = `openapi: 3.1.0
info: { title: Shop, version: '1' }
servers: [{ url: 'http://localhost:8080' }]
paths:
  /pets:
    post:
      summary: Add a photo
      requestBody:
        content: { multipart/form-data: { schema: { properties: { photo: { type: string, format: binary } } } } }
`

test('an operation becomes a program in the clipboard by a few keys', async () => {
  const { page } = app
  await page
    .browserContext()
    .overridePermissions(new URL(page.url()).origin, ['clipboard-read', 'clipboard-write'])
  await (await documentStoreOf(page)).call('importText', 'shop.yaml', shop)

  /** Picks the client of the shell from the menu of the operation. */
  const copyFor = async (client: string) => {
    await page.locator('.kr-tool-drawer ::-p-aria([name="POST Add a photo"][role="treeitem"])').click()
    await page.keyboard.down('Shift')
    await page.keyboard.press('F10')
    await page.keyboard.up('Shift')
    // The first time, the languages are on their way.
    await page.waitForSelector('[aria-haspopup="menu"]:not([aria-disabled="true"]) .lucide-code-xml')
    for (const name of ['Copy client code', 'Shell', client]) {
      // In one go: a pause begins another word.
      await Promise.all(
        [...name].map((key) => page.keyboard.press((key === ' ' ? 'Space' : key) as KeyInput)),
      )
      await page.waitForSelector(`[data-highlighted]::-p-text(${name})`)
      await page.keyboard.press(name === client ? 'Enter' : 'ArrowRight')
    }
    await page.waitForSelector('[role="menu"]', { hidden: true })
  }

  await copyFor('curl')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  await expect.poll(copied).toContain("--url 'http://localhost:8080/pets'")

  await copyFor('wget')
  await page.waitForSelector('::-p-text(use curl or HTTPie instead)')
  expect(await copied()).toContain('# Requires curl')
})
