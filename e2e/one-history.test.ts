import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput, Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')

const shop = `openapi: 3.1.0
info: {title: Shop, version: '1'}
paths:
  /orders:
    get:
      summary: Orders
      responses: {'200': {description: ok}}
  /carts:
    get:
      summary: Carts
      responses: {'200': {description: ok}}
components:
  schemas:
    Money:
      type: object
      properties:
        amount: {type: integer} # in cents
`

async function press(page: Page, ...keys: KeyInput[]) {
  for (const key of keys) await page.keyboard.down(key)
  for (const key of keys.toReversed()) await page.keyboard.up(key)
}
const click = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"])`).click()

/** In the explorer of the screen that is shown. */
async function deleteEndpoint(page: Page, summary: string) {
  const place = await page.waitForFunction(
    (name) => {
      // Both screens have an explorer; the other's is out of sight.
      const rows = [...document.querySelectorAll('.kr-explorer [role="treeitem"]')]
      const row = rows.find((each) => each.checkVisibility() && each.ariaLabel?.endsWith(name))
      const { x = 0, y = 0 } = row?.getBoundingClientRect() ?? {}
      return row?.contains(document.elementFromPoint(x + 20, y + 5)) && { x: x + 20, y: y + 5 }
    },
    {},
    summary,
  )
  const { x, y } = (await place.jsonValue()) as { x: number; y: number }
  await page.mouse.click(x, y, { button: 'right' })
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click()
  await page.locator('[role="menuitem"] ::-p-text(Delete operation)').click()
}

test('what was deleted in one explorer comes back by the keys in the other, and in the text, and is named', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shop)
  const text = async () => (await documents.state()).documents[0]!.value
  await click(page, 'Endpoints')
  await deleteEndpoint(page, 'Orders')
  await expect.poll(text).not.toContain('/orders')
  const withoutOrders = await text()

  await page.evaluate(() => location.assign('#/test'))
  await page.waitForSelector('::-p-text(No endpoint selected)')
  await deleteEndpoint(page, 'Carts')
  await expect.poll(text).not.toContain('/carts')
  await press(page, 'Control', 'z')
  await expect.poll(text).toBe(withoutOrders)
  await page.waitForSelector('.kr-toast ::-p-text(/carts)')
  await press(page, 'Control', 'z')
  await expect.poll(text).toBe(shop)

  await page.evaluate(() => location.assign('#/spec'))
  await click(page, 'YAML')
  await page.locator('.monaco-editor .view-lines').click()
  await press(page, 'Control', 'y')
  await expect.poll(text).toBe(withoutOrders)
  await press(page, 'Control', 'z')
  await expect.poll(text).toBe(shop)
})

test('a stretch of typing in a message is one step', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shop)
  await page.locator('.kr-composer textarea').click()
  await page.keyboard.type('Add carts')
  await press(page, 'Control', 'z')
  await page.waitForFunction(() => document.querySelector('textarea')?.value === '')
  await press(page, 'Control', 'y')
  await page.waitForFunction(() => document.querySelector('textarea')?.value === 'Add carts')
})

test('what is being typed in the table of fields is saved, survives a crash, and is one step', async () => {
  const home = temporaryHome()
  const path = join(home, 'shop.yaml')
  writeFileSync(path, shop)
  const first = await openApp({ home })
  const { page } = first
  await page.evaluate(() => location.assign('#/spec'))
  const documents = await documentStoreOf(page)
  await documents.call('openPaths', [path])
  const text = async () => (await documents.state()).documents[0]!.value
  await page.locator('::-p-aria([name="Schemas"][role="button"])').click()
  await page.locator('li[aria-label="amount"] [data-cell="name"]').click()
  await press(page, 'End')
  await page.keyboard.type('Due', { delay: 200 })
  await press(page, 'Control', 's')
  const renamed = shop.replace('amount', 'amountDue')
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(renamed)

  await press(page, 'Control', 'z')
  await expect.poll(text).toBe(shop)
  await press(page, 'Control', 'y')
  await expect.poll(text).toBe(renamed)

  // A search is about nothing but itself, also where all is taken back that was typed in it.
  await page.locator('[role="dialog"] aside input').click()
  await press(page, 'Control', 'z')
  await page.keyboard.type('x')
  for (let times = 0; times < 3; times++) await press(page, 'Control', 'z')
  await page.waitForSelector('[role="dialog"] aside input:focus:placeholder-shown')
  expect(await text()).toBe(renamed)

  await page.locator('li[aria-label="amountDue"] [data-cell="name"]').click()
  await press(page, 'End')
  await page.keyboard.type('Now')
  await expect.poll(text).toContain('amountDueNow')
  await documents.rest()
  await first.kill()
  const next = await openApp({ home })
  const [document] = (await (await documentStoreOf(next.page)).state()).documents
  expect(document).toMatchObject({ dirty: true, value: shop.replace('amount', 'amountDueNow') })
  await next.quit()
})
