/*
 * Drives one session of the built application with a large document and smaller ones cut from it,
 * and times in the page what its user waits for. The steps build on each other: memory is read
 * before the large document is first chosen and again after all were shown, and the large one is
 * chosen a second time only after the others. Each helper leaves the page ready for the next, and
 * the times are set against a JSON.parse of the large text at the end.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { openApp } from '../e2e/app'
import { documentStoreOf } from '../e2e/document-store'
import type { OpenApiDocument } from '../src/openapi/document'
import { type Figure, median } from './frame'
import { pause } from './freezes'
import { intoTitle } from './into-title'
import { largeDocument } from './large-document'
import { pageMemory } from './page-memory'

/**
 * Sets how many parts the paths are cut into and how many switches are timed. One figure's name
 * spells the number out and has to change with it.
 */
const others = 19

type Documents = Awaited<ReturnType<typeof documentStoreOf>>

/** The workspace with a large document among twenty: what its user waits for. */
export async function run(): Promise<Figure[]> {
  const { page, home, quit } = await openApp()
  await page.setViewport({ width: 2560, height: 1440 })
  const text = largeDocument()
  const files = { 'large.json': text, ...smallerDocuments(text) }
  for (const [name, content] of Object.entries(files)) writeFileSync(join(home, name), content)
  const documents = await documentStoreOf(page)
  await documents.call(
    'openPaths',
    Object.keys(files)
      .map((name) => join(home, name))
      .reverse(),
  )
  const ids = Object.fromEntries((await documents.state()).documents.map(({ id, name }) => [name, id]))
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await page.locator('::-p-aria([name="Endpoints"])').click()
  await page.waitForSelector('.kr-explorer [role="treeitem"]')
  // Work left over from opening the files would otherwise count in the memory and in the first
  // switch.
  await pause(3000)
  const memoryBefore = await pageMemory(page)

  const first = await untilShown(page, documents, ids['large.json']!, 'actions')
  await page.waitForSelector('.kre-oas-content')
  await pause(5000)
  const selections = []
  for (const title of [
    'Cancel a workflow run',
    'Create a repository variable',
    'Create a remove token for a repository',
  ]) {
    selections.push(await untilSelected(page, title))
    await pause(500)
  }
  const typing = await typeIntoSource(page)

  const switches = []
  // Each part has a folder that the one before lacks, so a switch can't seem finished before it
  // began.
  for (let number = 1; number <= others; number++)
    switches.push(await untilShown(page, documents, ids[`${number}.json`]!, `part ${number}`))
  await pause(2000)
  const memoryAfter = await pageMemory(page)
  const again = await untilShown(page, documents, ids['large.json']!, 'actions')
  await quit()
  // Measured after the application has quit, so the two don't share the processor.
  const baseline = await median(() => JSON.parse(text))
  const figure = (name: string, ms: number, note?: string): Figure => ({
    name,
    ms,
    ratio: ms / baseline,
    note,
  })
  return [
    { name: 'JSON.parse of the 13 MB document', ms: baseline },
    figure('from the choice of that document to its navigator', first),
    figure('the same a second time', again),
    figure('from the click on an operation until it is shown, the slowest of three', Math.max(...selections)),
    figure('typing into its text: the longest wait for a key', typing),
    figure(
      'switching to one of 19 other documents, the slowest',
      Math.max(...switches),
      `memory of the page: ${memoryBefore} MB at first, ${memoryAfter} MB after all were shown`,
    ),
  ]
}

/** The paths of the large document, shared out; each part has a folder of its own. */
function smallerDocuments(text: string): Record<string, string> {
  const { paths = {} }: OpenApiDocument = JSON.parse(text)
  const entries = Object.entries(paths)
  // Rounded up, so no path is left over: 700 paths give a share of 37, which makes 18 parts of 37
  // and a last one of 34. With very few paths the last parts would be empty, and untilShown would
  // wait in vain for their folder.
  const share = Math.ceil(entries.length / others)
  return Object.fromEntries(
    Array.from({ length: others }, (_, index) => {
      const name = `part ${index + 1}`
      // The pattern relies on the compact form that JSON.stringify writes without an indent. Every
      // tag list becomes the part's own name, which gives the navigator one folder to look for.
      const part = JSON.stringify(entries.slice(index * share, (index + 1) * share)).replace(
        /"tags":\[[^\]]*\]/g,
        `"tags":["${name}"]`,
      )
      const document = {
        openapi: '3.0.3',
        info: { title: name, version: '1' },
        paths: Object.fromEntries(JSON.parse(part)),
      }
      return [`${index + 1}.json`, JSON.stringify(document, null, 2)]
    }),
  )
}

/** From the choice of a document until the navigator has its folder. */
async function untilShown(page: Page, documents: Documents, id: string, folder: string): Promise<number> {
  // The clock and the search start before the document is selected, and this call returns while
  // the search goes on frame by frame. The folder must not be in the navigator yet, or the search
  // would end at once. The label is compared whole, so "part 1" isn't found in "part 10".
  await page.evaluate((wanted) => {
    const start = performance.now()
    const isThere = () =>
      [...document.querySelectorAll('.kr-explorer [role="treeitem"]')].some(
        ({ ariaLabel }) => ariaLabel === wanted,
      )
    const look = () => {
      // The folder is found in one frame and the time taken in the next, so the drawing of the
      // frame that first had it is counted.
      if (!isThere()) requestAnimationFrame(look)
      else requestAnimationFrame(() => performance.measure('shown', { start, end: performance.now() }))
    }
    // A measure left from the previous switch would be taken for the result of this one.
    performance.clearMeasures('shown')
    look()
  }, folder)
  await documents.call('select', id)
  return page
    .waitForFunction(() => performance.getEntriesByName('shown')[0]?.duration)
    .then((shown) => shown.jsonValue() as Promise<number>)
}

/** From the click on an operation until its heading is in view. */
const untilSelected = (page: Page, title: string): Promise<number> =>
  page.evaluate(async (title) => {
    const frame = () => new Promise(requestAnimationFrame)
    // The title is compared with the end of the row's text, since other text may stand before it.
    // A row that isn't in the page leaves undefined here, and the click below throws.
    const row = [...document.querySelectorAll<HTMLElement>('.kr-explorer [role="treeitem"]')].find(
      ({ textContent }) => textContent?.endsWith(title),
    )!
    // A heading further up or down the same page doesn't count: its top edge has to lie within the
    // window.
    const isInView = (heading: Element) => {
      const { top } = heading.getBoundingClientRect()
      return heading.textContent === title && top > 0 && top < innerHeight
    }
    // Taken before the click, so what the click's handlers do at once is counted too.
    const start = performance.now()
    row.click()
    while (![...document.querySelectorAll('.kre-oas-content h2')].some(isInView)) await frame()
    return performance.now() - start
  }, title)

/** The longest time from a key to the next frame, while every view follows the text. */
async function typeIntoSource(page: Page): Promise<number> {
  await intoTitle(page)
  await page.evaluate(() => {
    const waits: number[] = []
    Object.assign(window, { waits })
    // The listener captures on the window, ahead of handlers further down that might stop the key.
    // A key's timeStamp and performance.now() share one origin, so time spent queueing behind
    // other work counts. The timeout set within the frame runs after that frame's work.
    addEventListener(
      'keydown',
      ({ timeStamp }) =>
        requestAnimationFrame(() => setTimeout(() => waits.push(performance.now() - timeStamp))),
      true,
    )
  })
  for (const character of '   the views follow   ') {
    await page.keyboard.press(character === ' ' ? 'Space' : (character as 'a'))
    // Letters follow each other quickly, so a key can meet work that earlier ones began; a space
    // leaves time for the views to catch up. With 8 spaces and 14 letters the pauses add up to
    // 6.72 seconds. The text ends with spaces, so the last wait is usually noted before the list
    // is read.
    await pause(character === ' ' ? 700 : 80)
  }
  const waits = await page.evaluate(() => (window as unknown as { waits: number[] }).waits)
  await page.locator('::-p-aria([name="Design"])').click()
  return Math.max(...waits)
}
