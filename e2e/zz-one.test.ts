/*
 * Leads one document through the text, the problems, Design and the schema table, and takes a
 * screenshot at each stop. It compares nothing: it fails only if a step throws or the time runs
 * out, and the pictures are meant for the eye.
 */
import { test } from 'vitest'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')
/**
 * The reference to 'Gone' has no target, which gives the problem view something to show. The
 * maximum lies above 2^53 - 1, so a JavaScript number cannot hold it exactly.
 */
const shop = `openapi: 3.0.3
info: {title: Shop, version: '1'}
paths:
  /orders/{id}:
    get:
      summary: Read
      responses:
        '200':
          description: ok
          content:
            application/json:
              schema: {$ref: '#/components/schemas/Gone'}
  /orders:
    get:
      summary: List
      responses:
        '200': {description: ok}
components:
  schemas:
    Money:
      type: object
      properties:
        amount:
          type: integer
          maximum: 9223372036854775807
          description: |
            In cents.
            Never negative.
        currency: {type: string, nullable: true}
`
/**
 * Fixed pauses let the page settle before a picture, since no condition is awaited there.
 */
const sleep = (ms: number) => new Promise((r) => setTimeout(r, ms))
test('look', async () => {
  const { page } = app
  // Passes on what the page logs or throws, which would otherwise stay in the browser.
  page.on('console', (m) => console.log(m.text()))
  page.on('pageerror', (m) => console.log(String(m)))
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shop)
  await sleep(3000)
  await page.screenshot({ path: '/tmp/turn-1.png' })
  await page.locator('::-p-aria([name="YAML"])').click()
  await sleep(2500)
  await page.keyboard.type('x')
  await sleep(1500)
  await page.screenshot({ path: '/tmp/turn-2.png' })
  // Takes back the typed letter, so the later pictures show the imported text.
  await page.keyboard.press('Backspace')
  await page.locator('.kr-footer-problems').click()
  await sleep(800)
  await page.screenshot({ path: '/tmp/turn-3.png' })
  await page.locator('::-p-aria([name="Design"][role="radio"])').click()
  await sleep(1000)
  await page.screenshot({ path: '/tmp/turn-9.png' })
  await page.locator('::-p-aria([name="Schemas"][role="button"])').click()
  await page.waitForSelector('.kr-document-schemas li')
  await sleep(800)
  await page.locator('li[aria-label="amount"] textarea').click()
  await sleep(300)
  await page.screenshot({ path: '/tmp/turn-4.png' })
  await page.locator('li[aria-label="amount"] [data-cell="type"]').click()
  await sleep(500)
  await page.screenshot({ path: '/tmp/turn-5.png' })
  // Closes what the click on the type cell opened, so that it does not cover the next cell.
  await page.keyboard.press('Escape')
  await page.locator('li[aria-label="amount"] [data-cell="advanced"]').click()
  await sleep(600)
  await page.screenshot({ path: '/tmp/turn-6.png' })
  await page.locator('::-p-aria([name="Advanced"][role="tab"])').click()
  await sleep(500)
  await page.screenshot({ path: '/tmp/turn-7.png' })
})
