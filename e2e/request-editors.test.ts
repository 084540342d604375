/*
 * Types, clicks and moves focus in the request editors of a preview page and checks both what is
 * shown and what the owner of the data was told. One page serves all tests; each picks its scene
 * through show, which leaves the current scene first so that no state is carried over. The page
 * exposes the owner's state as globals, which the tests read by evaluating their names. Since
 * owners may answer late, stored values are mostly polled.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Parameter } from '../src/openapi/document'
import type { ParameterValues } from '../src/request/model/saved-debug-request'
import { accessFindings, type BuilderPage, openBuilderPage } from './builder-page'

let editors: BuilderPage
beforeAll(async () => {
  editors = await openBuilderPage('request-preview.html')
})
afterAll(() => editors.close())

/**
 * The event is dispatched in the page, so neither the pointer nor the layout plays a part. The
 * text must match a radio exactly; if none does, the call throws.
 */
const choose = (option: string) =>
  editors.page.$$eval(
    'nav [role=radio]',
    (all, text) =>
      all
        .find((radio) => radio.textContent === text)!
        .dispatchEvent(new MouseEvent('click', { bubbles: true })),
    option,
  )
/** Each time anew. */
const show = async (scene: string) => {
  // Passes through another scene so that the wanted one is built again even if it is already open.
  // The way round is auth, except for auth itself, which goes by fields.
  await choose(scene === 'auth' ? 'fields' : 'auth')
  await choose(scene)
}
const named = (name: string) => editors.page.waitForSelector(`[aria-label="${name}"]`)
const click = async (name: string) => (await named(name))!.click()
const press = async (text: string) => (await editors.page.waitForSelector(`::-p-text(${text})`))!.click()
/**
 * Types into whatever has the focus, so a field must be clicked or focused before.
 */
const type = (text: string) => editors.page.keyboard.type(text, { delay: 20 })
/**
 * The type is the caller's claim and is not checked: it has to suit the scene that is open.
 */
const owned = <Value>() => editors.page.evaluate('owned') as Promise<Value>
const textOf = (name: string) => editors.page.$eval(`[aria-label="${name}"]`, (field) => field.textContent)
const topOf = (name: string) =>
  editors.page.$eval(`[aria-label="${name}"]`, (field) => field.getBoundingClientRect().top)

test('a field completes variables, and explains them without telling a secret', async () => {
  await show('fields')
  await click('URL')
  await editors.page.keyboard.press('End')
  await type('&x={{ba')
  await editors.page.waitForSelector('.kr-variable-completions [aria-selected]')
  // The list takes no key in the moment it appears.
  await new Promise((done) => setTimeout(done, 100))
  await editors.page.keyboard.press('Enter')
  // The typed {{ba must be replaced as a whole: the pattern ends right after the closing braces,
  // so leftovers or doubled braces would fail.
  await expect.poll(() => owned()).toMatch(/&x=\{\{baseUrl\}\}$/)

  await (await editors.page.$('[data-variable-name=apiToken]'))!.hover()
  const card = await editors.page.waitForSelector('.kr-variable-card')
  // Reads the outer markup, so attributes count as well as text. The s flag lets the dot cross
  // line breaks, and the look-ahead thus runs to the end of the card.
  expect(await card!.evaluate((element) => element.outerHTML)).toMatch(/apiToken(?!.*sk_live)/s)
})

test('a long value floats over the rows below while it is edited', async () => {
  await show('fields')
  // Taken before editing: an equal top afterwards means that the long value took no room from the
  // rows below.
  const below = await topOf('Cell 3')
  await click('Cell 2')
  await editors.page.waitForSelector(':popover-open [aria-label="Cell 2"]')
  await type('typed')
  expect(await textOf('Cell 2')).toContain('typed')
  expect(await topOf('Cell 3')).toBe(below)
  await editors.page.keyboard.press('Tab')
  await editors.page.waitForSelector(':popover-open', { hidden: true })
})

test('an owner that answers late takes nothing back, and gets the outcome of an input method alone', async () => {
  await show('fields')
  await click('Slow owner')
  await type('faster than its owner')
  // Composition by an input method is no series of key presses, so it is sent through the
  // browser's debugging protocol.
  const keyboard = await editors.page.createCDPSession()
  // Each step replaces the one before it: n, ni, ni hao. The text inserted afterwards takes the
  // place of the composition and ends it.
  for (const text of ['n', 'ni', 'ni hao']) {
    const end = text.length
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end })
  }
  await keyboard.send('Input.insertText', { text: ' 你好' })
  // As long as the owner needs for all of its answers.
  await new Promise((done) => setTimeout(done, 1000))
  expect(await textOf('Slow owner')).toBe('faster than its owner 你好')
  // The last two reports lie directly next to each other, so the owner never heard of a state in
  // between, such as one ending in ni.
  expect(await editors.page.evaluate('heard.slice(-2)')).toEqual([
    'faster than its owner',
    'faster than its owner 你好',
  ])
})

type Table = { parameters: Parameter[]; values: ParameterValues }
/**
 * Values are keyed by the JSON of place and name, for example ["query","limit_rows"]. A key
 * without a value gives undefined, so this can be polled.
 */
const storedValue = async (name: string) =>
  (await owned<Table>()).values[JSON.stringify(['query', name])]?.value

test('a value follows its parameter, and one that was made up is typed over', async () => {
  await show('parameters')
  await click('Value for limit')
  await type('0')
  await click('Name for limit')
  await editors.page.keyboard.press('End')
  await type('_rows')
  // The typed 0 has made the value 200, and after the renaming it must be found under the new
  // name.
  await expect.poll(() => storedValue('limit_rows')).toBe('200')

  for (const name of ['q', 'user_id', 'born_after']) await click(`Select ${name}`)
  await press('Generate values')
  await expect.poll(() => storedValue('user_id')).toMatch(/^usr_[a-z0-9]{10}$/)
  expect(await storedValue('born_after')).toMatch(/^\d{4}-\d\d-\d\d$/)
  await click('Value for q')
  // Selects all of q's generated value, so that the typing replaces it and does not add to it.
  await editors.page.keyboard.down('Control')
  await editors.page.keyboard.press('a')
  await editors.page.keyboard.up('Control')
  await type('mine')
  await expect.poll(() => storedValue('q')).toBe('mine')

  // The handle works by keys too: one ArrowUp moves q a place up, ahead of limit_rows, in the
  // stored list itself.
  await (await named('Drag q'))!.focus()
  await editors.page.keyboard.press('ArrowUp')
  const { parameters } = await owned<Table>()
  expect(parameters.map(({ name }) => name).slice(0, 2)).toEqual(['q', 'limit_rows'])
})

test('of many parameters only those in view are built', async () => {
  await show('many')
  const rows = () => editors.page.$$eval('tbody tr[data-item]', (all) => all.length)
  await expect.poll(rows).toBeGreaterThan(15)
  expect(await rows()).toBeLessThan(50)
  // The last row does not exist until the pane is scrolled there; the click below waits for it to
  // be built.
  await editors.page.$eval('main', (pane) => pane.scrollTo(0, pane.scrollHeight))
  await click('Name for parameter_200')
  expect(await rows()).toBeLessThan(50)
  expect(editors.errors).toEqual([])
})

test('messages are written, named, ordered and removed without a pointer', async () => {
  await show('websocket')
  const { keyboard } = editors.page
  const rows = () =>
    editors.page.$$eval('.kr-message-row [aria-pressed]', (all) => all.map((tab) => tab.ariaLabel))
  // The first message is confirmed with its offered name, Message 1. For the second, typing
  // replaces the offered name with Ping.
  await press('Add message')
  await keyboard.press('Enter')
  await press('Add message')
  await type('Ping')
  await keyboard.press('Enter')
  await expect.poll(rows).toEqual(['Message 1', 'Ping'])

  await (await named('Drag to reorder Ping'))!.focus()
  await keyboard.press('ArrowUp')
  await expect.poll(rows).toEqual(['Ping', 'Message 1'])

  await (await named('Message actions for Ping'))!.focus()
  await keyboard.press('Enter')
  // The keys that follow belong to the menu, so it must have the focus first; sent too early they
  // would reach the button.
  await editors.page.waitForFunction(() => document.activeElement?.role === 'menu')
  for (const key of ['ArrowDown', 'Enter'] as const) await keyboard.press(key)
  await editors.page.waitForFunction(() => document.activeElement?.ariaLabel === 'Message name')
  await type('Heartbeat')
  await keyboard.press('Enter')
  await expect.poll(rows).toEqual(['Heartbeat', 'Message 1'])
})

test('a failed request leads to the setting that is to blame', async () => {
  await show('request')
  await press('Open the time-out')
  await editors.page.waitForFunction(
    () => document.activeElement?.getAttribute('data-request-setting') === 'timeoutMs',
  )
})

test.each(['light', 'dark'])('axe has no serious findings in the %s theme', async (theme) => {
  await choose(theme)
  for (const scene of ['request', 'websocket', 'fields', 'design', 'auth']) {
    await show(scene)
    // The scene is passed as the message, so a failure in this loop tells where it happened.
    expect(await accessFindings(editors.page), scene).toEqual([])
  }
})
