/*
 * Works the source editor in a preview page with real keys and clicks, and compares the text that
 * the editor's owner holds with the one expected. One page serves the whole file, so a test begins
 * by showing a scene or opening a text, which replaces what the test before left. The helpers then
 * act on what is on the screen: `goTo` places the cursor and gives the editor the focus that
 * `press` and `paste` need. The owner learns of changes with a delay, which is why texts are
 * mostly polled.
 */
import type { KeyInput } from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { accessFindings, type BuilderPage, openBuilderPage } from './builder-page'

let preview: BuilderPage
beforeAll(async () => {
  preview = await openBuilderPage('editor-preview.html')
})
afterEach(() => expect(preview.errors).toEqual([]))
// This runs even if opening the page failed, and then `preview` is still unset.
afterAll(() => preview?.close())

const control = (role: string, name: string) =>
  preview.page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`)

async function show(scene: string) {
  await (await control('radio', scene))!.click()
  // Waits for a drawn piece of text, as the editor's lines can be there before their content.
  await preview.page.waitForSelector('.monaco-editor .view-line span')
}

/** Opens any text in the source editor of OpenAPI documents. */
async function openText(text: string) {
  await preview.page.evaluate((source) => openSource(source), text)
}

/** Puts the cursor at the end of the line that holds the text. */
async function goTo(text: string, side = '') {
  // The editor writes blanks as no-break spaces.
  await preview.page.locator(`${side} .view-line ::-p-text(${text.replaceAll(' ', '\u00A0')})`).click()
  // The click lands somewhere within the text found; End makes the position certain. A part of the
  // line is therefore enough to name it.
  await preview.page.keyboard.press('End')
}

/**
 * The last key is struck while the ones before it are held, and these are let go in reverse order.
 * For Control and z that is: Control down, z struck, Control up.
 */
async function press(...keys: KeyInput[]) {
  const last = keys.pop()!
  for (const key of keys) await preview.page.keyboard.down(key)
  await preview.page.keyboard.press(last)
  for (const key of keys.reverse()) await preview.page.keyboard.up(key)
}

/** The text as the editor's owner knows it. */
const text = () => preview.page.evaluate(() => ownedText)
/**
 * A closed list gives an empty array, just as one without entries does.
 */
const suggestions = () =>
  preview.page.$$eval('.suggest-widget.visible .label-name', (names) => names.map((name) => name.textContent))

/** What the panel under the editor lists. */
async function problems() {
  const toggle = await control('button', 'Toggle diagnostics')
  // The button toggles, so a click on an open panel would close it.
  if ((await toggle!.evaluate((button) => button.ariaExpanded)) === 'false') await toggle!.click()
  return preview.page.$$eval('.kre-diagnostics-item', (items) => items.map((item) => item.textContent))
}

const pets = `openapi: 3.1.0
info: { title: Pets, version: 1.0.0 }
paths:
  /pets:
    get:
      parameters:
        - name: limit
          in: query
          schema: { type: integer }
`

test('a mistake in a parameter is marked at its place until it is mended', async () => {
  const { page } = preview
  await openText(pets)
  // Finds the line by a part that is the same before and after the mistake. The cursor goes behind
  // `query`, and Backspace and x make it `querx`.
  await goTo('in: quer')
  await press('Backspace')
  await press('x')
  await page.waitForSelector('.kre-editor-wrapper .squiggly-error')
  await expect
    .poll(problems)
    .toEqual([
      'Value must be one of: query, header, path, cookie. Replace the value with one of the allowed values.Line 8, Column 11LocateFix',
    ])
  await goTo('in: quer')
  await press('Backspace')
  await press('y')
  await page.waitForSelector('.squiggly-error', { hidden: true })
})

test('in a long document, too, words are offered and mistakes marked, which move with their lines', async () => {
  const { page } = preview
  const path = (at: number) =>
    `  /p${at}:\n    get:\n      summary: ${'x'.repeat(3000)}\n      tags: [shop]\n`
  // Some 900,000 characters in 300 paths.
  const paths = Array.from({ length: 300 }, (_, at) => path(at)).join('')
  await openText(`${pets}${paths}components: {}\n`)
  await goTo('in: query')
  await press('Enter')
  await page.keyboard.type('exp', { delay: 30 })
  await expect.poll(async () => (await suggestions())[0]).toBe('explode')
  await press('Enter')
  // Accepting `explode` may bring up a list of its values. It has to be closed, so that the wrong
  // value stays as typed.
  await press('Escape')
  await page.keyboard.type('maybe')
  await expect.poll(async () => (await problems()).join(), { timeout: 10_000 }).toContain('Line 9,')
  await goTo('openapi: 3.1.0')
  await press('Enter')
  await expect
    .poll(async () => (await problems()).join(), { interval: 20, timeout: 500 })
    .toContain('Line 10,')
})

test('what is still being written is no mistake until the writer rests', async () => {
  const { page } = preview
  await openText(pets)
  await goTo('schema: { type: integer }')
  await page.evaluate(() => {
    // A mark that came and went between two looks would be missed, so an observer notes the first
    // one on the body for the check below.
    new MutationObserver((_, observer) => {
      if (!document.querySelector('.squiggly-error')) return
      document.body.dataset.disturbed = 'true'
      observer.disconnect()
    }).observe(document.body, { subtree: true, childList: true })
  })
  await press('Enter')
  // Takes the new line back one step of indentation, to where the dash of a further parameter
  // belongs.
  await press('Backspace')
  for (const part of ['- ', 'name:', ' cou', 'nt']) {
    await page.keyboard.type(part)
    // Longer than the editor waits before it looks.
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
  expect(await page.evaluate(() => document.body.dataset.disturbed)).toBeUndefined()
  // `- name: count` still lacks its `in`, so the mark has to appear once the typing rests.
  await page.waitForSelector('.squiggly-error')
})

test('Locate leads to a mistake; Fix mends it in one step that can be undone', async () => {
  const { page } = preview
  await show('json')
  const before = await text()
  await (await control('button', 'Toggle diagnostics'))!.click()
  await page.locator('.kre-diagnostics-item ::-p-text(Locate)').click()
  // The typed character shows where Locate has put the cursor: right in front of the property.
  await page.keyboard.type('!')
  await expect.poll(text).toContain('!"status": "payed"')
  // The text is now as it was before, so that one undo after the fix can be compared with
  // `before`.
  await press('Backspace')

  await page.locator('.kre-diagnostics-btn-fix:enabled').click()
  await expect.poll(text).toContain('"customer": {')
  expect(JSON.parse(await text())).toMatchObject({ id: 4711, customer: { name: 'string' } })
  await press('Control', 'z')
  await expect.poll(text).toBe(before)
})

test('Format keeps comments and numbers; one undo brings the old text back', async () => {
  // Reading and rewriting the values as numbers would round the first and turn 1.0 into 1. The
  // keys are out of alphabetical order on purpose of the comparison: they must stay so.
  const messy = 'b:   9223372036854775807   # most\na:\n    - 1.0\n'
  await openText(messy)
  await goTo('9223372036854775807')
  await press('Shift', 'Alt', 'f')
  await expect.poll(text).toBe('b: 9223372036854775807 # most\na:\n  - 1.0\n')
  await press('Control', 'z')
  await expect.poll(text).toBe(messy)
})

test('the undo history of a document outlives its editor', async () => {
  await show('openapi')
  const before = await text()
  await goTo('title: Pet store')
  await preview.page.keyboard.type('!')
  await expect.poll(text).toContain('in the header!')
  // Another scene takes the editor away, and returning builds it again; the undo below has to
  // reach back across that.
  await show('json')
  await show('openapi')
  // Focuses without a click, so the cursor is not moved before the undo.
  await (await control('textbox', 'Code editor'))!.focus()
  await press('Control', 'z')
  await expect.poll(text).toBe(before)
})

test('the list opens for a word that was begun and never for a mere move, each editor with its own', async () => {
  const { page } = preview
  await show('pair')
  const [left, right] = ['.preview-pair > :first-child', '.preview-pair > :last-child']
  await goTo('"id": 4711', left)
  await press('Enter')
  await page.keyboard.type('"c')
  await expect.poll(suggestions).toEqual(['customer'])
  await press('Enter')
  await expect.poll(text).toContain('"customer": {\n')

  await goTo('in: query', right)
  // Moves through existing words and opens empty lines without beginning a word.
  for (const key of ['ArrowDown', 'ArrowUp', 'End', 'Enter', 'Enter'] as const) await press(key)
  // That something does not appear can not be polled for, so the list gets time to open.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(await suggestions()).toEqual([])
  await page.keyboard.type('exp')
  await expect.poll(async () => (await suggestions())[0]).toBe('explode')
  await press('Enter')
  // Accepting the key leads straight on to a list of its possible values.
  await expect.poll(suggestions).toEqual(['true', 'false'])
  await press('Enter')
  // Nothing was chosen, and no line kept blanks at its end.
  await expect.poll(text).toContain('          in: query\n\n          explode:\n')
})

test('a word that the list does not know stays as it was typed, also in a list that was asked for', async () => {
  await openText(pets)
  await goTo('schema: { type: integer }')
  await press('Enter')
  // Asks for the list by hand, so it is open before a word was begun.
  await press('Control', 'Space')
  await expect.poll(suggestions).toContain('example')
  await preview.page.keyboard.type('zip', { delay: 50 })
  await expect.poll(suggestions).toEqual([])
  await press('Enter')
  // Enter broke the line behind `zip` instead of putting a suggestion in its place; the new line
  // holds just its indentation.
  await expect.poll(text).toMatch(/\n +zip\n +\n$/)
})

test('a comment typed in front of a line leaves the line, and Enter leaves a new tag as it was typed', async () => {
  await openText(`${pets}tags: [{ name: pets }]\n`)
  await goTo('info:')
  await press('Home')
  await preview.page.keyboard.type('# ours')
  await press('Enter')
  await expect.poll(text).toContain('# ours\ninfo: { title')
  await goTo('get:')
  await press('Enter')
  await preview.page.keyboard.type('tags: [pet')
  await expect.poll(suggestions).toEqual(['pets'])
  await press('Enter')
  // The closing bracket was not typed but set by the editor. The word stays `pet`, although `pets`
  // was on offer.
  await expect.poll(text).toContain('tags: [pet]\n')
})

test('a dash typed after Enter begins the next item, and an undo leaves it where it was typed', async () => {
  await openText(pets)
  await goTo('schema: { type: integer }')
  await press('Enter')
  await preview.page.keyboard.type('- ', { delay: 30 })
  // After Enter the line has ten blanks, like `schema`. The dash moves back to eight, level with
  // the dash of `- name`.
  await expect.poll(text).toBe(`${pets}        - \n`)
  await press('Control', 'z')
  // The undo takes back the move alone, not the typing, and the next key must not move the dash
  // again.
  await expect.poll(text).toBe(`${pets}          - \n`)
  await preview.page.keyboard.type('x')
  await expect.poll(text).toBe(`${pets}          - x\n`)
})

test('Enter replaces nothing that was typed where any text may stand', async () => {
  await openText(`${pets}servers:\n`)
  await goTo('servers:')
  await press('Enter')
  await preview.page.keyboard.type('- url: https://x.com', { delay: 30 })
  await press('Enter')
  await preview.page.keyboard.type('description: ours')
  await expect.poll(text).toContain('- url: https://x.com\n    description: ours')
})

/** Pastes as from another program. */
const paste = (content: string) =>
  preview.page.evaluate((pasted) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', pasted)
    // The event goes to whatever has the focus, so the cursor must have been placed in an editor
    // before.
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  }, content)

test('lines pasted into a text keep what they have, each behind the indentation of the text', async () => {
  const described = pets.replace('paths:', 'x-notes: |\n    first\n    last\npaths:')
  const lines = 'How to pay:\n  - cash\n\n\tcode {\n\t}'
  // Puts four blanks in front of the lines that hold something. The empty line stays empty,
  // because the lookahead finds nothing in it, while the line with a tab becomes four blanks, the
  // tab and `code {`.
  const inside = lines.replace(/\n(?=.*\S)/g, '\n    ')
  await openText(described)
  await goTo('first')
  await paste(lines)
  await expect.poll(text).toContain(`    first${inside}\n    last\npaths:`)
  await openText(described)
  await goTo('first')
  await press('Enter')
  // The new line is indented already, so the first pasted line must not get its blanks twice.
  await paste(lines)
  await expect.poll(text).toContain(`    first\n    ${inside}\n    last\npaths:`)
  await openText(described)
  await goTo('last')
  await press('Home')
  // The first Home stops at the first character of the line, the second one goes to its very
  // beginning. From there the first pasted line needs the indentation too.
  await press('Home')
  await paste(`${lines}\n`)
  await expect.poll(text).toContain(`    first\n    ${inside}\n    last\npaths:`)

  // What comes from such a text has its indentation already.
  await openText(described)
  await goTo('first')
  await press('Home')
  // The selection runs from `first` to the end of `last`, so what is copied has the four blanks of
  // its second line in it. Adding them again would make eight.
  await press('Shift', 'ArrowDown')
  await press('Shift', 'End')
  await press('Control', 'c')
  await press('ArrowRight')
  await press('Enter')
  await press('Control', 'v')
  await expect.poll(text).toContain('    first\n    last\n    first\n    last\npaths:')
})

test('there is a way back from a definition, also from one nearby', async () => {
  const line = () =>
    preview.page.$eval('.line-numbers.active-line-number', (number) => Number(number.textContent))
  await openText(`${pets}        - $ref: '#/components/parameters/page'
components:
  parameters:
    page: { name: page, in: query, schema: { type: integer } }
`)
  await goTo('#/components/parameters/page')
  // Moves the cursor from behind the closing quote back to the reference, for F12 to follow it.
  await press('ArrowLeft')
  await press('F12')
  // The appended lines are 10 to 13: the reference, `components`, `parameters` and `page`. Just
  // three lines lie between the two places, and the way back must still be remembered.
  await expect.poll(line).toBe(13)
  await press('Alt', 'ArrowLeft')
  await expect.poll(line).toBe(10)
})

test('a large text arrives whole, once the typing pauses or the focus goes', async () => {
  const { page } = preview
  await openText('a: 1\n')
  await goTo('a: 1')
  // One repetition has 8 UTF-16 units, 7 once its line break is a single character. What is pasted
  // thus arrives with 1,400,002 characters, the leading `# ` included.
  const pasted = `# ${'x\u0000é\u2028😀\r\n'.repeat(200_000)}`
  await paste(pasted)
  await page.keyboard.type('end')
  // Taking the focus away makes the editor hand over its text, which is why it is read just once
  // afterwards.
  await (await control('radio', 'light'))!.focus()
  const arrived = await text()
  expect(arrived.length).toBe('a: 1'.length + pasted.replaceAll('\r\n', '\n').length + 'end\n'.length)
})

test('a long text takes keys before it shows, and wraps its lines once little is left of it', async () => {
  const { page } = preview
  await page.evaluate(async (source) => {
    const clicked = new Promise<void>((resolve) => {
      // Catches the moment when the box is there but no line is drawn, and presses the mouse in
      // it. The observer has to be in place before `openSource`, or that moment could pass unseen.
      const observer = new MutationObserver(() => {
        const box = document.querySelector('.kr-text-editor:not(:has(.view-lines))')
        if (!box) return
        observer.disconnect()
        box.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
        resolve()
      })
      observer.observe(document.body, { childList: true, subtree: true })
    })
    openSource(source)
    await clicked
  }, 'key: value\n'.repeat(1_000_000))
  await page.keyboard.type('first')
  // Cuts the text inside the page, so that 11 million characters need not travel with each poll.
  await expect.poll(() => page.evaluate(() => ownedText.slice(0, 10))).toBe('firstkey: ')

  await press('Control', 'a')
  // Replaces the million lines by a single one of 1000 characters. More than two drawn lines then
  // mean that it is wrapped.
  await page.keyboard.sendCharacter('word '.repeat(200))
  await expect.poll(() => page.$$eval('.view-line', (lines) => lines.length)).toBeGreaterThan(2)
  await page.keyboard.type('end')
  await expect.poll(text).toMatch(/^(word )+end$/)
})

test.each([
  ['json', '.view-line'],
  // The comparison itself comes a moment after its texts.
  ['patch', '.diff-hidden-lines'],
])('axe has no serious findings in the scene %s', async (scene, shown) => {
  await show(scene)
  await preview.page.waitForSelector(shown)
  expect(await accessFindings(preview.page)).toEqual([])
})

test.each([
  ["'new'", "version: 'new'"],
  ['[1, 2]', 'version: [1, 2]'],
  ["'", "version: '1.0.0'"],
])('%s typed over a value leaves only what was typed', async (typed, expected) => {
  await openText('title: Pets\nversion: 1.0.0\n')
  await goTo('version: 1.0.0')
  // Five steps to the left, one for each character of the value, select it without the blank
  // before it.
  for (const _ of '1.0.0') await press('Shift', 'ArrowLeft')
  // The single quote shows what the first key of `'new'` does: it puts quotes around the selected
  // value. The letters must then replace the value, and the last quote must not add a third one.
  await preview.page.keyboard.type(typed)
  await expect.poll(text).toBe(`title: Pets\n${expected}\n`)
})

test('a quote in JSON ends its text, also after the cursor was elsewhere, and begins one before another', async () => {
  const { keyboard } = preview.page
  await openText('{\n  "a": ["x"]\n}\n')
  await goTo('"a": ["x"]')
  await keyboard.type(',')
  await press('Enter')
  await keyboard.type('"b')
  await press('Escape')
  await press('ArrowUp')
  await press('ArrowDown')
  // The editor had already closed the quote opened before `b`. The typed one must pass over it,
  // although the cursor has left the line in between.
  await keyboard.type('": 2')
  await expect.poll(text).toBe('{\n  "a": ["x"],\n  "b": 2\n}\n')
  await goTo('"a": ["x"],')
  // Five steps lead from the end of the line to just before `"x"`. A quote typed there stands in
  // front of another one and yet has to begin a new text.
  for (const _ of '"x"],') await press('ArrowLeft')
  await keyboard.type('"w",')
  await expect.poll(text).toBe('{\n  "a": ["w","x"],\n  "b": 2\n}\n')
})
