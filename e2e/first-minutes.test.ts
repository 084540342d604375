/*
 * Walks through what people do first with an API document: read it, send requests, mock it, edit
 * it, design a new one, save and restart. Most tests import the text of `shopAt` through the
 * document store and then use clicks and keys only. The port given to `shopAt` is that of the
 * local server from `startShop` where a request has to reach it, and a fixed number elsewhere.
 * `goTo` changes screens within the loaded page, so requests and tokens entered on one screen can
 * be checked on another. One test opens apps of its own, because it has to quit and start again.
 */
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { openApp } from './app'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/docs')

const shopAt = (port: number) => `openapi: 3.1.0
info: {title: Ticket shop, version: '1'}
servers: [{url: 'http://127.0.0.1:${port}'}]
security: [{key: []}]
paths:
  /events:
    get:
      summary: List events
      responses: {'200': {description: All, content: {application/json: {example: {from: mock-server}}}}}
  /orders:
    post:
      summary: Order tickets
      requestBody: {content: {application/json: {schema: {properties: {seats: {type: integer, example: 2}}}}}}
      responses: {'200': {description: Ordered}}
components: {securitySchemes: {key: {type: http, scheme: bearer}}}
`

/**
 * Returns a locator, which looks for the element only when `click` or `fill` is called on it, and
 * waits for it then. `shown` below starts to wait at once.
 */
const named = (page: Page, name: string, role = 'button') =>
  page.locator(`::-p-aria([name="${name}"][role="${role}"])`)
const shown = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true })

async function goTo(page: Page, path: string) {
  // Setting only the hash does not load the page again, so the state the app holds in memory
  // survives the change of screen.
  await page.evaluate((hash) => {
    location.hash = hash
  }, `#${path}`)
}

/** Answers those who know its token, and tells what they have sent. */
async function startShop(): Promise<{ port: number; close: () => void }> {
  // The answer repeats the path and the body without white space, so a test can tell what arrived
  // however the JSON was laid out: `/orders` with two seats gives `welcome:/orders:{"seats":2}`.
  // Without the exact header `Bearer sesame` it is a 401.
  const server = createServer((request, response) => {
    const isKnown = request.headers.authorization === 'Bearer sesame'
    let body = ''
    request.on('data', (data) => (body += data))
    request.on('end', () => {
      const welcome = `welcome:${request.url}:${body.replace(/\s/g, '')}`
      // As the document says.
      const isJson = isKnown && request.url === '/events'
      response.writeHead(isKnown ? 200 : 401, { 'content-type': isJson ? 'application/json' : 'text/plain' })
      response.end(isJson ? JSON.stringify(welcome) : isKnown ? welcome : 'who are you')
    })
  })
  // Port 0 lets the system pick a free one. It is known only once the server listens, hence the
  // wait before `address()` is read.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return { port: (server.address() as AddressInfo).port, close: () => server.close() }
}

test('what is read is tested in one step, with its example, and signed in once for all endpoints', async () => {
  const server = await startShop()
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shopAt(server.port))

  await page.locator('[data-op-section="post:/orders"] ::-p-text(Open in Test)').click()
  await named(page, 'Send').click()
  await shown(page, '401 Unauthorized')
  await named(page, 'Token', 'textbox').fill('sesame')
  // Enter in the token field sends the request again; Send is not pressed a second time.
  await page.keyboard.press('Enter')
  await shown(page, 'welcome:/orders:{"seats":2}')
  // The field goes when it is left, and yet the click that leaves it reaches what it was meant for.
  await named(page, 'Headers', 'tab').click()
  await page.waitForSelector('[role="tab"][aria-selected="true"]::-p-text(Headers)')

  await page.locator('.kr-explorer ::-p-text(List events)').click()
  await shown(page, 'Query parameters')
  // No token is entered for this endpoint. The welcome below can only come if the one given for
  // `/orders` is used here too, as both fall under the same `key` scheme.
  await named(page, 'Send').click()
  await shown(page, 'welcome:/events')
  await goTo(page, '/docs')
  await page.waitForSelector('::-p-aria([name="GET List events"][role="treeitem"])')
  server.close()
})

test('a test that was refused leads to where the token is asked for, and has it when it runs again', async () => {
  const server = await startShop()
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shopAt(server.port))
  await goTo(page, '/spec')

  await page.locator('.kr-chat-messages ::-p-text(List events)').click()
  // What a click has made comes into view.
  const run = await page.waitForSelector('::-p-aria([name="Run scenario"][role="button"])')
  // The handle exists before scrolling has ended, so its position is polled rather than checked
  // once.
  await expect.poll(() => run!.isIntersectingViewport()).toBe(true)
  await run!.click()
  await named(page, 'Run tests').click()
  // Without an AI model nothing went wrong when it is not asked.
  await named(page, 'Debug failure').click()
  await shown(page, 'Everything else works without one.')
  await page.keyboard.press('Escape')
  await page.waitForSelector('[role="dialog"]', { hidden: true })
  expect(await page.$('.kr-chat-progress[data-failed]')).toBeNull()
  await page.locator('.kr-chat-messages ::-p-text(Open in Test)').click()
  // The token is filled in but not sent, and the screen is left right away. The rerun must find it
  // all the same.
  await named(page, 'Token', 'textbox').fill('sesame')
  await goTo(page, '/spec')
  await named(page, 'Rerun').click()
  await named(page, 'Run tests').click()
  await shown(page, '100%')
  // The token was used for the run, but must not show up in the text of the conversation.
  expect(await page.$eval('.kr-chat-messages', (messages) => messages.textContent)).not.toContain('sesame')
  server.close()
})

test('whoever has no AI model adds an endpoint by hand, and saves the document as a file', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shopAt(1))
  await goTo(page, '/spec')
  await page.locator('.kr-capability ::-p-text(Extend or refine the API)').click()
  // Enter goes to whatever has the focus, so the test waits until the button for a new endpoint
  // has it.
  await page.waitForSelector('.kr-explorer-new:focus')
  await page.keyboard.press('Enter')
  await named(page, 'Operation name', 'textbox').fill('List halls')
  await named(page, 'Path', 'textbox').fill('/halls')
  await page.keyboard.press('Enter')
  await shown(page, 'List halls')

  await page.keyboard.down('Control')
  await page.keyboard.press('s')
  await page.keyboard.up('Control')
  // A whole path is typed in place of a bare name, which puts the file into the home folder of
  // this app.
  await named(page, 'File name', 'textbox').fill(join(app.home, 'shop.yaml'))
  await page.keyboard.press('Enter')
  await shown(page, 'Saved shop.yaml')
  expect(readFileSync(join(app.home, 'shop.yaml'), 'utf8')).toContain('/halls')
})

test('from its documentation an endpoint is written in its source, and the keyboard finds the way out', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shopAt(1))
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)

  await page.locator('[data-op-section="post:/orders"] ::-p-text(Edit source)').click()
  await expect.poll(focused).toBe('Code editor')
  await page.waitForSelector('.active-line-number ::-p-text(11)')
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  // The text is typed without indentation. The new line has to get it from the editor, or the
  // description would not become part of the `post` operation.
  await page.keyboard.type('description: For one evening')
  // The first may only close suggestions.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Tab')
  await expect.poll(focused).not.toBe('Code editor')
  await goTo(page, '/docs')
  // Nothing was saved in between: the documentation must already show what the editor holds.
  await page.waitForSelector('[data-op-section="post:/orders"] ::-p-text(For one evening)')
})

test('the environment of a mock server follows its port, and whoever finds it stopped can start it', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shopAt(9))
  await goTo(page, '/mock')
  await named(page, 'Start mock').click()
  await named(page, 'Add to environment').click()
  await named(page, 'Stop').click()
  await shown(page, 'No mock servers running.')
  await goTo(page, '/test')
  await page.locator('.kr-explorer ::-p-text(List events)').click()
  await page.locator('button[aria-label^="Environments"]').click()
  await page.locator('::-p-text(Mock · shop.yaml)').click()
  await named(page, 'Send').click()
  // Send is not pressed again after this. Starting the server has to bring the answer of the
  // waiting request as well.
  await named(page, 'Start mock server').click()
  await shown(page, 'mock-server')
})

test('a route of a mock server is tested there, and the endpoints of other documents are not', async () => {
  const server = await startShop()
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shopAt(9))
  await goTo(page, '/mock')
  await named(page, 'Start mock').click()
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)
  // The second time the request is open already, and has been sent elsewhere.
  for (const elsewhere of [`http://127.0.0.1:${server.port}/events`, '']) {
    await page.locator('.kr-mock-route:has([title="/events"]) [aria-label="Open in Test"]').click()
    await expect.poll(focused).toBe('Request URL')
    await page.keyboard.press('Enter')
    // Only the mock answers with this text, while the local shop server replies 401 as long as no
    // token is given. That tells in both rounds where the request went.
    await shown(page, 'mock-server')
    if (!elsewhere) break
    // Selecting everything first makes the typed URL replace the one of the mock.
    await page.keyboard.down('Control')
    await page.keyboard.press('a')
    await page.keyboard.up('Control')
    await page.keyboard.type(elsewhere)
    await page.keyboard.press('Enter')
    await shown(page, '401 Unauthorized')
    await goTo(page, '/mock')
  }

  // This document has the same paths as the mocked one, but names the shop server. The 401 below
  // shows that its request went there and not to the running mock.
  await documents.call('importText', 'theatre.yaml', shopAt(server.port))
  await page.locator('.kr-explorer ::-p-text(List events)').click()
  await named(page, 'Send').click()
  await shown(page, '401 Unauthorized')
  server.close()
})

test('a document that was never saved can be taken back, and all keep their order after a restart', async () => {
  // An app of its own is needed here: it is quit halfway and opened again on the same home folder.
  const first = await openApp()
  await goTo(first.page, '/spec')
  const names = ['zebra.yaml', 'ant.yaml', 'mole.yaml']
  const documents = await documentStoreOf(first.page)
  for (const name of names) await documents.call('importText', name, shopAt(9))
  // Takes the first file name out of each row's text. A row without one gives null, which becomes
  // an empty list and drops out.
  const listed = (page: Page) =>
    page.$$eval('.kr-list-main', (rows) => rows.flatMap((row) => row.textContent!.match(/\w+\.yaml/) ?? []))

  const row = await first.page.waitForSelector('.kr-list-main ::-p-text(ant.yaml)')
  await row!.click({ button: 'right' })
  await named(first.page, 'Remove', 'menuitem').click()
  await shown(first.page, 'was never saved as a file')
  await named(first.page, 'Remove').click()
  await expect.poll(() => listed(first.page)).not.toContain('ant.yaml')
  await named(first.page, 'Undo').click()
  await expect.poll(() => listed(first.page)).toHaveLength(3)
  // The order is read from the screen rather than taken from `names`, so the test asks only that a
  // restart keeps it, whatever it is.
  const order = await listed(first.page)
  await documents.rest()
  await first.quit()

  const second = await openApp({ home: first.home })
  await second.page.waitForSelector('.kr-list-main')
  await expect.poll(() => listed(second.page)).toEqual(order)
  await second.quit()
})

test('whoever knows no YAML designs a first endpoint, what it takes, and where it is', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  await documents.call('create', 'Library')
  await goTo(page, '/spec')
  await page.locator('.kr-capability ::-p-text(Design your first endpoint)').click()
  await named(page, 'Operation name', 'textbox').fill('Add a book')
  await page.select('.kr-add-request select', 'post')
  await named(page, 'Path', 'textbox').fill('/books')
  const bodies = await page.waitForSelector('.kr-add-request-bodies select')
  // `+` is the value of the entry that creates a schema instead of choosing one, which is why a
  // name field has the focus next.
  await bodies!.select('+')
  // The keyboard is where its name belongs.
  await page.waitForSelector('[aria-label="New schema"]:focus')
  await page.keyboard.type('Book')
  await page.keyboard.press('Enter')
  await page.locator('.kr-document-schemas ::-p-text(Add field)').click()
  await page.waitForSelector('[aria-label="Field name"]:focus')
  await page.keyboard.type('isbn')
  await page.keyboard.press('Enter')
  await page.locator('[role="dialog"]:has(.kr-document-schemas) [aria-label="Close"]').click()
  // The handle was taken before the schema existed. The same select must now have the new schema
  // chosen, without anyone picking it.
  await expect.poll(() => bodies!.evaluate((select) => (select as HTMLSelectElement).value)).toBe('Book')
  await named(page, 'Save to specification').click()

  await named(page, 'Servers').click()
  await named(page, 'Base URL', 'textbox').fill('https://library.example/v1')
  await page.keyboard.press('Enter')
  await shown(page, 'https://library.example/v1/books')
  await page.keyboard.press('Escape')
  await named(page, 'Edit operation').click()
  await named(page, 'Operation name', 'textbox').fill('Add one book')
  await page.keyboard.press('Enter')
  await shown(page, 'Add one book')
  await named(page, 'Open in Test').click()
  // The test never types this number. The request with the body `Book`, whose one field is `isbn`,
  // is expected to open with it filled in.
  await shown(page, '9780306406157')
})

test('a key saves the request in front after a visit elsewhere, and says so where it has nothing to do', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  const press = async (key: 's' | 'w') => {
    await page.keyboard.down('Control')
    await page.keyboard.press(key)
    await page.keyboard.up('Control')
  }
  const ids: string[] = []
  for (const name of ['one.yaml', 'two.yaml']) {
    const imported = await documents.call('importText', name, shopAt(9))
    // Only a successful import carries an id, so the result has to be narrowed before it is read.
    if (imported.ok) ids.push(imported.documentId)
  }
  await goTo(page, '/test')
  // The order is one, two and one again. The last round returns to a document whose request was
  // already opened and saved.
  for (const id of [...ids, ids[0]!]) {
    await documents.call('select', id)
    await page.locator('.kr-explorer ::-p-text(List events)').click()
    await page.locator('[aria-label="Request URL"]').click()
    await page.keyboard.press('End')
    // Adding to the URL gives each round a change to save.
    await page.keyboard.type('?again')
    await press('s')
    await shown(page, 'Request saved in Korrindal')
    await page.locator('[data-scope="toast"] [aria-label="Close"]').click()
    // The old message has to be gone, or the next round would find it and pass before its own
    // save.
    await page.waitForSelector('[data-scope="toast"][data-part="root"]', { hidden: true })
  }
  // The first press closes the request in front; the second finds none left and has to say so.
  await press('w')
  await press('w')
  await shown(page, 'No request is open here.')
})
