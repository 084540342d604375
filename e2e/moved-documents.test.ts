import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'

const shop = (base: string) => `openapi: 3.0.3
info: { title: Shop, version: '1' }
servers: [{ url: https://shop.example }]
paths:
  ${base}/orders:
    post:
      summary: Order
      requestBody: { content: { application/json: { schema: { type: object } } } }
      responses: { 200: { description: ok } }
  ${base}/orders/{id}: { get: { responses: { 200: { description: ok } } } }
`

const textIn = (page: Page, selector: string) =>
  page.$eval(`.kr-tool-drawer ${selector}`, (element) => element.textContent).catch(() => undefined)

test('a request stays with its operation when folders and paths get other names, open and closed', async () => {
  const home = temporaryHome()
  const fileIn = (folder: string) => join(home, folder, 'shop.yaml')
  mkdirSync(join(home, 'api'))
  writeFileSync(fileIn('api'), shop(''))

  const first = await openApp({ home })
  const store = await documentStoreOf(first.page)
  await store.call('openPaths', [fileIn('api')])
  await first.page.evaluate(() => location.assign('#/test'))
  const order = '.kr-tool-drawer [role=treeitem][aria-label$="Order"]'
  await first.page.waitForSelector(order)
  await first.page.$eval(order, (item) => (item as HTMLElement).click())
  await first.page.locator('.kr-tool-drawer .kr-request-url').click()
  await first.page.keyboard.press('End')
  await first.page.keyboard.type('?mine=1')

  renameSync(join(home, 'api'), join(home, 'apis'))
  await expect.poll(async () => (await store.state()).documents[0]!.path).toBe(fileIn('apis'))
  writeFileSync(fileIn('apis'), shop('/v1'))
  await expect.poll(() => textIn(first.page, '.kr-request-url')).toBe('/v1/orders?mine=1')
  await first.quit()

  renameSync(join(home, 'apis'), join(home, 'descriptions'))
  writeFileSync(fileIn('descriptions'), shop('/v2'))
  const second = await openApp({ home })
  await second.page.evaluate(() => location.assign('#/test'))
  await expect.poll(() => textIn(second.page, '.kr-request-url')).toBe('/v2/orders?mine=1')
  await second.quit()
})
