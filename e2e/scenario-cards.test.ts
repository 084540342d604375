/*
 * Drives the scenario cards of the chat in a real page, against a scripted model and a small shop
 * server that records what it is asked. Both servers start once for all tests, so `shop.isMended`,
 * `shop.delayMs` and `shop.heard` carry over from one test to the next. `openShop` loads the
 * documents, hands the model its replies and returns the helpers with which a test talks, presses
 * and waits. Two tests share an application; the last one opens its own, because it kills it
 * halfway.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { hasMariaDb, startMariaDb } from '../src/host/database/test/maria-db-server'
import { openApp } from './app'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { connectModel, type ModelReply, startModel } from './servers/model'
import { orderPlan, shopDocument, shopPassword, shopToken, startShop } from './servers/shop'
import { sharedApp } from './shared-app'

let model: Awaited<ReturnType<typeof startModel>>
let shop: Awaited<ReturnType<typeof startShop>>
beforeAll(async () => {
  model = await startModel()
  shop = await startShop()
})
afterAll(() => {
  model.close()
  shop.close()
})

/** A reply that offers to plan a test. */
const offer = (...cards: object[]): string =>
  JSON.stringify({
    message: 'I can test that.',
    cards: [
      ...cards,
      { type: 'action', title: 'Test', actions: [{ label: 'Plan it', action: 'scenario.plan' }] },
    ],
  })

/** Opens the shop beside a conversation with the scripted model. */
async function openShop(page: Page, ...script: ModelReply[]) {
  const store = await documentStoreOf(page)
  // The same text goes in under two names. The last test switches between the two documents, and
  // the first compares every stored value with this single text.
  await store.call('importText', 'other.yaml', shopDocument)
  await store.call('importText', 'shop.yaml', shopDocument)
  await connectModel(page, model, ...script)
  const named = (name: string) => page.locator(`::-p-aria([name="${name}"])`)
  return {
    store,
    named,
    shown: (text: string) => page.waitForSelector(`::-p-text(${text})`),
    async say(text: string) {
      await page.locator('.kr-composer textarea').fill(text)
      await page.keyboard.press('Enter')
    },
    /** Presses the newest button with this text, as soon as it can be pressed. */
    async press(text: string) {
      // `findLast` gives undefined while no enabled button has exactly this text, which keeps
      // `waitForFunction` polling. The first button found ends the wait and comes back as a handle
      // to click.
      const button = await page.waitForFunction(
        (wanted) => {
          const buttons = [...document.querySelectorAll<HTMLButtonElement>('.kr-card button:enabled')]
          return buttons.findLast(({ textContent }) => textContent === wanted)
        },
        {},
        text,
      )
      await (button as ElementHandle<HTMLButtonElement>).click()
    },
    // The locator waits for the host field to appear, so this may directly follow the press that
    // starts a run.
    async sendTo(address: string) {
      await named('Base URL for this run').fill(address)
      await page.keyboard.press('Enter')
    },
  }
}

describe('in one application', () => {
  const app = sharedApp('/spec')

  test('a plan is made, changed, filled in and run; its failure is explained, and after the mend it passes', async () => {
    const { page } = app
    // One reply for each time the model is asked, in this order: the offer, the first plan, the
    // plan after Refine, and the explanation of the failure.
    const { store, named, shown, say, press, sendTo } = await openShop(
      page,
      offer(),
      JSON.stringify(orderPlan('tea')),
      JSON.stringify(orderPlan('coffee')),
      JSON.stringify({ message: 'The shop lacks a column.', cards: [] }),
    )
    await say('Test that a customer can order')
    await press('Plan it')
    await press('Refine')
    await say('Order coffee instead')
    await shown('I updated the scenario in place')
    await named('Email').fill('ana@example.com')
    await named('Password').fill(shopPassword)
    await press('Save test data')
    await press('Run scenario')
    await shown('Choose a host for this run')
    expect(await findings(page)).toEqual([])
    // The two extra slashes must not reach the shop: the paths heard below still begin with a
    // plain `/v1`.
    await sendTo(`${shop.address}//`)
    await shown('Scenario finished with failed steps')
    // `splice(0)` returns what was heard and empties the record in one go.
    expect(shop.heard.splice(0)).toEqual(['POST /v1/login ana@example.com', 'POST /v1/orders coffee'])

    await press('Open report')
    await page.waitForSelector('.kr-report-step pre ::-p-text(No column)')
    expect(await findings(page)).toEqual([])
    await press('Debug failure')
    await shown('The shop lacks a column.')
    // The explanation itself is scripted, so only the request can show that the error from the
    // report was handed to the model.
    expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('No column')

    shop.isMended = true
    await press('Run again')
    await shown('Choose a host for this run')
    // No address is typed this time. Enter alone has to start the run, so the form must already
    // hold a usable host.
    await page.keyboard.press('Enter')
    await shown('Scenario passed')

    const readStored = () => page.evaluate(async () => JSON.stringify(await window.chatSessionsApi!.read()))
    // The card can show its result before the session is stored. Waiting for that result here
    // makes sure that the search for secrets looks at the finished run and not at an earlier
    // state.
    await expect.poll(readStored).toContain('Scenario passed')
    const stored = await readStored()
    for (const secret of [shopPassword, shopToken]) {
      expect(stored).not.toContain(secret)
      expect(JSON.stringify(model.requests)).not.toContain(secret)
    }
    // Every document has to equal the imported text; an edit made by planning or running would add
    // a second value to the set.
    const { documents } = await store.state()
    expect(new Set(documents.map(({ value }) => value))).toEqual(new Set([shopDocument]))
  })

  test.skipIf(!hasMariaDb)(
    'test data is typed, uploaded and read from a database, and a plan runs with it',
    async () => {
      const database = await startMariaDb(
        `CREATE DATABASE shop; USE shop; CREATE TABLE customers (email VARCHAR(80), password VARCHAR(80), age INT);
       INSERT INTO customers VALUES ('eve@example.com', '${shopPassword}', 31), ('max@example.com', '${shopPassword}', NULL)`,
      )
      onTestFinished(() => database.stop())
      const { page, home } = app
      // Set here as well, so that this test does not depend on the one before having run.
      shop.isMended = true
      const rows = [{ email: 'a@example.com', age: 7 }, { email: 'b@example.com' }]
      const columns = [{ key: 'email' }, { key: 'age' }]
      const { named, shown, say, press, sendTo } = await openShop(
        page,
        offer({
          type: 'data-table',
          ref: 'GET /customers',
          columns,
          rows: [rows[0], { ...rows[1], age: null }],
        }),
        JSON.stringify({ ...orderPlan('tea'), data: 'table 1' }),
      )
      // The function runs inside the page and cannot see `database`, so the port is passed in as
      // an argument.
      await page.evaluate(async (port) => {
        const place = { dialect: 'mysql' as const, host: '127.0.0.1', port, user: 'root', database: 'shop' }
        await window.databaseApi!.saveProfile({
          id: '',
          name: 'Shop',
          password: '',
          ...place,
        })
      }, database.port)
      // A field without a value is read by its placeholder, which is how the null age of the
      // second row comes out as `NULL` and can be told from an empty field.
      const cells = () =>
        page.$$eval('.kr-data-table input', (all) =>
          all.map(({ value, placeholder }) => value || placeholder),
        )

      await say('Give me customers')
      await named('email row 1').click()
      await page.keyboard.press('End')
      await page.keyboard.type('!')
      await expect.poll(cells).toEqual(['a@example.com!', '7', 'b@example.com', 'NULL'])

      const file = join(home, 'customers.csv')
      // One column and one row: the file has to replace the table as a whole, so four cells become
      // one.
      writeFileSync(file, 'E-mail\r\nc@example.com\r\n')
      const chooser = (await page.$('.kr-card input[type="file"]')) as ElementHandle<HTMLInputElement>
      await chooser.uploadFile(file)
      await expect.poll(cells).toEqual(['c@example.com'])

      await press('Pull from database')
      await press('Run SELECT')
      await shown('Pulled 2 rows')
      expect((await cells()).at(-1)).toBe('NULL')
      await press('Plan it')
      await shown('the whole flow runs once per row')
      // The rows just pulled contain the password. The model is told of the table in order to
      // plan, but that value must stay out of the request.
      expect(JSON.stringify(model.requests.at(-1)!.body.messages)).not.toContain(shopPassword)
      // Emptied so that the logins counted below are those of this run alone: one for each row, in
      // the order of the rows.
      shop.heard.length = 0
      await press('Run scenario')
      await sendTo(shop.address)
      await shown('Scenario passed')
      expect(shop.heard.filter((request) => request.includes('login'))).toEqual([
        'POST /v1/login eve@example.com',
        'POST /v1/login max@example.com',
      ])
    },
  )
})

test('a run goes on while another document is shown, and one that ended with the program says so', async () => {
  const first = await openApp()
  await first.page.evaluate(() => {
    location.hash = '#/spec'
  })
  shop.isMended = true
  // Slow enough that the other document can be selected while the run is still under way.
  shop.delayMs = 300
  const plan = orderPlan('tea')
  // With its variables in the plan, the scenario can run without a form being filled in first.
  Object.assign(plan, { variables: { email: 'ana@example.com', password: shopPassword } })
  const { store, shown, say, press, sendTo } = await openShop(first.page, offer(), JSON.stringify(plan))
  await say('Test that a customer can order')
  await press('Plan it')
  await press('Run scenario')
  await sendTo(shop.address)
  await shown('Running scenario…')
  const idOf = async (name: string) =>
    (await store.state()).documents.find((document) => document.name === name)!.id
  await store.call('select', await idOf('other.yaml'))
  // This request arrives while `other.yaml` is on the screen, so the run has not stopped with the
  // view it was started from.
  await expect.poll(() => shop.heard.at(-1)).toBe('GET /v1/orders/7')
  await store.call('select', await idOf('shop.yaml'))
  await shown('Scenario passed')

  // One typed space changes the document after the plan was made, and from then on the button
  // reads "Run anyway".
  await store.type(await idOf('shop.yaml'), ' ')
  // A minute for an answer: the second run cannot finish before the program is killed.
  shop.delayMs = 60_000
  await press('Run anyway')
  await sendTo(shop.address)
  await shown('Running scenario…')
  // The running state must be stored before the kill, or the next start would find nothing to put
  // right.
  await expect
    .poll(() => first.page.evaluate(async () => JSON.stringify(await window.chatSessionsApi!.read())))
    .toContain('"phase":"running"')
  await first.kill()

  // The same home folder brings back the stored conversation, whose run must now read as
  // cancelled.
  const { page, quit } = await openApp({ home: first.home })
  await page.waitForSelector('::-p-text(Scenario: cancelled)')
  expect(await page.$$('[data-status="running"]')).toEqual([])
  await quit()
})
