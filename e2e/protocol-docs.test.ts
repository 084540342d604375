/*
 * Edits the documentation of operations in a dialog and compares the complete text of the document
 * afterwards, so that comments, quotes and layout count as much as the new field. Documents are
 * written into the app's home and opened through the document store. Saving the dialog changes the
 * document inside the app, and only the keyboard shortcut for saving brings it to disk. The
 * helpers type into whatever has the focus, so their order matters.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { requestAction } from './request-action'
import { sharedApp } from './shared-app'

const app = sharedApp('/docs')

/**
 * Mixes flow and block style, comments and big integers, much of which would be lost if an edit
 * parsed the file and printed it anew. For instance, 9007199254740993 is 2^53 + 1 and would come
 * back from a JavaScript number as 9007199254740992.
 */
const live = `# The zoo's live interfaces.
openapi: 3.2.0
info: { title: "Zoo", version: '1' }   # shown in the header
paths:
  /visits:
    # Visitors hear of every animal.
    get:
      summary: Visits
      x-websocket:
        url: wss://zoo.example/visits
        headers: { Authorization: "{{token}}" }
        messages:
          - { id: hello, name: Hello, body: '{"id": 9007199254740993}' }   # greets
  /orders:
    post:
      summary: Orders
      x-grpc:
        service: zoo.Orders
        messages: []
        requestSchema:
          type: object
          properties:
            id: { type: integer, maximum: 9223372036854775807 } # of the order
  /graph:
    post:
      summary: Graph
      x-graphql:
        query: |
          query Animal($id: ID!) { animal(id: $id) { name } }
        variablesSchema: { type: object, properties: { id: { type: string } } }
  /tools:
    post:
      summary: Tools
      x-mcp: { transport: stdio, command: zoo, env: { ZOO_TOKEN: s-3cret } } # asks for a token
  /agent:
    post:
      summary: Agent
      x-a2a: { endpoint: https://zoo.example, method: SendMessage }
  /news:
    get:
      summary: News
      responses: { 200: { description: Events, content: { text/event-stream: {} } } }
`

const dialog = '.kr-protocol-docs'
/**
 * Takes the whole label and looks inside the dialog only, so a button of the same name on the page
 * behind it is not hit.
 */
const press = (text: string) =>
  app.page.locator(`::-p-xpath(//*[@role="dialog"]//button[normalize-space()="${text}"])`).click()

async function openInTest(name: string) {
  const { page } = app
  await page.goto(`${new URL(page.url()).origin}/#/test`)
  // Compares just the end of the label, so anything that stands before the name in it does not
  // matter.
  const entry = `.kr-tool-drawer [role=treeitem][aria-label$="${name}"]`
  await page.waitForSelector(entry)
  // In one go: the tree draws itself anew while it learns of its document.
  await page.$eval(entry, (item) => (item as HTMLElement).click())
}

async function save() {
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press('s')
  await app.page.keyboard.up('Control')
}

async function edit(summary: string) {
  await app.page.locator(`[role=treeitem][aria-label$="${summary}"]`).click()
  // The button has the same label in each section, so it is sought in the section whose heading is
  // exactly this summary.
  await app.page
    .locator(
      `::-p-xpath(//*[@data-op-section][.//h2[normalize-space()="${summary}"]]//button[normalize-space()="Edit documentation"])`,
    )
    .click()
  // Callers start typing right away, so the dialog has to be there before this returns.
  await app.page.waitForSelector(dialog)
}

async function addField(name: string) {
  await press('Add field')
  // No input is chosen here: the name lands in the new field only because that field takes the
  // focus.
  await app.page.keyboard.type(name)
}

async function openLive(): Promise<string> {
  const path = join(app.home, 'live.yaml')
  writeFileSync(path, live)
  await (await documentStoreOf(app.page)).call('openPaths', [path])
  return path
}

test('what is said about an operation goes into its place in the file, whatever it speaks', async () => {
  const path = await openLive()
  for (const name of ['Visits', 'Orders', 'Graph', 'Tools', 'Agent', 'News']) {
    await edit(name)
    // The summary has the focus when the dialog opens, and its text is selected. `End` drops the
    // selection, so `Visits` becomes `Visits!`; without it the typing would replace the word, as
    // `Mine` does in the next test.
    await app.page.keyboard.press('End')
    await app.page.keyboard.type('!')
    // The events of this operation are what the server sends, so the field has to go to the
    // response and not to the request.
    if (name === 'News') await press('Response / server message fields')
    // This choice changes more than a number: the expected text below also has another method name
    // and a binding.
    if (name === 'Agent') await app.page.select(`${dialog} select`, '0.3')
    await addField('note')
    await press('Save')
    // The next round clicks in the page, which must not happen while the old dialog still covers
    // it.
    await app.page.waitForSelector(dialog, { hidden: true })
  }
  await save()
  // Applied one after the other to the starting text. The pattern with the `g` flag marks all six
  // summaries; each plain string replaces its first occurrence only. The last one leaves out a
  // closing brace, because the one of the empty map `{}` is still there to end it.
  const changes = [
    [/(summary: \w+)/g, '$1!'],
    [`4740993}'`, `4740993}', requestSchema: { type: object, properties: { note: { type: string } } }`],
    ['# of the order', '# of the order\n            note:\n              type: string'],
    ['{ id: { type: string } }', '{ id: { type: string }, note: { type: string } }'],
    ['s-3cret }', 's-3cret }, argumentsSchema: { type: object, properties: { note: { type: string } } }'],
    [
      'SendMessage',
      'message/send, version: "0.3", binding: JSONRPC, requestSchema: { type: object, properties: { note: { type: string } } }',
    ],
    ['stream: {', 'stream: { itemSchema: { type: object, properties: { note: { type: string } } } '],
  ] as const
  const expected = changes.reduce((text, [before, after]) => text.replace(before, after), live)
  // The shortcut returns before the file is written, so the file is read until it matches.
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(expected)
})

test('an operation that changes meanwhile is not overwritten, and what was typed stays', async () => {
  await openLive()
  await edit('Tools')
  await app.page.keyboard.type('Mine')
  const store = await documentStoreOf(app.page)
  const { documents, activeId } = await store.state()
  // Changes the very operation that is open in the dialog, through the store and without touching
  // the dialog.
  const theirs = documents[0]!.value.replace('summary: Tools', 'summary: Theirs')
  await store.call('update', activeId!, theirs)
  await press('Save')
  const alert = await app.page.waitForSelector(`${dialog} [role=alert]`)
  expect(await alert!.evaluate((node) => node.textContent)).toMatch('This operation changed while you')
  expect(await app.page.$eval(`${dialog} input`, (input) => input.value)).toBe('Mine')
  // The refused save must leave the other change exactly as it was.
  expect((await store.state()).documents[0]!.value).toBe(theirs)
})

test('from beside a request, only what was described goes into the file, in the terms of its version', async () => {
  const { page, home } = app
  const path = join(home, 'prices.yaml')
  const prices = `openapi: 3.0.3
info: { title: Shop, version: '1' }
paths:
  /prices:
    get:
      operationId: prices
      responses: { 200: { description: ok, content: { text/event-stream; charset=utf-8: { schema: { type: object, properties: { price: {} } } } } } }
`
  writeFileSync(path, prices)
  await (await documentStoreOf(page)).call('openPaths', [path])
  await openInTest('prices')
  await requestAction(page, 'Edit documentation')
  await press('Response / server message fields')
  await addField('at')
  await press('Save')
  await page.waitForSelector(dialog, { hidden: true })
  // The dialog has been saved, yet the file still has its old text until the document itself is
  // saved.
  expect(readFileSync(path, 'utf8')).toBe(prices)
  await save()
  // In this 3.0.3 document the field joins the plain `schema`, whereas the 3.2.0 document above
  // gets an `itemSchema`. The charset in the media type does not keep the stream from being
  // recognized.
  const expected = prices.replace('price: {}', 'price: {}, at: { type: string }')
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(expected)
})

test('what was tried in a request stays there when its documentation is edited beside it', async () => {
  const { page, home } = app
  const path = join(home, 'visits.yaml')
  const visits = `openapi: 3.0.3
info: { title: Zoo, version: '1' }
paths:
  /visits: { get: { summary: Visits, x-websocket: { url: wss://zoo.example/visits, messages: [{ body: Hi }] } } }
`
  writeFileSync(path, visits)
  await (await documentStoreOf(page)).call('openPaths', [path])
  await openInTest('Visits')
  // Three clicks select the whole address, so the typing replaces it.
  await page.locator('.kr-tool-drawer .kr-request-url').click({ count: 3 })
  await page.keyboard.type('wss://staging.example/visits?token=s-3cret')
  await requestAction(page, 'Edit documentation')
  await page.waitForSelector(dialog)
  await addField('note')
  await press('Save')
  await page.waitForSelector(dialog, { hidden: true })
  const { documents } = await (await documentStoreOf(page)).state()
  const described = 'body: Hi, requestSchema: { type: object, properties: { note: { type: string } } }'
  // Comparing the entire text shows that neither the address being tried nor its token has slipped
  // in with the described field.
  expect(documents[0]!.value).toBe(visits.replace('body: Hi', described))
  expect(await page.$eval('.kr-tool-drawer .kr-request-url', (address) => address.textContent)).toContain(
    'wss://staging.example',
  )
})
