/*
 * Drives the API reference in a real browser page and checks what a reader would notice: which
 * sections are built, which tree row is marked, where focus goes and what gets copied. The tests
 * share one page, opened before them and closed after them. Each test begins with a fresh load of
 * its document through open, but the viewport and whatever the browser stores carry over from test
 * to test. Most checks wait or poll, since the page settles some time after an action.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type BuilderPage, openBuilderPage } from './builder-page'

let viewer: BuilderPage
beforeAll(async () => {
  viewer = await openBuilderPage('reference-preview.html')
})
afterAll(() => viewer.close())

/**
 * Resolving a bare query against the current address keeps the path and replaces the former query,
 * so it works from whichever document was shown last. The wait needs both a root that is no longer
 * busy and at least one operation, so callers can query sections at once.
 */
const open = async (document: string) => {
  await viewer.page.goto(new URL(`?document=${document}`, viewer.page.url()).href)
  await viewer.page.waitForSelector('.kre-oas-root[aria-busy=false] .kre-oas-operation')
  return viewer.page
}

test('a long document builds only the sections in view, and its tree follows the reader', async () => {
  const page = await open('81')
  const sections = () => page.$$eval('[data-op-section]', (all) => all.length)
  // Waits instead of asserting: a row that is never marked fails the test by running into the
  // time-out.
  const marked = (name: string) =>
    page.waitForSelector(`[role=treeitem][aria-selected=true][aria-label="GET ${name}"]`)
  expect(await sections()).toBeLessThan(10)
  await marked('Thing 1')

  // Every row that is marked from now on.
  await page.evaluate(() => {
    // Kept on window because later evaluate calls share nothing else with this one. Rows that lose
    // the mark are reported by the observer too, and only those that now hold it are recorded.
    const seen: (string | null)[] = []
    Object.assign(window, { seen })
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const row = target as Element
        if (row.getAttribute('aria-selected') === 'true') seen.push(row.getAttribute('aria-label'))
      }
    }).observe(document.querySelector('[role=tree]')!, { subtree: true, attributeFilter: ['aria-selected'] })
  })
  // A click made in the page itself, so the driver does not first scroll the row into view and
  // disturb what is being measured.
  await page.evaluate(() =>
    document.querySelector<HTMLElement>('[role=treeitem][aria-label="GET Thing 60"]')!.click(),
  )
  await page.waitForSelector('[data-op-section="get:/things/60"]')
  const seen = () => page.evaluate('seen')
  await expect.poll(seen).toEqual(['GET Thing 60'])
  // As long as the way there would take to mark others.
  await new Promise((done) => setTimeout(done, 1000))
  // The poll above is content with the first match. Only this second look would catch a row marked
  // later, during the scrolling.
  expect(await seen()).toEqual(['GET Thing 60'])
  // With focus on the scrolling region, Tab has to enter the section in view and not some control
  // further up in the document.
  await page.focus('.kre-oas-content')
  await page.keyboard.press('Tab')
  expect(await page.$$eval('[data-op-section="get:/things/60"] :focus', (all) => all.length)).toBe(1)

  // The section before comes to within 64 pixels of the top.
  await page.$eval('.kre-oas-content', (region) => {
    const section = region.querySelector('[data-op-section="get:/things/59"]')!
    // Moves the section's top to 60 pixels below the region's top. If it stands 500 above, the sum
    // is -500 - 60, so the region scrolls back by 560.
    region.scrollTop += section.getBoundingClientRect().top - region.getBoundingClientRect().top - 60
  })
  await marked('Thing 59')
  expect(await sections()).toBeLessThan(10)

  const place = () => page.$eval('.kre-oas-content', (region) => region.scrollTop)
  const before = await place()
  // An element without a box loses its scroll position. Hiding the root and showing it again must
  // therefore end at the same offset and the same marked row; the pauses give the page time to
  // react to each state.
  for (const style of ['display: none', '']) {
    await page.$eval('.kre-oas-root', (root, value) => root.setAttribute('style', value), style)
    await new Promise((done) => setTimeout(done, 300))
  }
  await expect.poll(place).toBe(before)
  await marked('Thing 59')
  expect(viewer.errors).toEqual([])
})

test('a schema that holds itself opens field by field; hostile descriptions do nothing', async () => {
  const page = await open('shop')
  const buttons = '[data-op-section=listPets] button'
  const openChildren = async (label: string, times: number) => {
    // Each round clicks the last button that still bears the label, and the count must be above
    // zero every time. Twelve rounds thus prove that a schema that refers to itself keeps offering
    // another level.
    for (let level = 0; level < times; level++) {
      const count = await page.evaluate(
        (selector, label) => {
          const closed = [...document.querySelectorAll<HTMLElement>(selector)].filter(
            (button) => button.textContent === label,
          )
          closed.at(-1)?.click()
          return closed.length
        },
        buttons,
        label,
      )
      expect(count).toBeGreaterThan(0)
      // Lets the page draw the newly opened level before the next round looks for its buttons.
      await page.evaluate(() => new Promise(requestAnimationFrame))
    }
  }
  await openChildren('Show child parameters', 12)

  await page.evaluate(() => {
    // Clicks every link in the description. A script run by one could change the title or raise an
    // error, and both are checked after the pause.
    for (const link of document.querySelectorAll<HTMLElement>('[data-op-section=removePet] a')) link.click()
  })
  await new Promise((done) => setTimeout(done, 300))
  expect(await page.title()).toBe('API reference')
  expect(
    await page.$$eval('[data-op-section=removePet] :is(script, [onerror], [href])', (all) => all.length),
  ).toBe(0)
  expect(viewer.errors).toEqual([])
})

test('in a narrow pane the navigation is a drawer that gives the focus back', async () => {
  const page = await open('shop')
  await page.setViewport({ width: 700, height: 800 })
  const button = await page.waitForSelector('[aria-label="Open navigation"]')
  await button!.focus()
  await page.keyboard.press('Enter')
  await page.waitForSelector('dialog[open] [role=tree]')
  await page.keyboard.press('Escape')
  // Enter goes to whatever has the focus, so the drawer can be opened a second time only once its
  // button has the focus back.
  await page.waitForFunction(() => document.activeElement?.getAttribute('aria-label') === 'Open navigation')
  await page.keyboard.press('Enter')
  await (await page.waitForSelector('dialog[open] [aria-label="POST Order a pet"]'))!.click()
  // Holds when the drawer is closed and the section's top lies between 6 pixels above and 54 below
  // the top of the content, which is 24 give or take 30.
  await page.waitForFunction(
    () =>
      !document.querySelector('dialog[open]') &&
      Math.abs(
        document.querySelector('[data-op-section=order]')!.getBoundingClientRect().top -
          document.querySelector('.kre-oas-content')!.getBoundingClientRect().top -
          24,
      ) < 30,
  )
  // Longer than its window, the page would be pushed up by the jump, and nobody could pull it down again.
  expect(await page.evaluate(() => document.documentElement.scrollHeight)).toBe(800)
})

test('programs stand beside the operations, in the language that the reader chose', async () => {
  const page = await open('shop')
  await page.setViewport({ width: 1050, height: 900 })
  // Without these permissions the page could not read the clipboard later, when the copied text is
  // compared.
  await page
    .browserContext()
    .overridePermissions(new URL(page.url()).origin, ['clipboard-read', 'clipboard-write'])
  // Gives an empty list for a section whose samples are not built, which is how the last operation
  // is shown to be untouched.
  const codeOf = (id: string) =>
    page.$$eval(`[data-op-section=${id}] .kre-oas-code-sample`, (all) => all.map((code) => code.textContent))
  const choose = async (label: string, option: string) => {
    await page.locator(`[data-op-section=addPet] ::-p-aria(${label}[role="combobox"])`).click()
    await page.locator(`::-p-aria(${option}[role="option"])`).click()
  }

  await expect.poll(() => codeOf('addPet')).toHaveLength(2)
  expect((await codeOf('addPet'))[0]).toContain("--header 'Content-Type: application/json'")
  // Nobody has been near the last one.
  expect(await codeOf('shopAgent')).toEqual([])

  // The language comes first, because the clients on offer depend on it.
  await choose('Code language', 'Python')
  await choose('HTTP client', 'Requests')
  await expect.poll(async () => (await codeOf('addPet'))[0]).toContain('import requests')

  // Both themes are in the same elements.
  const colored = await page.waitForSelector(
    '[data-op-section=addPet] .kre-oas-code-sample .shiki span[style]',
  )
  // Gives false once the element has left the page. A false would also differ from the former
  // colour, so the check after the poll rules it out: the same element must have changed its
  // colour.
  const color = () => colored!.evaluate((token) => token.isConnected && getComputedStyle(token).color)
  const before = await color()
  await page.locator('::-p-aria(Dark mode)').click()
  await expect.poll(color).not.toBe(before)
  expect(await color()).not.toBe(false)

  await page.locator('[data-op-section=addPet] ::-p-text(View as Markdown)').click()
  const shown = await page.waitForSelector('dialog[open] ::-p-aria(Operation Markdown)')
  await page.locator('dialog[open] ::-p-text(Copy for LLM)').click()
  await page.waitForSelector('dialog[open] ::-p-text(Copied!)')
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  expect(copied).toContain('# Add a pet\n\nPOST /pets')
  expect(copied).toContain('```python\n')
  expect(await shown!.evaluate((area) => (area as HTMLTextAreaElement).value)).toBe(copied)
  await page.keyboard.press('Escape')

  // Nothing is chosen after the reload, so Python and Requests must have been remembered.
  await page.reload()
  await page.waitForSelector('.kre-oas-code-sample ::-p-text(import requests)')
  expect(viewer.errors).toEqual([])
})
