/*
 * Checks what the app tells people in states that are short-lived or easy to miss: waiting,
 * missing input, an error answer, a document that cannot be read. A local server holds its answers
 * back until a test calls the answer function, so a waiting state lasts as long as the test needs
 * it. The tests share one app and one server, and each begins by importing the same small
 * document, whose server address points back here. Screens are reached through the location hash,
 * and the accessibility check must come back with an empty list.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { sharedApp } from './shared-app'

const app = sharedApp('/test')

/** Answers when it is told to. */
let answer = () => {}
/**
 * Each request replaces the answer function, so a call releases the latest request and no earlier
 * one. A test has to see the app waiting before it calls it.
 */
const server = createServer((request, response) => {
  const isFound = request.url !== '/pets/7'
  answer = () => {
    response.writeHead(isFound ? 200 : 404, { 'content-type': 'application/json' })
    response.end('{"name":"Bello"}')
  }
  // Pet 7 is the exception: its 404 goes out at once, without a test releasing it.
  if (!isFound) answer()
})
// Port 0 lets the system pick a free port, so the number is known only once the server listens.
beforeAll(() => new Promise<void>((done) => server.listen(0, '127.0.0.1', done)))
afterAll(() => server.close())

/**
 * A function and not a constant, because the port is read from the server, which has no address
 * until the setup has run.
 */
const pets = () => `openapi: 3.1.0
info: { title: Pets, version: '1' }
servers: [{ url: 'http://127.0.0.1:${(server.address() as AddressInfo).port}' }]
paths:
  /pets:
    get: { summary: List pets, responses: { 200: { description: All } } }
  /pets/{petId}:
    get:
      summary: Read a pet
      parameters: [{ name: petId, in: path, required: true, schema: { type: integer } }]
      responses: { 200: { description: One } }
components: { schemas: { Pet: { type: object, properties: { name: { type: string } } } } }
`

const named = (name: string, role: string) => `::-p-aria([name="${name}"][role="${role}"])`
const shown = (text: string) =>
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden does not count
  app.page.waitForFunction((wanted) => document.body.innerText.includes(wanted), {}, text)
const goTo = (path: string) =>
  app.page.evaluate((hash) => {
    location.hash = hash
  }, `#${path}`)
const openPets = async () => (await documentStoreOf(app.page)).call('importText', 'pets.yaml', pets())

test('every screen can be used by everybody, as far as a program can tell', async () => {
  const { page } = app
  await openPets()
  // For each path, a text that shows the screen has been drawn. Without waiting for it, the check
  // could run on the screen before.
  const screens = {
    '/': 'Continue working',
    '/spec': 'Pets · 2 endpoints',
    '/test': 'List pets',
    '/docs': 'List pets',
    '/mock': 'Start mock',
    '/mcp': 'pets.yaml',
    '/models': 'Pet',
    '/review': 'Code Review',
  }
  // Both color schemes are walked through, as contrast can be fine in one and too low in the
  // other.
  for (const scheme of ['light', 'dark']) {
    await page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value: scheme }])
    for (const [path, text] of Object.entries(screens)) {
      await goTo(path)
      await shown(text)
      expect(await findings(page), `${path} in ${scheme}`).toEqual([])
    }
  }
})

test('who does not see the page sends a request, and hears what is missing and what came', async () => {
  const { page } = app
  await openPets()
  await page.locator(named('GET Read a pet', 'treeitem')).click()
  await page.locator(named('Send', 'button')).click()
  // The field that lacks its value is the next thing that hears the keys.
  await page.waitForSelector(':focus[aria-label="Path: petId"][aria-invalid="true"]')
  expect(await findings(page)).toEqual([])
  // No click comes first: the 7 reaches the field because the failed send moved the focus there.
  await page.keyboard.type('7')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[role="status"]::-p-text(404 Not Found, )')
  expect(await findings(page)).toEqual([])
})

test('by keyboard it is not far from an endpoint to its answer, and whatever lies between is in reach', async () => {
  const { page } = app
  await openPets()
  await page.locator(named('GET Read a pet', 'treeitem')).click()
  await page.waitForSelector('[aria-label="Path: petId"]')
  // Gives null for an element without a label, which still counts as a stop.
  const focused = () => page.evaluate(() => document.activeElement!.ariaLabel)
  const stops: (string | null)[] = []
  await page.focus('[role="treeitem"][aria-selected="true"]')
  // The limit of 40 ends the loop if the divider is never reached, and the check below then fails
  // with the list of stops. The divider counts as well, so 15 presses are the most that pass.
  while (stops.at(-1) !== 'Resize request and response panes' && stops.length < 40) {
    await page.keyboard.press('Tab')
    stops.push(await focused())
  }
  expect(stops.length, stops.join(' | ')).toBeLessThan(16)

  await page.locator('::-p-aria([name="Name"][role="textbox"])').click()
  await page.keyboard.type('page')
  await page.keyboard.press('Tab')
  expect(await focused()).toBe('Value for page')
  await page.keyboard.type('2')
  // Through the text first.
  for (const name of ['Value for page', 'Configure page', 'Name for page']) {
    // The caret stands behind the 2, so the first press only moves it in front and the focus
    // stays. The second leaves the field for the button, the third goes on to the name.
    await page.keyboard.press('ArrowLeft')
    expect(await focused()).toBe(name)
  }
})

test('while a request runs its pane says so, and keeps what answered the last one', async () => {
  const { page } = app
  await openPets()
  await page.locator(named('GET List pets', 'treeitem')).click()
  const send = () => page.locator(named('Send', 'button')).click()
  await send()
  await shown('Waiting for response')
  // Waits until the pane counts at least one second: "0 s" does not match, "1 s" does.
  await page.waitForFunction(() =>
    /[1-9] s/.test(document.querySelector('.kr-no-response')?.textContent ?? ''),
  )
  answer()
  await shown('200 OK')
  await send()
  // On the second send there is an earlier answer, so the pane is marked as old while it waits.
  // The mark has to be gone once the new answer is in.
  await page.waitForSelector('.kr-response[data-old] ::-p-text(Waiting for response)')
  answer()
  await shown('200 OK')
  expect(await page.$('.kr-response[data-old]')).toBeNull()
})

test('what keeps a text from being read is told in every tool, with the way there', async () => {
  const { page } = app
  await openPets()
  const store = await documentStoreOf(page)
  const { activeId } = await store.state()
  await shown('List pets')
  // Opens a quote before the title and never closes it, so the text can no longer be parsed.
  await store.call('update', activeId!, pets().replace('{ title: Pets', '{ title: "Pets'))
  for (const path of ['/spec', '/docs', '/models', '/test']) {
    await goTo(path)
    await shown('The closing quote is missing')
  }
  // What could last be read stays.
  await shown('List pets')
  // The way there ends with the focus in the source editor, so typing can start at once.
  await page.locator(named('Show in source', 'button')).click()
  await page.waitForSelector('.kr-preview-source .monaco-editor.focused')
})
