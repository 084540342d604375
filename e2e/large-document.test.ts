/*
 * Opens a document of 320 operations from disk and checks that the reader keeps their place
 * between text and design, that a new operation appears at once, and that a reference leads into
 * its file. The tests share one app and one document and build on each other: the first ends in
 * the design view, where the second begins, and the second compares with the file as the first
 * rewrote it. What the page shows is polled, because rendering goes on after an action returns.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type App, openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { patienceMs } from './patience'

let app: App
let store: Awaited<ReturnType<typeof documentStoreOf>>
const folder = temporaryHome()
const file = join(folder, 'api.yaml')

/**
 * Makes one path item of 31 lines, 20 of them description. The numbers in `text` run from 100 to
 * 419, so a search for "Item 250" fits just one, and 1 and 2 are free to be added later.
 */
const operation = (at: number) => `  /items/${at}:
    get:
      summary: Item ${at}
      operationId: item${at}
      description: |
${`        ${'Words about it. '.repeat(10)}\n`.repeat(20)}      responses:
        "200":
          description: ok
          content:
            application/json:
              schema: { $ref: "./schemas/item.yaml#/Item" }
`
/** More than the page reads at once, with an introduction that takes more lines where it has less room. */
const text = `openapi: 3.1.0
info:
  title: Shop
  version: "1"
  description: ${'All that one has to know. '.repeat(60)}
paths:
${Array.from({ length: 320 }, (_, at) => operation(at + 100)).join('')}`

beforeAll(async () => {
  mkdirSync(join(folder, 'schemas'))
  // `Item` stands on the second line on purpose: the last test checks that the jump lands there
  // and not merely at the top of the file.
  writeFileSync(join(folder, 'schemas/item.yaml'), 'Other: {}\nItem:\n  type: object\n')
  writeFileSync(file, text)
  app = await openApp()
  await app.page.setViewport({ width: 1400, height: 900 })
  store = await documentStoreOf(app.page)
  await store.call('openPaths', [file])
  await app.page.evaluate(() => location.assign('#/spec'))
})
afterAll(() => app.quit())

const waiting = { timeout: patienceMs }
const show = (view: 'Design' | 'YAML') =>
  app.page.locator(`::-p-aria([name="${view}"][role="radio"])`).click()
/** The section at the top of the documentation. */
const read = () =>
  app.page.evaluate(() => {
    // Sections come in document order, so the last one that starts less than 60 pixels below the
    // upper edge is the one being read. The result is undefined while no section has got that far.
    const top = document.querySelector('.kre-oas-content')!.getBoundingClientRect().top
    const sections = [...document.querySelectorAll<HTMLElement>('[data-op-section]')]
    return sections.findLast((section) => section.getBoundingClientRect().top < top + 60)?.dataset.opSection
  })
const reads = (id: string) => expect.poll(read, waiting).toBe(id)
const line = () =>
  app.page.evaluate(
    () =>
      document.querySelector('.monaco-editor .current-line + .line-numbers, .active-line-number')
        ?.textContent,
  )

test('a large document leads from its text to its design and back, whatever comes in meanwhile', async () => {
  const { page } = app
  await show('YAML')
  await page.locator('::-p-text(Endpoints)').click()
  await page.locator('input[placeholder="Find endpoint"]').fill('Item 250')
  await page.locator('[role=treeitem] ::-p-text(Item 250)').click()
  const place = `${text.slice(0, text.indexOf('/items/250:')).split('\n').length + 1}`
  await expect.poll(line, waiting).toBe(place)
  await show('Design')
  await reads('item250')
  await show('YAML')
  // A poll would succeed at once and miss a cursor that moves late, so the test waits a fixed time
  // and then looks once.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(await line()).toBe(place)

  await show('Design')
  await reads('item250')
  // Puts 62 lines above the operation being read. The view has to stay at `item250` although
  // everything below the insertion moves.
  writeFileSync(file, text.replace('paths:\n', `paths:\n${operation(1)}${operation(2)}`))
  await expect.poll(async () => (await store.state()).documents[0]!.value, waiting).toContain('/items/2:')
  // Until the design is no longer busy, the position might still be that of the earlier text.
  await expect.poll(() => page.$eval('.kre-oas-root', (root) => root.ariaBusy), waiting).toBe('false')
  await reads('item250')
})

test('a new operation of a large document is shown at once', async () => {
  const { page } = app
  await page.locator('::-p-aria([name="New HTTP operation"])').click()
  await page.locator('::-p-aria([name="Path"][role="textbox"])').fill('/new')
  await page.locator('::-p-aria([name="Save to specification"])').click()
  await reads('getNew')
  const added = (await store.state()).documents[0]!.value
  // Cuts out `/new` with the deeper lines that follow it. The rest has to equal the file, so the
  // addition changed nothing else and has not been written to disk.
  expect(added.replace(/ {2}\/new:\n(?: {4}.*\n)+/, '')).toBe(readFileSync(file, 'utf8'))
})

test('F12 leads into the file that a reference names', async () => {
  const { page } = app
  await show('YAML')
  await page.locator('input[placeholder="Find endpoint"]').fill('Item 300')
  await page.locator('[role=treeitem] ::-p-text(Item 300)').click()
  // The click places the cursor inside the reference, which is where F12 starts from.
  await page.locator('.view-line ::-p-text(item.yaml#/Item)').click()
  await page.keyboard.press('F12')
  const active = async () => {
    const { documents, activeId } = await store.state()
    return documents.find(({ id }) => id === activeId)!.path
  }
  await expect.poll(active, waiting).toBe(join(folder, 'schemas/item.yaml'))
  await expect.poll(line, waiting).toBe('2')
})
