/*
 * Shows sample responses in a preview page and checks that they can be searched, copied, previewed
 * and followed like a real one, even when they are very large. All tests share one page, and show
 * empties it before each scene. Streams are fed from outside through the page's global arrive.
 * From the start the addresses of all answered requests are gathered in reached, so a test can
 * prove that a shown page contacted nobody. Errors of the page add up over the whole file and are
 * checked at the end of each theme run.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { longValues } from '../src/debugger/preview/samples'
import { accessFindings, type BuilderPage, openBuilderPage } from './builder-page'
import { scrollBack } from './scroll-back'

let responses: BuilderPage
/** Addresses that have answered. */
const reached: string[] = []
beforeAll(async () => {
  responses = await openBuilderPage('response-preview.html')
  responses.page.on('response', (response) => reached.push(response.url()))
})
afterAll(() => responses.close())

const choose = (option: string) =>
  responses.page.$$eval(
    'nav [role=radio]',
    (all, text) => (all.find((radio) => radio.textContent === text) as HTMLElement).click(),
    option,
  )
/** Each time anew. */
const show = async (scene: string) => {
  // Passing through none takes the old scene down, so asking for the same scene twice builds it
  // twice.
  await choose('none')
  await choose(scene)
}
const press = async (text: string) => (await responses.page.waitForSelector(`::-p-text(${text})`))!.click()
/**
 * A missing element gives null and no error, so a poll can go on until the element appears.
 */
const textOf = (selector: string) =>
  responses.page.$eval(selector, (element) => element.textContent).catch(() => null)

test('a search opens closed branches, and keys lead on from there', async () => {
  const { page } = responses
  const active = () => textOf('.kr-data-preview-foot code')
  const rows = () => page.$$eval('.kr-data-preview-grid tbody tr', (all) => all.length)
  await show('json')
  await press('Preview')
  await expect.poll(rows).toBe(3)
  // This number is one above 2 to the power of 53 and has no exact double: parsed as a plain
  // number it would be shown ending in 992.
  expect(await textOf('.kr-data-preview-grid tbody')).toContain('9007199254740993')

  await page.keyboard.down('Control')
  await page.keyboard.press('f')
  await page.keyboard.up('Control')
  await page.keyboard.type('haven', { delay: 20 })
  await expect.poll(() => textOf('.kr-data-preview-search output')).toBe('1/1')
  expect(await active()).toBe('root.shop.address.town')
  expect(await textOf('.kr-data-preview-grid mark')).toBe('haven')
  await page.keyboard.press('Escape')
  // Escape ends the search but leaves the branches open that it had to open: five rows now, where
  // three stood before.
  expect(await rows()).toBe(5)

  await page.focus('.kr-data-preview-grid')
  // Up leads from town to address, the branch that holds it, and Left closes that branch. One row
  // goes and four remain.
  for (const key of ['ArrowUp', 'ArrowLeft'] as const) await page.keyboard.press(key)
  await expect.poll(rows).toBe(4)
  expect(await active()).toBe('root.shop.address')
})

test('two million characters are read and scrolled while the page stays light', async () => {
  const { page } = responses
  await show('long')
  // Waits until the editor shows the body, so that the preview is asked for only after the long
  // text has arrived.
  await page.waitForFunction(() => document.querySelector('.view-lines')?.textContent?.includes('"quiet"'))
  await press('Preview')
  await page.waitForSelector('.kr-data-preview-grid tbody tr')
  await page.focus('.kr-data-preview-grid')
  await page.keyboard.press('End')
  // Indexes start at zero, so the last entry, 15899, is the 15900th. Reaching it shows that End
  // goes to the end of the data and not of the rows that are built.
  await expect.poll(() => textOf('.kr-data-preview-grid [aria-selected=true]')).toContain('[15899]')
  await page.type('.kr-data-preview-search input', 'Pet 15898')
  await expect.poll(() => textOf('.kr-data-preview-foot code')).toBe('root[15898].name')
  expect(await page.$$eval('.kr-data-preview-grid tbody tr', (all) => all.length)).toBeLessThan(80)
})

test('what is copied is what was received, however much of it is shown', async () => {
  const { page } = responses
  await page
    .browserContext()
    .overridePermissions(new URL(page.url()).origin, ['clipboard-read', 'clipboard-write'])
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  const copy = async () => {
    await page.keyboard.down('Control')
    await page.keyboard.press('c')
    await page.keyboard.up('Control')
  }
  await show('token')
  await press('Preview')
  await page.type('.kr-data-preview-search input', 'theend', { delay: 20 })
  // The search ignores case, while the mark keeps the spelling of the response.
  await expect.poll(() => textOf('.kr-data-preview-grid mark')).toBe('TheEnd')
  await page.focus('.kr-data-preview-grid')
  await copy()
  // Compared with the sample itself, so a value shortened for display would fail here.
  await expect.poll(copied).toBe(longValues.token)

  // Rows are found by their stated index, not by their place among the rows that happen to be
  // built.
  const valueIn = (row: number) => page.$(`.kr-data-preview-grid tr[aria-rowindex="${row}"] [data-kind]`)
  // Three clicks select the text as shown. The note comes before the token because the clipboard
  // already holds the token: in the other order the token's poll would pass without any copying.
  await (await valueIn(2))!.click({ count: 3 })
  await copy()
  await expect.poll(copied).toBe(longValues.note)
  await (await valueIn(1))!.click({ count: 3 })
  await copy()
  await expect.poll(copied).toBe(longValues.token)
})

test('a page is shown without its scripts, and reaches nobody', async () => {
  const { page } = responses
  await show('html')
  await press('Preview')
  const frame = await (await page.waitForSelector('iframe'))!.contentFrame()
  await frame.waitForSelector('h1')
  // Both ways out are tried, a link and a button. Neither may run a script or cause an answer from
  // an address with /left/ in it.
  for (const control of ['a', 'button']) await (await frame.$(control))!.click()
  // As long as a request would take to leave.
  await new Promise((done) => setTimeout(done, 500))
  expect(await frame.$eval('#said', (element) => element.textContent)).toBe('No script has run.')
  expect(reached.filter((url) => url.includes('/left/'))).toEqual([])
})

test('a picture and a document are shown as what they are', async () => {
  const { page } = responses
  await show('image')
  // The natural width stays 0 until the picture is decoded, so 96 proves more than the presence of
  // the element.
  const widthOf = () => page.$eval('.kr-media img', (image) => (image as HTMLImageElement).naturalWidth)
  await expect.poll(widthOf).toBe(96)
  await show('pdf')
  // The browser's own viewer.
  await expect
    .poll(() => page.frames().some((frame) => frame.url().startsWith('chrome-extension:')))
    .toBe(true)
})

test('a stream of ten thousand is followed until the reader looks back', async () => {
  const { page } = responses
  // Hands one message to the open stream, as if the server had just sent it.
  const arrive = (data: string) => page.evaluate((data) => globalThis.arrive({ data }), data)
  const chosen = () => textOf('.kr-stream-list [aria-pressed=true]')
  const detail = () => textOf('.kr-stream-detail .view-lines')
  await show('stream')
  await expect.poll(chosen).toContain('"number":10000')
  expect(await page.$$eval('.kr-stream-list li', (all) => all.length)).toBeLessThan(50)
  await arrive('newest')
  await expect.poll(detail).toBe('newest')

  // Scrolling back ends the following; the button that resumes it is the sign to wait for.
  await scrollBack(page, '.kr-stream-list')
  await page.waitForSelector('::-p-text(Follow latest)')
  /** The first row in view, and its place there. */
  const reading = () =>
    page.$eval('.kr-stream-list > div', (list) => {
      const { top } = list.getBoundingClientRect()
      // The one pixel of slack keeps a row that has just left the top from counting as the first
      // because of a fraction.
      const row = [...list.querySelectorAll('li')].find(
        (each) => each.getBoundingClientRect().bottom > top + 1,
      )
      return [row?.textContent, Math.round(row!.getBoundingClientRect().top - top)]
    })
  const read = await reading()
  // Three arrivals must move neither the row being read nor its offset, and the detail stays on
  // newest. Only after Follow latest does it jump to unseen.
  for (const data of ['one', 'two', 'unseen']) await arrive(data)
  expect(await reading()).toEqual(read)
  expect(await detail()).toBe('newest')
  await press('Follow latest')
  await expect.poll(detail).toBe('unseen')

  await page.focus('.kr-stream-list [aria-pressed=true]')
  await page.keyboard.press('ArrowUp')
  await expect.poll(detail).toBe('two')
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain('two')

  // The comma at the end keeps out 7770 to 7779, which also begin with 777.
  await page.type('[aria-label="Filter messages"]', '"number":777,')
  await expect.poll(() => textOf('.kr-stream-list ol')).toContain('"number":777,')
  // The chosen message does not match the filter, yet its detail stays open.
  expect(await detail()).toBe('two')
  await press('Clear')
  await page.waitForSelector('::-p-text(Click Send to connect)')
})

test('the text that a model streams is shown as it is meant to be read', async () => {
  const { page } = responses
  await show('chat')
  await press('Preview')
  // Waits for the end of the stream, because the formatting is judged on the finished text.
  await page.waitForSelector('.kr-stream-markdown[data-done=true] strong')
  await press('Events')
  await page.evaluate(() => globalThis.arrive({ data: '{"choices":[{"delta":{"content":"!"}}]}' }))
  await expect.poll(() => textOf('.kr-stream .kr-stream > header')).toContain('Messages · ')
})

test('an error hides nothing that had arrived before', async () => {
  await show('broken')
  await responses.page.waitForSelector('[role=alert] ::-p-text(Request timed out)')
  await expect.poll(() => textOf('.kr-stream > header')).toContain('Messages · 41')
})

test('an agent is spoken to as chosen', async () => {
  const { page } = responses
  const tabs = () => page.$$eval('.kr-request-tabs [role=tab]', (all) => all.map((tab) => tab.textContent))
  await show('agent')
  await expect.poll(tabs).toContain('Scripts')
  await page.select('.kr-a2a label:nth-child(2) select', 'GRPC')
  await expect.poll(tabs).not.toContain('Scripts')
  await press('Generate request body')
  await press('Replace request body')
  await press('Body')
  // The text of the editor's lines is joined without line breaks, so the pattern allows any space,
  // or none, between the brace and the first key.
  await expect.poll(() => textOf('[data-pane=Body] .view-lines')).toMatch(/^\{\s*"message":\s\{/)
})

test.each(['light', 'dark'])('axe has no serious findings in the %s theme', async (theme) => {
  await choose(theme)
  for (const scene of ['json', 'scripts', 'failure', 'stream', 'chat']) {
    await show(scene)
    expect(await accessFindings(responses.page), scene).toEqual([])
    // This scene is checked once, without the preview that the others go on to.
    if (scene === 'failure') continue
    await press('Preview')
    await new Promise((done) => setTimeout(done, 300))
    expect(await accessFindings(responses.page), `${scene}, preview`).toEqual([])
  }
  expect(responses.errors).toEqual([])
})
