/*
 * Imports an OpenAPI text with two schemas and follows it through the page as a list of tables, as
 * a diagram and as DDL. The table name typed at the beginning has to come back in the document's
 * text, on the diagram's card and in the foreign key of the SQL, so the later steps all rest on
 * that rename. Accessibility is measured twice on the way, once for the tables and once for the
 * diagram.
 */
import axe from 'axe-core'
import { expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { atRest } from './findings'
import { sharedApp } from './shared-app'

const app = sharedApp('/models')

const shop = `openapi: 3.1.0
info: { title: Shop, version: '1' }
paths: {}
components:
  schemas:
    Customer: { type: object, properties: { id: { type: string, format: uuid } } }
    Order: { type: object, properties: { id: { type: integer }, buyer: { $ref: '#/components/schemas/Customer' } } }
`

test('a document is read as tables, whose names the user may change, and as their diagram', async () => {
  const { page } = app
  await (await documentStoreOf(page)).call('importText', 'shop.yaml', shop)
  const click = (name: string) => page.locator(`::-p-aria([name="${name}"])`).click()
  const problems = async () => {
    await atRest(page)
    // The import lives in the test's process, not in the browser. Evaluating the library's source
    // leaves a global axe in the page, which the next call uses.
    await page.evaluate(axe.source)
    return page.evaluate(async () => {
      const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run('.kr-data-model')
      return violations.map(({ id, nodes }) => `${id}: ${nodes[0]!.html}`)
    })
  }
  await page.locator('::-p-text(customers)').click()
  expect(await problems()).toEqual([])

  // Three clicks select the whole name, so that typing replaces it instead of adding to it.
  await page.locator('::-p-aria([name="Physical table name"])').click({ count: 3 })
  await page.keyboard.type('clients')
  // Whoever saves now has the name in the file, too.
  await page.keyboard.press('Tab')
  const store = await documentStoreOf(page)
  const text = async () => (await store.state()).documents.find(({ name }) => name === 'shop.yaml')!.value
  await expect.poll(text).toContain('x-table-name: clients')

  await click('ER diagram')
  await page.waitForSelector('.react-flow__edge-path')
  const tables = () => page.$$eval('.kr-er-card header span', (all) => all.map((each) => each.textContent))
  await expect.poll(tables).toEqual(['clients', 'orders'])
  expect(await problems()).toEqual([])
  await page.locator('.kr-er-card ::-p-text(Order)').click({ count: 2, delay: 30 })
  await click('DDL')
  const sql = await page
    .locator('.kr-entity-view pre')
    .map((pre) => pre.textContent)
    .wait()
  expect(sql).toContain('REFERENCES `clients` (`id`)')
})
