/*
 * Drives the design of a database from an OpenAPI text, with a local model server that answers
 * from prepared designs. The first test lets the design grow after edits, then runs the downloaded
 * SQL on a real MariaDB and compares an upgraded database with a new one. The second edits a draft
 * by hand, has it refined, and walks through the history of its versions. Both share one app and
 * one model server, which the page is disconnected from after each test.
 */
import { type Connection, createConnection } from 'mysql2/promise'
import type { Page } from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { firstShop, grownShop } from '../src/datamodel/core/test/shop-designs'
import { hasMariaDb, startMariaDb } from '../src/host/database/test/maria-db-server'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { connectModel, startModel } from './servers/model'
import { sharedApp } from './shared-app'

const app = sharedApp('/models')
let model: Awaited<ReturnType<typeof startModel>>
beforeAll(async () => {
  model = await startModel()
})
// Without one the page begins with what it can show by itself.
afterEach(() => app.page.evaluate(() => window.aiModelApi!.disconnect()))
afterAll(() => model.close())

const shop = `openapi: 3.1.0
info: { title: Shop, version: '1' }
paths: { /orders: { get: { summary: List orders, responses: { 200: { description: All } } } } }
`
const click = (page: Page, label: string) => page.locator(`button ::-p-text(${label})`).click()
const versions = (page: Page) =>
  page.$$eval('.kr-design-history li strong', (all) => all.map(({ textContent }) => textContent))

/** What the button would save as a file. */
async function download(page: Page): Promise<string> {
  // Not awaited here: the promise settles only when the page creates an object URL, and it is the
  // click below that makes it do so. Awaiting it at once would wait forever.
  const file = page.evaluate(
    () =>
      new Promise<string>((done) => {
        const create = URL.createObjectURL
        URL.createObjectURL = (file) => {
          // Put back before anything else, so that one download is caught and the next call of
          // this helper wraps the browser's own function again. The page still gets a working URL
          // and carries on as usual.
          URL.createObjectURL = create
          void (file as Blob).text().then(done)
          return create(file)
        }
      }),
  )
  await click(page, 'Download .sql')
  await page.waitForSelector('[aria-label="File name"]')
  // The text is taken from the blob, so no file has to be saved. The dialog must be gone before
  // this returns, because the callers go on clicking in the page behind it.
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('[aria-label="File name"]'))
  return file
}

async function tablesOf(database: Connection, name: string): Promise<unknown> {
  // Sorting by table and column name makes the order in which columns were added irrelevant: an
  // upgrade may append a column that a new table has in the middle. The schema's name is left out
  // of the columns, or two databases could never be equal.
  const [rows] = await database.query(
    `SELECT table_name, column_name, column_type, is_nullable, column_key, extra FROM information_schema.columns
     WHERE table_schema = ? ORDER BY 1, 2`,
    [name],
  )
  return rows
}

test.skipIf(!hasMariaDb)(
  `the database grows with the API, by itself and without losing a row${hasMariaDb ? '' : ': needs mariadbd'}`,
  async () => {
    const { page } = app
    const store = await documentStoreOf(page)
    await store.call('importText', 'shop.yaml', shop)
    // The model gives these two designs in this order: the first to the button, the second to the
    // update that follows the edits.
    await connectModel(page, model, JSON.stringify(firstShop), JSON.stringify(grownShop))
    await click(page, 'Back to SQL')
    await click(page, 'Generate SQL')
    await expect.poll(() => versions(page)).toEqual(['V1'])
    await click(page, 'Create SQL')
    const first = await download(page)

    // From here on no button asks for a design; V2 has to come from the edits alone.
    await page.locator('.kr-design-upkeep label').click()
    const { id } = (await store.state()).documents[0]!
    // Three edits half a second apart stand for somebody typing. Each replaces the whole text with
    // the shop plus one YAML comment, so the document stays valid throughout.
    for (const end of ['# S', '# Sells', '# Sells coupons, too']) {
      await new Promise((done) => setTimeout(done, 500))
      await store.call('update', id, shop + end)
    }
    const lastKey = Date.now()
    await expect.poll(() => versions(page)).toEqual(['V2', 'V1'])
    // V2 may come no earlier than 7.9 seconds after the last edit. Together with the count of two
    // requests this shows that the three edits led to one request, not to three.
    expect(Date.now() - lastKey).toBeGreaterThan(7900)
    expect(model.requests).toHaveLength(2)
    // The request for the update carries the design that is already there, so that the model can
    // extend it instead of starting anew.
    expect(JSON.parse(String(model.requests[1]!.body.messages[1]!.content)).currentDesign).toEqual(firstShop)
    const second = await download(page)
    await click(page, 'Upgrade SQL')
    const upgrade = await download(page)
    expect(await findings(page)).toEqual([])

    const server = await startMariaDb('CREATE DATABASE live; CREATE DATABASE fresh;')
    // Each query below sends a whole script in one string, which the driver refuses without
    // multipleStatements.
    const database = await createConnection({
      host: '127.0.0.1',
      port: server.port,
      user: 'root',
      multipleStatements: true,
    })
    try {
      await database.query(`USE fresh; ${second}`)
      // One database gets the second version at once; the other gets the first, some rows, and
      // then the upgrade. Both must end with the same columns. The orders name customer 1, the row
      // inserted just before them.
      await database.query(`USE live; ${first} INSERT INTO customers (email) VALUES ('ann@shop.test');
        INSERT INTO orders (customer_id) VALUES (1), (1); ${upgrade}`)
      expect(await tablesOf(database, 'live')).toEqual(await tablesOf(database, 'fresh'))
      const [orders] = await database.query(
        'SELECT email, coupon_id FROM orders JOIN customers ON customer_id = customers.id',
      )
      // Both orders outlive the upgrade, and the column that is new to them is null.
      expect(orders).toEqual(Array(2).fill({ email: 'ann@shop.test', coupon_id: null }))
    } finally {
      await database.end()
      await server.stop()
    }
  },
)

test('a design is drafted by hand, linked, refined by a model and used; what is typed stays', async () => {
  const { page } = app
  const { keyboard } = page
  const store = await documentStoreOf(page)
  await store.call('importText', 'shop.yaml', shop)
  await connectModel(page, model, JSON.stringify(firstShop), {
    content: JSON.stringify(grownShop),
    delayMs: 500,
  })
  await click(page, 'Design with AI')
  await click(page, 'Start manually')
  await click(page, 'Add table')
  const tables = () =>
    page.$$eval('.kr-design-table', (all) => all.map((each) => each.getAttribute('aria-label')))
  await expect.poll(tables).toEqual(['entity', 'table'])
  await click(page, 'Add column')
  // The column refers to the second table while that is still called table. The table is renamed
  // below, and the request to the model shows later that the reference went along.
  await page.locator('[aria-label="References: entity.column_2"]').fill('table')

  const name = '.kr-design-table:nth-of-type(2) header input'
  await page.locator(name).click({ count: 3 })
  await keyboard.type('entity of mine')
  const problem = () => page.$eval('.kr-design-problem', ({ textContent }) => textContent).catch(() => '')
  await expect.poll(problem).toContain('Invalid or duplicate table name: entity of mine.')
  const isUsable = () =>
    page.$eval('.kr-modal-footer button:last-child', (button) => !(button as HTMLButtonElement).disabled)
  // While a name is refused, the last button of the footer stays disabled, so a draft with an
  // invalid name cannot be used.
  expect(await isUsable()).toBe(false)
  await page.locator(name).click({ count: 3 })
  await keyboard.type('entities')
  await expect.poll(isUsable).toBe(true)

  await page.locator('[aria-label="First table"]').fill('0')
  await page.locator('[aria-label="Second table"]').fill('1')
  await click(page, 'Add link table')
  await expect.poll(tables).toEqual(['entity', 'entities', 'entity_entities'])
  // A stray key takes nothing away, nor does a version that is saved before somebody comes back.
  await keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))
  // The draft is left open and a design from the model becomes V1 behind it. Reopening must show
  // the three tables drafted by hand, not those of V1, with a notice that the saved design is
  // another one by now.
  await click(page, 'Back to SQL')
  await click(page, 'Generate SQL')
  await expect.poll(() => versions(page)).toEqual(['V1'])
  await click(page, 'More tools')
  await click(page, 'Edit / refine design')
  await expect.poll(tables).toEqual(['entity', 'entities', 'entity_entities'])
  await page.waitForSelector('.kr-modal ::-p-text(The saved design has changed)')
  expect(await findings(page)).toEqual([])

  await page.locator('summary ::-p-text(Generation settings)').click()
  await click(page, 'Refine draft with AI')
  await expect.poll(async () => (await tables()).length).toBe(6)
  const { currentDesign } = JSON.parse(String(model.requests[1]!.body.messages[1]!.content))
  // The model is sent the draft as edited: the column added by hand refers to entities, the new
  // name.
  expect(currentDesign.tables[0].columns[1]).toMatchObject({ type: 'integer', references: 'entities' })
  await click(page, 'Use this design')
  await page.waitForSelector('.react-flow__node ::-p-text(order_products)')
  await click(page, 'Back to SQL')
  await expect.poll(() => versions(page)).toEqual(['V2', 'V1'])

  // Whoever has run the first version says so, whatever came after it, and can go back to it.
  await page.locator('.kr-design-history nav li:last-child button').click()
  await click(page, 'Executed · update baseline')
  await page.waitForSelector('.kr-design-history nav li:last-child ::-p-text(Executed baseline)')
  await click(page, 'Use this version again')
  // Going back adds V3 and removes nothing. The mark of the baseline is part of the same element
  // as the version, hence the joined text.
  await expect.poll(() => versions(page)).toEqual(['V3', 'V2', 'V1Executed baseline'])
  await click(page, 'Pending upgrade')
  // V3 repeats V1, which is the baseline, so there is nothing to upgrade.
  await page.waitForSelector('::-p-text(No changes from the upgrade baseline.)')
})
