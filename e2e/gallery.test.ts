/*
 * Tries out dialogs, a popover, menus, messages and a splitter on one gallery page, mainly for
 * focus, keys and layering. The page is opened once and shared, so every test is followed by
 * Escape presses and a check for page errors. `press` gives the page time to draw after each key,
 * while `pressAll` leaves that out on purpose to imitate haste. `layersAre` and `focusIsOn` then
 * wait for the outcome, so no test needs fixed pauses.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { accessFindings, type BuilderPage, openBuilderPage } from './builder-page'

let gallery: BuilderPage
beforeAll(async () => {
  gallery = await openBuilderPage('gallery.html')
})
afterEach(async () => {
  // What a failed test leaves open is no concern of the next.
  await press('Escape', 'Escape', 'Escape')
  expect(gallery.errors).toEqual([])
})
afterAll(() => gallery.close())

/**
 * Finds by accessible role and name, so a control that lost either is not found and the test fails
 * by timeout.
 */
const control = (role: string, name: string) =>
  gallery.page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`, { visible: true })

/**
 * Sends keys one by one. The timer set inside the frame callback fires after that frame's other
 * callbacks, so a focus move requested by one key is done before the next is sent.
 */
async function press(...keys: Parameters<typeof gallery.page.keyboard.press>[0][]) {
  for (const key of keys) {
    await gallery.page.keyboard.press(key)
    // Menus move their focus in the next frame.
    await gallery.page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))))
  }
}

/** Waits until the control with this name has the focus, or a layer with it holds the focus. */
const focusIsOn = (name: string) =>
  gallery.page.waitForFunction(
    (name) => {
      // The label wins over the text, and the match is exact. An element with an `aria-label` is
      // never found by its text.
      const element = document.activeElement
      return (element?.getAttribute('aria-label') ?? element?.textContent) === name
    },
    {},
    name,
  )

/**
 * Counts what is in the page, visible or not, so zero is reached only when a closed layer has been
 * removed.
 */
const layers = () =>
  gallery.page.$$eval(
    '[role=dialog], [role=alertdialog], [role=menu], [role=listbox]',
    (found) => found.length,
  )
const layersAre = (count: number) => expect.poll(layers).toBe(count)

test.each(['Light', 'Dark'])('axe has no serious findings in the %s theme', async (theme) => {
  await (await control('radio', theme))!.click()
  // The theme must be in place before the check, or colours of the previous one would be measured.
  await gallery.page.waitForSelector(`html[data-theme=${theme.toLowerCase()}]`)
  expect(await accessFindings(gallery.page)).toEqual([])
})

test.each([
  ['Edit server', 'Address'],
  ['Delete document', 'Cancel'],
  ['Display', 'Apply'],
  ['Sort by', 'Sort by'],
])('"%s" opens by key, takes the focus and gives it back', async (opener, first) => {
  await (await control('button', opener))!.focus()
  await press('Enter')
  // For `Sort by` the expected name is the same with the menu open and closed, so only the count
  // of layers tells the two states apart.
  await layersAre(1)
  await focusIsOn(first)
  await press('Escape')
  await layersAre(0)
  await focusIsOn(opener)
})

/** Without a glance at the screen. */
const pressAll = (...keys: Parameters<typeof gallery.page.keyboard.press>[0][]) =>
  Promise.all(keys.map((key) => gallery.page.keyboard.press(key)))

test('what is pressed in haste reaches the dialog or popover that it opens', async () => {
  await (await control('button', 'Edit server'))!.focus()
  await pressAll('Enter', 'a', 'b')
  // `ab` means that neither letter was lost or swapped, though both were sent without waiting for
  // the dialog to open.
  await expect.poll(() => gallery.page.$eval('[role=dialog] input', ({ value }) => value)).toBe('ab')

  // The first control of the dialog above it closes that one alone.
  await (await control('button', 'Certificates'))!.focus()
  await pressAll('Enter', 'Enter')
  await layersAre(1)
  await focusIsOn('Certificates')
  await press('Escape')
  await layersAre(0)
  await focusIsOn('Edit server')

  await (await control('button', 'Display'))!.focus()
  // The first Enter opens the popover, the second lands on `Apply`, its first control, and closes
  // it again.
  await pressAll('Enter', 'Enter')
  await layersAre(0)
  await focusIsOn('Display')
})

test('what is pressed in haste reaches the menu that it opens', async () => {
  const { keyboard } = gallery.page
  const marked = () =>
    gallery.page.$$eval('[data-highlighted]', (entries) => entries.map(({ textContent }) => textContent))

  await (await control('button', 'Sort by'))!.focus()
  await pressAll('Enter', 'ArrowDown')
  await expect.poll(marked).toEqual(['Path'])
  await press('Escape')
  await layersAre(0)

  await (await control('button', 'Right-click here'))!.focus()
  await Promise.all([keyboard.down('Shift'), keyboard.press('F10'), keyboard.up('Shift')])
  // `m` jumps to `Move to`, ArrowRight opens its submenu and `s` jumps to `Stores`. Both stay
  // marked, as the parent entry keeps its mark while its submenu is open.
  await pressAll('m', 'ArrowRight', 's')
  await expect.poll(marked).toEqual(['Move to', 'Stores'])
  await pressAll('ArrowLeft', 'ArrowUp')
  await expect.poll(marked).toEqual(['Duplicate'])
  await press('Escape')
  await layersAre(0)
})

test('a context menu in a dialog can be seen, and Escape closes one layer at a time', async () => {
  const { page } = gallery
  await (await control('button', 'Edit server'))!.focus()
  await press('Enter')
  await (await control('button', 'Right-click in the dialog'))!.click({ button: 'right' })
  const entry = await control('menuitem', 'Duplicate')
  const isOnTop = () =>
    entry!.evaluate((element) => {
      // Asks which element lies topmost at the middle of the entry. For an entry at x 100 that is
      // 80 wide, that is x 140. If the dialog covered the menu, an element outside the entry would
      // be returned.
      const { x, y, width, height } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
  await expect.poll(isOnTop).toBe(true)

  await press('ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowRight')
  await control('menuitem', 'Stores')
  // One Escape closes the menu together with its submenu, and the dialog below stays: one layer is
  // left.
  await press('Escape')
  await layersAre(1)
  await focusIsOn('Right-click in the dialog')

  await (await control('button', 'Certificates'))!.focus()
  await press('Enter')
  await layersAre(2)
  await press('Escape')
  await layersAre(1)
  await focusIsOn('Certificates')

  // The list of a select belongs to the dialog, whose outside is inert.
  await (await control('combobox', 'Server environment'))!.focus()
  // `p` jumps to the entry that starts with it, and the second Enter chooses it.
  await press('Enter', 'p', 'Enter')
  await expect
    .poll(() => page.$eval('[role=dialog] [role=combobox]', (select) => select.textContent))
    .toBe('Production')
  await press('Escape')
  await layersAre(0)
  await focusIsOn('Edit server')
})

test('a menu entry that asks back acts at the second press; one may lead to a dialog', async () => {
  const opener = (await control('button', 'Right-click here'))!
  const lastChoice = () => opener.evaluate((button) => button.nextElementSibling!.textContent)

  await opener.focus()
  await opener.click({ button: 'right' })
  await control('menu', 'Operation')
  // End goes to the last entry. The first Enter only turns it into `Confirm?`, so the last choice
  // must still be unchanged.
  await press('End', 'Enter')
  await control('menuitem', 'Confirm?')
  expect(await lastChoice()).toBe('Last choice: nothing yet')
  await press('Enter')
  await layersAre(0)
  expect(await lastChoice()).toBe('Last choice: Delete')
  await focusIsOn('Right-click here')

  // A second right click, beside the first, moves the menu.
  await opener.click({ button: 'right' })
  await control('menu', 'Operation')
  // The offset counts from the corner of the button, while the first click went to its middle, so
  // the two points differ.
  await opener.click({ button: 'right', offset: { x: 4, y: 4 } })
  await control('menu', 'Operation')
  await press('Home', 'Enter')
  await focusIsOn('Name')
  await press('Escape')
  await focusIsOn('Right-click here')
})

test('an error stays readable and can be dismissed over a dialog', async () => {
  const { page } = gallery
  const once = await control('button', 'Show one of a kind')
  const always = await control('button', 'Show an error')
  const dialog = await control('button', 'Edit server')
  // Two clicks on the first button yield one message, three on the second yield three. Of these
  // four, three are shown at a time.
  for (const button of [once, once, always, always, always]) await button!.click()
  // They stay for as long as the pointer rests on them.
  await page.locator('.kr-toast').hover()
  await page.waitForFunction(() => document.querySelectorAll('.kr-toast').length === 3)
  await dialog!.focus()
  await press('Enter')
  await control('dialog', 'Edit server')
  await page.locator('.kr-toast [aria-label=Close]').click()
  // The fourth had to wait for a place.
  await page.waitForFunction(() => document.querySelectorAll('.kr-toast[data-state=open]').length === 3)
  await press('Escape')
  await layersAre(0)
})

test('a splitter moves by keys and returns to its sizes by a double click', async () => {
  const handle = (await control('separator', 'Resize list and text'))!
  const share = () => handle.evaluate((element) => Number(element.getAttribute('aria-valuenow')))
  // 30 is the size that the double click has to bring back at the end.
  expect(await share()).toBe(30)
  await handle.focus()
  await press('ArrowRight', 'ArrowRight')
  await expect.poll(share).toBeGreaterThan(30)
  await handle.click({ count: 2 })
  await expect.poll(share).toBe(30)
})

test('without motion a dialog still goes', async () => {
  const { page } = gallery
  // With reduced motion there may be no animation whose end could trigger the removal, so the
  // dialog has to leave the page without one.
  await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }])
  await (await control('button', 'Edit server'))!.click()
  await layersAre(1)
  await press('Escape')
  await layersAre(0)
})
