/*
 * Tries the tree component in a real browser, on a gallery page opened once and shared by the
 * tests. One tree is a very long list of which just a small part exists as elements; the other
 * holds the tags and operations of a document. The tests work with real keys and mouse moves and
 * then read rows, focus and the reported patch from the page. As they share the page, what one
 * leaves behind is where the next one starts.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type BuilderPage, openBuilderPage } from './builder-page'

let gallery: BuilderPage
beforeAll(async () => {
  gallery = await openBuilderPage('gallery.html')
})
afterAll(() => gallery.close())

const long = '#tree-long [role=tree]'
const tags = '#tree-operations [role=tree]'
/**
 * Gives the ids of the rows that exist as elements, in page order. Rows scrolled out of a long
 * list are missing from it.
 */
const rowsOf = (tree: string) =>
  gallery.page.$$eval(`${tree} [role=treeitem]`, (rows) =>
    rows.map((row) => row.getAttribute('data-node-id')),
  )
const focusIsOn = (name: string) =>
  gallery.page.waitForFunction(
    (name) => document.activeElement?.getAttribute('aria-label') === name,
    {},
    name,
  )

test('a long list builds only what can be seen and never shows a blank', async () => {
  // The list goes up to Row 100000, yet 31 rows are built.
  expect(await rowsOf(long)).toHaveLength(31)
  const blanks = await gallery.page.$eval(long, async (tree) => {
    tree.scrollIntoView({ block: 'center' })
    const { left, top, height } = tree.getBoundingClientRect()
    // A point is blank if no row lies under it. It is taken 40 pixels from the left edge of the
    // tree.
    const isBlank = (y: number) => !document.elementFromPoint(left + 40, top + y)?.closest('[role=treeitem]')
    // Looks near the top edge, in the middle and near the bottom edge, so one look adds between 0
    // and 3.
    const blanksNow = () => [2, height / 2, height - 2].filter(isBlank).length
    let blanks = 0
    for (let jump = 1; jump <= 40; jump++) {
      // The remainder keeps each jump inside the list while the large factor throws it far from
      // the last one, so rows built for the old place are of no help.
      tree.scrollTop = (jump * 611_953) % tree.scrollHeight
      // First as the browser shows it before the page could follow, then after.
      blanks += blanksNow()
      await new Promise(requestAnimationFrame)
      blanks += blanksNow()
    }
    // Back to the top, since the next test clicks the first row and that has to be built.
    tree.scrollTop = 0
    return blanks
  })
  expect(blanks).toBe(0)
})

test('keys reach rows that are not built', async () => {
  const { page } = gallery
  // Ids count from 0 and labels from 1, so row-0 is Row 1.
  await (await page.waitForSelector(`${long} [data-node-id=row-0]`))!.click()
  await page.keyboard.press('End')
  await focusIsOn('Row 100000')
  await page.keyboard.press('ArrowUp')
  await focusIsOn('Row 99999')
  await page.keyboard.press('Home')
  await focusIsOn('Row 1')

  // The row with the focus leaves the page; the next key goes on from it.
  await page.$eval(long, (tree) => {
    tree.scrollTop = 1_000_000
  })
  // With its row gone the focus falls back to the tree itself, which remembers the place: the next
  // ArrowDown goes from Row 1 to Row 2.
  await focusIsOn('Tree navigation')
  await page.keyboard.press('ArrowDown')
  await focusIsOn('Row 2')
})

test('a tag dragged to the top is reported as a move in the document', async () => {
  const { page } = gallery
  await page.$eval(tags, (tree) => tree.scrollIntoView({ block: 'center' }))
  await page.hover(`${tags} [data-node-id=Customers]`)
  const place = async (selector: string) => (await (await page.$(`${tags} ${selector}`))!.boundingBox())!
  const handle = await place('[data-node-id=Customers] .kre-tree-dragHandle')
  const first = await place('[data-node-id=Pets]')
  await page.mouse.move(handle.x + handle.width / 2, handle.y + handle.height / 2)
  await page.mouse.down()
  // Several small moves, as a drag needs movement and not just a new position. The last one ends 4
  // pixels below the top edge of the first row, which means before it.
  await page.mouse.move(first.x + 60, first.y + 6, { steps: 5 })
  await page.mouse.move(first.x + 60, first.y + 4)
  // The button is let go only when the indicator shows, otherwise the drop could come before the
  // tree knows its target.
  await page.waitForSelector(`${tags} [data-node-id=Pets].kre-tree-dropIndicatorBefore`)
  await page.mouse.up()
  await page.waitForFunction(
    (patch) => document.querySelector('#tree-report')?.textContent === patch,
    {},
    '[{"op":"move","from":["tags",2],"path":["tags",0]}]',
  )
  expect((await rowsOf(tags))[0]).toBe('Customers')
})

test('a search opens what it finds and gives the old expansion back', async () => {
  const { page } = gallery
  // This click leaves Orders closed, as the next check shows, so the search has something to open.
  await page.click(`${tags} [data-node-id=Orders]`)
  const before = await rowsOf(tags)
  expect(before).not.toContain('get:List orders')
  await page.type('#tree-operations input', 'list o')
  // Two rows remain: the operation that matches and the tag that holds it.
  await page.waitForFunction(
    (tree) => document.querySelectorAll(`${tree} [role=treeitem]`).length === 2,
    {},
    tags,
  )
  expect(await rowsOf(tags)).toEqual(['Orders', 'get:List orders'])
  // One Backspace for each of the six characters, so the field is emptied as a person would do it.
  for (const _ of 'list o') await page.keyboard.press('Backspace')
  await page.waitForFunction(
    (tree, count) => document.querySelectorAll(`${tree} [role=treeitem]`).length === count,
    {},
    tags,
    before.length,
  )
  expect(await rowsOf(tags)).toEqual(before)
})

test('the context menu works by keyboard alone and gives the focus back', async () => {
  const { page } = gallery
  const focusedText = () => page.evaluate(() => document.activeElement?.textContent)
  await page.focus(`${tags} [data-node-id=Orders]`)
  await page.keyboard.down('Shift')
  await page.keyboard.press('F10')
  await page.keyboard.up('Shift')
  await page.waitForSelector('[role=menu]')
  expect(await focusedText()).toBe('Rename')
  await page.keyboard.press('ArrowUp')
  expect(await focusedText()).toBe('Delete')
  // Enter on Delete does not delete yet; the entry turns into a question. Escape then closes the
  // whole menu and not just the question.
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => document.activeElement?.textContent === 'Confirm?')
  await page.keyboard.press('Escape')
  await focusIsOn('Orders')
  expect(await page.$('[role=menu]')).toBeNull()
})
