/*
 * Builds a MariaDB database from the SQL that the app's own code derives from a small document,
 * then follows the comparison of the two through the list and the diagram. One long test goes from
 * a full match over a dropped column to a component made from a live table, its undoing, and a
 * second document that states the link from the other side. Each step relies on the connection and
 * the state left by the one before. Without `mariadbd` the whole group is skipped, and its title
 * says why.
 */
import { createConnection } from 'mysql2/promise'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { extractEntities } from '../src/datamodel/core/entities/extract-entities'
import { modelSql } from '../src/datamodel/model-sql'
import { hasMariaDb, startMariaDb } from '../src/host/database/test/maria-db-server'
import { parseSpec } from '../src/openapi/parse-spec'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { sharedApp } from './shared-app'

const shop = `openapi: 3.1.0
info: { title: Shop, version: '1' }
paths: {}
components:
  schemas:
    Customer:
      required: [id]
      properties: { id: { type: string, format: uuid }, nickname: { type: string, maxLength: 40 } }
    Order:
      properties:
        id: { type: integer, format: int64 }
        status: { type: string, enum: [open, paid] }
        buyer: { $ref: '#/components/schemas/Customer' }
`

describe.skipIf(!hasMariaDb)(`with MariaDB${hasMariaDb ? '' : ': needs mariadbd'}`, () => {
  const app = sharedApp('/models')
  let server: Awaited<ReturnType<typeof startMariaDb>>
  beforeAll(async () => {
    // The tables come from the same document that is imported later, so the first comparison has
    // nothing to report. A difference there means that the script and the comparison disagree.
    const tables = modelSql('mysql', extractEntities(parseSpec(shop).document))
    server = await startMariaDb(`CREATE DATABASE shop CHARACTER SET utf8mb4; USE shop; ${tables}`)
  })
  // The server is undefined if the start failed, and the `?` keeps that first error from being
  // joined by another.
  afterAll(() => server?.stop())

  test('a database made by our own script matches the document, and a lost column is told and given back', async () => {
    const { page } = app
    const store = await documentStoreOf(page)
    await store.call('importText', 'shop.yaml', shop)
    const named = (name: string) => page.locator(`::-p-aria([name="${name}"])`)
    const click = (name: string) => named(name).click()
    const shown = (text: string) => page.locator(`::-p-text(${text})`).wait()
    const textOf = (selector: string) => page.$eval(selector, (element) => element.textContent)

    await shown('customers')
    await click('Live table')
    await click('New connection')
    await named('Port').fill(`${server.port}`)
    await named('Database / service').fill('shop')
    await page.keyboard.press('Enter')
    await shown('Connected to mysql:localhost — 2 tables found.')
    await shown('The live table covers every modeled column.')
    await shown('No schema changes suggested for this entity.')
    expect(await findings(page)).toEqual([])

    // Joins the figures of the summary into one string. With both tables matching it reads `0 0 2
    // 0`; after the column is dropped, one of the two moves to the second place and it reads `0 1
    // 1 0`.
    const counts = () =>
      page.$$eval('.kr-er-summary dd', (all) => all.map((each) => each.textContent).join(' '))
    await click('ER diagram')
    await click('Compare with live database')
    await shown('Refresh comparison')
    expect(await counts()).toBe('0 0 2 0')
    await shown('The model is in sync')
    expect(await textOf('.kr-er-steps')).toContain('1 relationship · 1 enforced')

    // The change is made over a connection of the test's own, so the app learns of it only through
    // the refresh below.
    const database = await createConnection({ host: '127.0.0.1', port: server.port, user: 'root' })
    await database.query('ALTER TABLE shop.customers DROP COLUMN nickname')
    await database.end()
    await click('Refresh comparison')
    await expect.poll(counts).toBe('0 1 1 0')
    await click('View SQL')
    // The type follows from the document: `maxLength: 40` gives `VARCHAR(40)`, and `nickname` is
    // not among the required properties, so the column may be null.
    const addition = 'ALTER TABLE `customers` ADD COLUMN `nickname` VARCHAR(40) NULL;'
    // `$eval` rejects as long as no step is on the page. The empty text stands in for it until one
    // appears.
    await expect.poll(() => textOf('.kr-er-step').catch(() => '')).toContain(addition)

    // The list knows no other database than the diagram.
    await click('List')
    await click('Live table')
    await shown('Column nickname is missing from the live table.')

    // What the live table has and the document lacks becomes a component.
    await page.locator('.kr-entity-list ::-p-text(orders)').click()
    await named('Component name').fill('Purchase')
    await click('Preview patch')
    await click('Apply to specification')
    await shown('Added component Purchase to the specification.')
    const text = (await store.state()).documents[0]!.value
    // The component is added behind the existing text, which stays as it was to the letter. Its
    // `enum` has made the whole way from the document into the column type and back.
    expect(text.startsWith(shop)).toBe(true)
    expect(parseSpec(text).document).toMatchObject({
      components: { schemas: { Purchase: { properties: { status: { enum: ['open', 'paid'] } } } } },
    })
    // A single undo has to take back the whole patch.
    await page.keyboard.down('Control')
    await page.keyboard.press('KeyZ')
    await page.keyboard.up('Control')
    await expect.poll(async () => (await store.state()).documents[0]!.value).toBe(shop)

    // Where customers list their orders, the key in the orders says it already.
    const buyer = "buyer: { $ref: '#/components/schemas/Customer' }"
    const orders = "orders: { type: array, items: { $ref: '#/components/schemas/Order' } }"
    // Turns the link around: the `buyer` line leaves `Order`, and `Customer` gets a list of orders
    // before its nickname. The `$` of `$ref` is literal in the replacement, since `$r` is no
    // special pattern of `replace`.
    const listing = shop.replace(`\n        ${buyer}`, '').replace('nickname:', `${orders}, nickname:`)
    await store.call('importText', 'listing.yaml', listing)
    await page.locator('.kr-entity-list ::-p-text(customers_orders)').click()
    await shown('The database needs no table for this link')
  })
})
