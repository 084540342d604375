/*
 * Sends requests from the page to a small local HTTP server and checks what arrives there, what
 * the page shows and what is written to the user's files. The server notes each request in one
 * list that is shared by the tests and never emptied, so they look at its last entry or count from
 * a length they remembered. Most tests open a YAML file from the app's home, pick an operation in
 * the tree, change its address and send it. Those about the specification compare the whole text
 * before and after, since an edit must leave the rest as it was.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { requestAction } from './request-action'
import { startAgent } from './servers/a2a'
import { sharedApp } from './shared-app'

const app = sharedApp('/test')
const asked: string[] = []
let server: Server
beforeAll(async () => {
  server = createServer(({ method, url = '' }, response) => {
    // Noted on arrival, before the answer is due, so a test can see a slow request while it is
    // still on its way.
    asked.push(`${method} ${url}`)
    response.setHeader('content-type', 'application/json')
    // The address chooses the answer: one with "made" gets a 201, one with "slow" waits two
    // seconds, and others get a 200 at once.
    if (url.includes('made')) response.statusCode = 201
    setTimeout(() => response.end('{"answer":"true-server"}'), url.includes('slow') ? 2000 : 0)
  })
  // Port 0 lets the system choose a free one. It is known only once the server listens, so the
  // tests read it from address() later.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
})
// close() alone stops new connections but may wait for open ones, such as that of a slow answer.
afterAll(() => void server.close().closeAllConnections())

/** A document of the user's own, with a comment that no edit may take. */
async function openShop(name = 'shop.yaml'): Promise<string> {
  const path = join(app.home, name)
  const { port } = server.address() as AddressInfo
  const operation = (name: string) => `
    get:
      tags: [Pets]
      summary: ${name} # ours
      responses: { "200": { description: Fine } }`
  writeFileSync(
    path,
    `openapi: 3.1.0
info: { title: Shop, version: "1" } # of the pets
servers: [{ url: "http://127.0.0.1:${port}/v1" }, { url: "http://127.0.0.1:${port}/v2" }]
paths:
  /one:${operation('First')}
  /two:${operation('Second')}
  /three:${operation('Third')}
`,
  )
  const documents = await documentStoreOf(app.page)
  await documents.call('openPaths', [path])
  // The operations carry this tag, and the tests click their rows next, so the group is clicked
  // first.
  await row('Pets')
  return path
}

const row = (name: string) => app.page.locator(`[role=treeitem] ::-p-text(${name})`).click()
const button = (name: string) => app.page.locator(`::-p-aria([name="${name}"][role="button"])`).click()
const shows = (text: string) => app.page.waitForSelector(`::-p-text(${text})`)
const tabs = () => app.page.$$eval('.kr-debug-tab', (all) => all.map((tab) => tab.textContent))
/** Waits until the edited request can be sent: one at a time is on its way. */
const canSend = () => app.page.waitForSelector('[aria-label="Save request"]:enabled')
/**
 * Adds to the address and keeps what is there: End puts the caret behind it, so "?page=2" turns
 * the path /two into /two?page=2.
 */
async function typeAddress(text: string) {
  await app.page.locator('::-p-aria([name="Request URL"])').click()
  await app.page.keyboard.press('End')
  await app.page.keyboard.type(text, { delay: 20 })
}

/**
 * Opens a request that belongs to no document. Selecting everything first makes the typed address
 * replace whatever the field begins with.
 */
async function beginRequest(address: string) {
  await button('New quick request')
  await app.page.locator('[role=menuitem]::-p-text(HTTP)').click()
  await app.page.locator('::-p-aria([name="Request URL"])').click()
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press('a')
  await app.page.keyboard.up('Control')
  await app.page.keyboard.type(address, { delay: 5 })
}

test('three clicks lead from a document to an answer of its API; the next one takes two keys', async () => {
  await openShop()
  await row('Second')
  await button('Send')
  await shows('true-server')
  // The document names two servers, and the first one is used until somebody types another.
  expect(asked.at(-1)).toBe('GET /v1/two')

  await typeAddress('?page=2')
  await canSend()
  await app.page.keyboard.press('Enter')
  await expect.poll(() => asked.at(-1)).toBe('GET /v1/two?page=2')
  await canSend()
  // The caret is still behind the 2 after the answer, so one key makes it 23 and Control with
  // Enter sends it. Sending must therefore leave the focus in the address.
  await app.page.keyboard.type('3')
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press('Enter')
  await app.page.keyboard.up('Control')
  await expect.poll(() => asked.at(-1)).toBe('GET /v1/two?page=23')
})

test('an impatient second click calls nothing back and sends nothing twice; Stop stands elsewhere', async () => {
  await openShop()
  await row('Third')
  await typeAddress('?slow=1')
  // The point is measured once, so later clicks hit the same place even if the button there has
  // changed or moved.
  const { x, y } = (await (await app.page.waitForSelector('.kr-request-send'))!.clickablePoint())!
  const before = asked.length
  // The clicks fall at about 0, 100, 500 and 900 milliseconds, all within the two seconds that the
  // answer takes. If Stop appeared under the pointer, one of them would call the request back.
  for (const pause of [100, 400, 400, 0]) {
    await app.page.mouse.click(x, y)
    await new Promise((done) => setTimeout(done, pause))
  }
  await app.page.waitForSelector('::-p-aria([name="Stop"][role="button"])')
  await shows('true-server')
  // Counted from the length before the first click, so a second request would show up here as well
  // as a wrong one.
  expect(asked.slice(before)).toEqual(['GET /v1/three?slow=1'])

  await canSend()
  await button('Send')
  await button('Stop')
  // Stop goes away with the request that it ended. The focus has to move to Send, or somebody
  // using the keyboard would lose their place.
  expect(await app.page.evaluate(() => document.activeElement?.textContent)).toBe('Send')
})

test('an address on another server stays there, also after a restart', async () => {
  await openShop()
  await row('Second')
  await app.page.locator('::-p-aria([name="Request URL"])').click()
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press('a')
  await app.page.keyboard.up('Control')
  const { port } = server.address() as AddressInfo
  await app.page.keyboard.type(`http://127.0.0.1:${port}/v2/two`, { delay: 20 })
  await app.page.keyboard.press('Enter')
  await expect.poll(() => asked.at(-1)).toBe('GET /v2/two')
  // The edit is marked as unsaved before the page is loaded anew, so what comes back afterwards is
  // a draft that nobody saved.
  await app.page.locator('.kr-debug-tab[data-unsaved]').wait()

  await app.page.reload()
  await button('Send')
  await shows('true-server')
  expect(asked.at(-1)).toBe('GET /v2/two')
})

test('three changed tabs are saved as they close, and open as they were', async () => {
  await openShop()
  for (const name of ['First', 'Second', 'Third']) {
    await row(name)
    // Typing before this tab is the selected one would change the address of the previous request.
    await app.page.locator(`.kr-debug-tab [aria-selected=true] ::-p-text(${name})`).wait()
    await typeAddress('?changed')
    // An edited request keeps its tab; the next one opens beside it.
    await app.page.locator('.kr-debug-tab[data-unsaved]:not([data-preview]) [aria-selected=true]').wait()
  }
  expect(await tabs()).toHaveLength(3)
  await app.page.locator('.kr-debug-tab [role=tab]').click({ button: 'right' })
  await app.page.locator('[role=menuitem]::-p-text(Close all)').click()
  await shows('Save and close')
  expect(await findings(app.page)).toEqual([])
  // The safe way out has the focus.
  await app.page.keyboard.press('Enter')
  await expect.poll(tabs).toHaveLength(0)
  // No tab is left to take the address from, so the change has to come from what was saved on
  // closing.
  await row('Second')
  const address = () => app.page.$eval('[aria-label="Request URL"]', ({ textContent }) => textContent)
  await expect.poll(address).toContain('?changed')
})

test('what was learned goes into the file, and nothing else in it changes', async () => {
  const path = await openShop()
  // Comments, quotes and flow style are all in this text. Comparing the whole file with it, one
  // word replaced, catches an edit that writes the YAML anew.
  const before = readFileSync(path, 'utf8')
  await row('First')
  await requestAction(app.page, 'Update spec…')
  await shows('No changes')
  const isDisabled = () => app.page.$eval('.kr-modal [type=submit]', (save) => save.matches(':disabled'))
  expect(await isDisabled()).toBe(true)

  await app.page.locator('.kr-modal input').fill('The first')
  // The method QUERY exists in OpenAPI only from 3.2 on, so choosing it announces a new version of
  // the document. Going back to GET must withdraw that too: the file compared below still says
  // 3.1.0.
  await app.page.select('.kr-modal select', 'QUERY')
  await shows('OpenAPI 3.1.0 → OpenAPI 3.2.0')
  await app.page.select('.kr-modal select', 'GET')
  await app.page.keyboard.press('Enter')
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(before.replace('First', 'The first'))
  await shows('The first')

  // Another program changes the same operation meanwhile.
  await requestAction(app.page, 'Update spec…')
  await app.page.locator('.kr-modal input').fill('Mine')
  // Built from the first text, so it also takes back the summary that was saved a moment ago.
  const theirs = before.replace('First', 'Theirs')
  writeFileSync(path, theirs)
  await shows('Theirs')
  await app.page.keyboard.press('Enter')
  await shows('This operation changed while you were editing.')
  // The first Enter only warns, and the other program's text stays on the disk. The second one,
  // below, writes "Mine" over "Theirs".
  expect(readFileSync(path, 'utf8')).toBe(theirs)
  // Whoever has read that need not begin anew.
  await app.page.keyboard.press('Enter')
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(before.replace('First', 'Mine'))
})

test('an operation that its path only refers to is changed where it stands', async () => {
  const path = join(app.home, 'shared.yaml')
  const before = `openapi: 3.1.0
info: { title: Shared, version: "1" }
paths:
  /pets/{id}: { $ref: "#/components/pathItems/Pet" }
components:
  pathItems:
    Pet:
      servers: [{ url: "http://pets.example" }]
      parameters: [{ name: id, in: path, required: true, schema: { type: string } }]
      get: { summary: Read, responses: { 200: { description: ok } } } # ours
`
  writeFileSync(path, before)
  await (await documentStoreOf(app.page)).call('openPaths', [path])
  await row('Read')
  // This server is given in the path item, not at the top of the document, so seeing it shows that
  // the reference was followed.
  await shows('http://pets.example')
  await requestAction(app.page, 'Update spec…')
  await app.page.locator('.kr-modal input').fill('Read one')
  await app.page.keyboard.press('Enter')
  // The summary changes under components, while the path keeps its reference. Copying the
  // operation to the path would alter more than this one word.
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(before.replace('Read', 'Read one'))
})

test("an agent's card goes into the file, and no other edit of the request with it", async () => {
  const agent = await startAgent()
  // Registered at once, so the agent is closed even when a later step fails.
  onTestFinished(agent.close)
  const path = join(app.home, 'agent.yaml')
  const before = `openapi: 3.2.0
info: { title: Agents, version: "1" } # ours
paths:
  /agent:
    post: { summary: Echo, x-a2a: { endpoint: "${agent.endpoint}" } }
`
  writeFileSync(path, before)
  await (await documentStoreOf(app.page)).call('openPaths', [path])
  await row('Echo')
  // This edit of the address belongs to the request alone. The last comparison fails if it reaches
  // the file along with the card.
  await typeAddress('rpc')
  await button('Fetch public Agent Card')
  await button('Save card in specification')
  // The card is expected inside the braces of x-a2a, right behind the endpoint. The lookahead
  // demands the closing braces without taking them, so cutting the match out must give back the
  // text from before.
  const card = /, agentCard: \{ name: Echo, .* \}(?= \} \}\n)/
  await expect.poll(() => readFileSync(path, 'utf8')).toMatch(card)
  expect(readFileSync(path, 'utf8').replace(card, '')).toBe(before)
})

test('a document with a long name leaves room for new requests', async () => {
  await (await documentStoreOf(app.page)).call('create', 'Payments and refunds of all our shops.openapi')
  await shows('Payments and refunds')
  // The width by which the content goes beyond its box: 0 when everything fits, and more as soon
  // as the long name pushes the buttons out.
  const beyond = (header: Element) => header.scrollWidth - header.clientWidth
  expect(await app.page.$eval('.kr-explorer > header', beyond)).toBe(0)
})

test('the first request needs no document, and no environment moves its address', async () => {
  const { page } = app
  const { port } = server.address() as AddressInfo
  await button('New quick request')
  await page.locator('[role=menuitem] ::-p-text(HTTP)').click()
  // A new request puts the focus into its address, so the typing below needs no click first.
  await page.waitForFunction(() => document.activeElement?.getAttribute('aria-label') === 'Request URL')
  await page.keyboard.type(`127.0.0.1:${port}/free`, { delay: 20 })
  await page.keyboard.press('Enter')
  await expect.poll(() => asked.at(-1)).toBe('GET /free')

  await button('Manage environments')
  await button('New environment')
  await page.keyboard.type('Elsewhere')
  await page.keyboard.press('Tab')
  await page.keyboard.type(`http://localhost:${port}/elsewhere`)
  await button('Use this environment')
  await page.keyboard.press('Escape')
  await shows('Elsewhere')

  // From its name to the value of a parameter it is one key.
  await page.locator('::-p-aria([name="Name"][role="textbox"])').click()
  for (const text of ['a', 'b c']) {
    await page.keyboard.type(text, { delay: 20 })
    await page.keyboard.press('Tab')
  }
  await button('Send')
  // The environment that is now in use leads to /elsewhere, yet the request still goes to /free,
  // because its address is complete in itself. The blank in the value is sent as %20.
  await expect.poll(() => asked.at(-1)).toBe('GET /free?a=b%20c')

  // What is added here ends up in the path, in front of the parameters typed before:
  // /free/pets?a=b%20c once the variable has a value.
  await typeAddress('/{{kind}}')
  await button('Send')
  await shows('Variable kind is not defined.')
  // Beside the tabs as well as beside the message, it leads to the value that is missing.
  await page.locator('.kr-debug-tabs ::-p-aria([name="Manage environments"])').click()
  await page.waitForFunction(() => document.activeElement?.closest('[data-variable]'))
  await page.keyboard.type('pets', { delay: 20 })
  await page.keyboard.press('Escape')
  await page.waitForSelector('.kr-modal', { hidden: true })
  await button('Send')
  await expect.poll(() => asked.at(-1)).toBe('GET /free/pets?a=b%20c')
})

test('Enter after a finished statement begins a new line, whatever was offered for its last word', async () => {
  await openShop()
  await row('First')
  await app.page.locator('[role=tab] ::-p-text(Scripts)').click()
  await app.page.locator('::-p-aria([name="After response script tab"])').click()
  // Of the script editors, only the one whose tab is open counts; a hidden panel would match the
  // selector otherwise.
  const editor = '.kr-script-editor [role=tabpanel]:not([hidden]) .monaco-editor'
  await app.page.locator(editor).click()
  await app.page.keyboard.type('console.log(d', { delay: 20 })
  // Asks for suggestions anew each time and reads what is listed, so it can be polled until the
  // language knows the variable.
  const offered = async () => {
    await app.page.keyboard.down('Control')
    await app.page.keyboard.press('Space')
    await app.page.keyboard.up('Control')
    return app.page.$$eval('.suggest-widget.visible .monaco-list-row', (all) =>
      all.map((row) => row.ariaLabel),
    )
  }
  // The editor's languages are still loading.
  await expect.poll(offered).toContainEqual(expect.stringContaining('const data'))
  // The list may still be open while the word is completed. If Enter took a suggestion from it,
  // there would be no second line with the slashes.
  await app.page.keyboard.type('ata);\n//')
  const lines = () => app.page.$$eval(`${editor} .view-line`, (all) => all.map((line) => line.textContent))
  await expect.poll(lines).toEqual(['console.log(data);', '//'])
})

test('an operation that was moved comes back with one undo, and its open request with it', async () => {
  const path = await openShop('moved.yaml')
  await row('First')
  await typeAddress('?page=2')
  await requestAction(app.page, 'Update spec…')
  await app.page.locator('.kr-modal ::-p-aria([name="Path"])').fill('/moved')
  await app.page.locator('.kr-modal [type=submit]').click()
  await app.page.waitForSelector('.kr-modal', { hidden: true })
  await expect.poll(() => readFileSync(path, 'utf8')).toContain('/moved:')
  // The open request has followed its operation to the new path and kept the query that was typed.
  await button('Send')
  // Wherever an environment leads.
  await expect.poll(() => asked.at(-1)).toMatch(/\/moved\?page=2$/)

  // Control with Z goes to whatever has the focus. In the tree it takes back the move; in the
  // address it would take back typing.
  await app.page.focus('.kr-explorer [role=treeitem][tabindex="0"]')
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press('z')
  await app.page.keyboard.up('Control')
  const address = () => app.page.$eval('[aria-label="Request URL"]', ({ textContent }) => textContent)
  await expect.poll(address).toContain('/one?page=2')
  await canSend()
  await button('Send')
  await expect.poll(() => asked.at(-1)).toMatch(/\/one\?page=2$/)
})

test('a request that its specification has already teaches it a parameter, and the dialog shows what changes', async () => {
  const path = await openShop('taught.yaml')
  const before = readFileSync(path, 'utf8')
  const { port } = server.address() as AddressInfo
  // The document has this address already: its second server and the path /two. Only the parameter
  // is new to it.
  await beginRequest(`http://127.0.0.1:${port}/v2/two?size=3`)
  await requestAction(app.page, 'Save to spec')
  await app.page.locator('.kr-modal ::-p-text(Update the existing operation)').click()
  await app.page.locator('::-p-text(Compare changes)').click()
  await app.page.waitForSelector('.kr-modal ::-p-text(integer)')
  await button('Update operation')
  await app.page.waitForSelector('.kr-modal', { hidden: true })
  const documents = await documentStoreOf(app.page)
  // The type is learned from the value: 3 makes an integer. The lines go in behind the summary and
  // its comment, which the replacement keeps as $1.
  const added =
    '      parameters:\n        - name: size\n          in: query\n          schema:\n            type: integer\n'
  await expect
    .poll(async () => (await documents.state()).documents[0]!.value)
    .toBe(before.replace(/(Second # ours\n)/, `$1${added}`))
  await shows('Second')
  await button('Send')
  // The request is that of the operation now, but keeps the server it was typed with, the second
  // one and not the document's first.
  await expect.poll(() => asked.at(-1)).toBe('GET /v2/two?size=3')

  // Now the operation has a request that somebody may have typed for long.
  await beginRequest(`http://127.0.0.1:${port}/v2/two?page=9`)
  await requestAction(app.page, 'Save to spec')
  await app.page.locator('.kr-modal ::-p-text(Update the existing operation)').click()
  await button('Update operation')
  await app.page.waitForSelector('.kr-modal', { hidden: true })
  await expect.poll(async () => (await documents.state()).documents[0]!.value).toContain('name: page')
  await button('Send')
  await expect.poll(() => asked.at(-1)).toBe('GET /v2/two?page=9')
  // The operation's own request is still open with size=3. Teaching the operation a second
  // parameter from another request must not replace it, so each tab sends what was typed in it.
  await app.page.locator('.kr-explorer ::-p-text(Second)').click()
  await app.page.waitForSelector('.kr-debug-tab [aria-selected=true] ::-p-text(Second)')
  await button('Send')
  await expect.poll(() => asked.at(-1)).toBe('GET /v2/two?size=3')
})

test('the answer to a request that joins the specification stays in view, and is the one that it describes', async () => {
  await openShop('joined.yaml')
  const { port } = server.address() as AddressInfo
  await beginRequest(`http://127.0.0.1:${port}/v1/made`)
  await button('Send')
  await shows('201 Created')
  // Remembered so that the end can tell the old answer from a new one: saving to the specification
  // must not send the request again.
  const sent = asked.length
  await requestAction(app.page, 'Save to spec')
  await button('Save to specification')
  await app.page.waitForSelector('.kr-modal', { hidden: true })
  await shows('201 Created')
  await shows('true-server')
  expect(asked).toHaveLength(sent)
  const documents = await documentStoreOf(app.page)
  const { value } = (await documents.state()).documents[0]!
  // The status, its text and the type of the answer's field all come from the answer received. The
  // s flag lets the dots run across lines.
  expect(value).toMatch(/\/made:.*201.*Created.*answer:\s+type: string/s)
  expect(value).not.toContain('Successful response')
})
