/*
 * Tests the schema editor by what keys and mouse leave behind in the YAML text of the document.
 * The tests share one application, but each imports `shop.yaml` anew and reads it back as the
 * first document of the store. An edit may reach the text later than the key that caused it, so
 * the text is polled, and an edit is seen there before the next one that builds on it.
 */
import type { KeyInput } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')

/**
 * The text ends inside the properties of `Money`: appended lines with eight spaces become further
 * fields, and lines with four begin a new schema. Its comments and inline maps are there to be
 * kept by every edit.
 */
const shop = `openapi: 3.1.0 # the shop's own
info: {title: Shop, version: '1'}
paths:
  /orders:
    get:
      responses:
        '200': {description: ok}
components:
  schemas:
    Money:
      type: object
      properties:
        amount: {type: integer} # in cents
        currency: {type: string}
`

/** What somebody without a pointer designs, in the order of the keys. */
const designed = `    Order:
      type: object
      properties:
        id:
          type: integer
        customer:
          type: object
          properties:
            name:
              type: string
            email:
              type: string
        payments:
          type: array
          items:
            oneOf:
              - type: object
                properties: {}
              - type: object
                properties:
                  iban:
                    type: string
`

test('a nested object with a list of alternatives is designed by keyboard alone', async () => {
  const { page } = app
  const { keyboard } = page
  const press = async (...keys: KeyInput[]) => {
    for (const key of keys) await keyboard.press(key)
  }
  // Releases in reverse order, so that the modifier is still held while Enter goes down and up.
  async function chord(...keys: KeyInput[]) {
    for (const key of keys) await keyboard.down(key)
    for (const key of keys.toReversed()) await keyboard.up(key)
  }
  const focused = () =>
    page.evaluate(() => {
      // `||` also passes over empty strings, so an input without label or text is known by its
      // placeholder.
      const { ariaLabel, textContent } = document.activeElement!
      return ariaLabel || textContent || document.activeElement!.getAttribute('placeholder') || ''
    })
  async function tabTo(name: string) {
    const reached: string[] = []
    // Presses Tab before it looks, so an element that already has the focus does not count, and
    // the same name can be sought twice in a row. After 60 stops it gives up and names all it met.
    while (reached.length < 60) {
      await press('Tab')
      reached.push(await focused())
      if (reached.at(-1) === name) return
    }
    throw new Error(`Tab does not reach ${name}, but: ${reached.join(' | ')}`)
  }

  /** A frame or two after the key its page is there, and no stop on the way to its fields any more. */
  async function nextTab(name: string) {
    await press('ArrowRight')
    await expect
      .poll(() =>
        page.$eval(':focus', (tab) => {
          // The tab's text comes out only when the tab is selected and its panel is visible and no
          // Tab stop itself. Until then the value is falsy and the poll goes on.
          const shown = document.getElementById(tab.getAttribute('aria-controls') ?? '')
          return (
            tab.ariaSelected === 'true' && shown?.checkVisibility() && shown.tabIndex < 0 && tab.textContent
          )
        }),
      )
      .toBe(name)
  }

  const documents = await documentStoreOf(page)
  await documents.call('importText', 'shop.yaml', shop)
  const text = async () => (await documents.state()).documents[0]!.value
  // The import has to have arrived before `before` is taken, since the final comparison builds on
  // it.
  await expect.poll(text).toContain('openapi')
  const before = await text()
  await page.locator('::-p-aria([name="Schemas"][role="button"])').click()
  await page.waitForSelector('.kr-document-schemas')
  await tabTo('New schema')
  await keyboard.type('Order')
  await press('Enter')
  await page.waitForSelector('::-p-aria([name="Order"][role="region"])')

  await tabTo('Add field')
  await press('Enter')
  await keyboard.type('id')
  await press('Enter')
  // A single letter picks the type: `i` for integer, and further down `o` for object and `a` for
  // array. Shift+Enter then adds a sibling, Alt+Enter a field inside the object.
  await keyboard.type('i')
  await chord('Shift', 'Enter')
  await keyboard.type('customer')
  await press('Enter')
  await keyboard.type('o')
  await chord('Alt', 'Enter')
  await keyboard.type('name')
  await chord('Shift', 'Enter')
  await keyboard.type('email')
  // Climbs from `email` over `name` to `customer`, so that the next Shift+Enter adds `payments`
  // beside `customer` and not inside it.
  await press('Enter', 'ArrowUp', 'ArrowUp')
  await chord('Shift', 'Enter')
  await keyboard.type('payments')
  await press('Enter')
  await keyboard.type('a')

  // Moves on to the row of the array's items, because the alternatives belong under `items` and
  // not under `payments` itself.
  await press('ArrowDown')
  await tabTo('Advanced')
  await press('Enter')
  await page.waitForSelector('.kr-popover :focus')
  await tabTo('Core')
  await nextTab('Validation')
  await tabTo('Composition rules (allOf / anyOf / oneOf)')
  await press('Enter')
  await tabTo('allOf')
  await nextTab('anyOf')
  await nextTab('oneOf')
  await tabTo('Add oneOf item')
  await press('Enter')
  await tabTo('Add oneOf item')
  // The first Enter adds the second item, the next one opens it, so the focus must already have
  // moved to that item. The first item stays as it was added, with `properties: {}`.
  await press('Enter', 'Enter')
  await page.waitForSelector('.kr-popover .kr-popover :focus')
  await tabTo('Add property')
  await press('Enter')
  await page.waitForSelector('.schemaPropertyRow input:focus')
  await keyboard.type('iban')
  await press('Enter')
  // Each Escape closes one popover and gives the focus back to the button that opened it. The wait
  // in between keeps the second from coming too early.
  await press('Escape')
  await expect.poll(focused).toBe('Configure oneOf item 2')
  await press('Escape')
  await expect.poll(focused).toBe('Advanced')
  // Exactly the old text plus the new schema: nothing that was there before may be reformatted.
  await expect.poll(text).toBe(before + designed)
  expect(await findings(page)).toEqual([])
})

test('fields are dragged among their siblings, and the last edits taken back', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  // Each field carries its own name as a comment, by which `order` reads the sequence. A field
  // that moved without its comment would therefore show up as out of order.
  const fields = ['a', 'b', 'c', 'd'].map((name) => `        ${name}: {type: string} # ${name}\n`)
  const text = async () => (await documents.state()).documents[0]!.value
  await documents.call('importText', 'shop.yaml', shop + fields.join(''))
  await page.locator('::-p-aria([name="Schemas"][role="button"])').click()
  await page.waitForSelector('.kr-document-schemas li')
  // Until the dialog stands still.
  await page.waitForFunction(() => document.getAnimations().length === 0)

  async function drag(name: string, onto: string) {
    const boxOf = async (selector: string) => (await (await page.waitForSelector(selector))!.boundingBox())!
    const grip = await boxOf(`li[aria-label="${name}"] .kr-schema-grip`)
    const target = await boxOf(`li[aria-label="${onto}"]`)
    await page.mouse.move(grip.x + 6, grip.y + 12)
    await page.mouse.down()
    // Several small moves, as a hand would make them. The button is let go only once a drop target
    // is marked, or the drag would end without effect.
    await page.mouse.move(target.x + 60, target.y + 12, { steps: 5 })
    await page.waitForSelector('[data-drop]')
    await page.mouse.up()
  }
  // Finds only a single letter from a to d that ends its line after `# `, so the comments in
  // `shop` do not count.
  const order = async () => (await text()).match(/(?<=# )[a-d]$/gm)?.join('')
  // Dragged down, a field lands behind its target: `abcd` becomes `bcad`. Dragged up, it lands
  // before it, so `d` onto `c` then gives `bdca`.
  await drag('a', 'c')
  await expect.poll(order).toBe('bcad')
  await drag('d', 'c')
  await expect.poll(order).toBe('bdca')
  // The second press has to follow soon.
  await page.locator(`li[aria-label="b"] [data-cell="delete"]`).click({ count: 2 })
  await expect.poll(order).toBe('dca')
  // One undo for each edit, newest first: the deletion, the second drag, the first drag.
  for (const expected of ['bdca', 'bcad', 'abcd']) {
    await page.keyboard.down('Control')
    await page.keyboard.press('z')
    await page.keyboard.up('Control')
    await expect.poll(order).toBe(expected)
  }
  // With the comments of what had gone.
  expect(await text()).toBe(shop + fields.join(''))
})

test('beside the table, undo takes back what a form did, and touches no field that was typed in before', async () => {
  const { page } = app
  const documents = await documentStoreOf(page)
  const text = async () => (await documents.state()).documents[0]!.value
  await documents.call('importText', 'shop.yaml', shop)
  // Chains the clicks, so that each one starts only after the one before has succeeded.
  const click = (...names: string[]) =>
    names.reduce(
      (before, name) => before.then(() => page.locator(`::-p-text(${name})`).click()),
      Promise.resolve(),
    )
  await click('Schemas', 'Add field')
  await page.waitForSelector('li[aria-label="newField"] input:focus')
  await page.keyboard.type('tax')
  await page.keyboard.press('Enter')
  const named = `${shop}        tax:\n          type: string\n`
  await expect.poll(text).toBe(named)

  await click('Configure constraints', 'Validation', 'Composition rules', 'Add allOf item')
  await expect.poll(text).toContain('allOf')
  await page.keyboard.down('Control')
  await page.keyboard.press('z')
  await page.keyboard.up('Control')
  // A single undo has to lead back to the text with `tax` in it. If it also took back the typed
  // name, `newField` would stand there again.
  await expect.poll(text).toBe(named)
})
