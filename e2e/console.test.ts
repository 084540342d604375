/*
 * Feeds numbered lines into the console of the running page and reads back which numbers are in
 * view at its top and bottom. The counter goes on over all calls, so a number tells a line's place
 * in the whole output.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { consoleEntriesFromScript } from '../src/tools/console/console-entry'
import { type BuilderPage, openBuilderPage } from './builder-page'
import { scrollBack } from './scroll-back'

let builder: BuilderPage
beforeAll(async () => {
  builder = await openBuilderPage('/#/spec')
})
afterAll(() => builder?.close())

/** Prints the next lines as a script would. */
const print = async (count: number) => {
  const lines = Array.from({ length: count }, () => ({ messages: [++printed] }))
  await builder.page.evaluate(
    `import('/assets/console-store.js').then(({ useConsoleStore }) =>
      useConsoleStore.getState().enqueue(${JSON.stringify(consoleEntriesFromScript(lines))}))`,
  )
}
let printed = 0

/** The numbers of the lines at both ends of the view. */
const view = () =>
  builder.page.$eval('.kr-console-log', (log) => {
    const { top, bottom } = log.getBoundingClientRect()
    const inView = [...log.querySelectorAll('li')].filter((line) => {
      // A line counts as visible when its middle is inside the log, so one that is cut off at an
      // edge by less than half still counts.
      const middle = line.getBoundingClientRect().top + line.clientHeight / 2
      return middle > top && middle < bottom
    })
    return [inView[0], inView.at(-1)].map((line) => Number(line?.querySelector('pre')?.textContent))
  })
const click = (name: string) => builder.page.locator(`::-p-aria([name="${name}"])`).click()

test('the console follows the newest line, but leaves who reads in their place', async () => {
  await click('Open console')
  await print(4990)
  await expect.poll(async () => (await view())[1]).toBe(4990)
  await print(100)
  await expect.poll(async () => (await view())[1]).toBe(5090)

  await scrollBack(builder.page, '.kr-console-log')
  await builder.page.locator('::-p-aria([name="Jump to latest"])').wait()
  const read = await view()
  // A number well below 5090 shows that the scroll really left the end.
  expect(read[1]).toBeLessThan(5020)
  // The oldest lines make room for these.
  await print(200)
  // A view that stays put gives nothing to poll for, so a fixed time passes in which a wrong jump
  // could show.
  await new Promise((done) => setTimeout(done, 300))
  expect(await view()).toEqual(read)

  await click('Jump to latest')
  await expect.poll(async () => (await view())[1]).toBe(5290)
  expect(builder.errors).toEqual([])
})
