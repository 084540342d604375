/*
 * Writes an OpenAPI description into the real editor key by key and compares the text that arrives
 * in the document store with the one expected. Every test gets its own application from openEmpty,
 * so they can run at once without sharing a document. Three tests type the same sample without
 * choosing from the suggestion list, as YAML, as indented JSON and as JSON on one line; the last
 * builds a smaller document out of the list.
 */
import { load } from 'js-yaml'
import type { KeyInput, Page } from 'puppeteer-core'
import { describe, test } from 'vitest'
import { openApp } from './app'
import { documentStoreOf } from './document-store'

/**
 * Must stay valid YAML, because the JSON tests load it, and must indent by two spaces, because the
 * YAML test counts one Backspace for two columns.
 */
const api = `openapi: 3.1.0
info:
  title: Pet shop
  version: 1.0.0
  description: |
    What it knows:
    - the pets, and who's theirs
components:
  parameters:
    page:
      name: page
      in: query
      schema:
        type: integer
  schemas:
    Pet:
      type: object
      required:
        - name
      properties:
        name:
          type: string
paths:
  /pets:
    get:
      summary: List pets
      parameters:
        - name: limit
          in: query
          schema:
            type: integer
        - $ref: '#/components/parameters/page'
      responses:
        '200':
          description: The "pets"
          content:
            application/json:
              schema:
                type: array
                items:
                  $ref: '#/components/schemas/Pet'
    post:
      summary: Add a pet
      requestBody:
        $ref: '#/components/requestBodies/pet'
      responses:
        default:
          description: Added
  /pets/{id}:
    # Each pet has its number, in [1, 1000): see above
    parameters:
      - name: id
        in: path
        required: true
        schema: { type: string }
    get:
      responses: {}
    put:
      responses: {}
    delete:
      deprecated: true
      responses: {}`

/** The application with an empty document in front, and the cursor in it. */
async function openEmpty(name: string) {
  const { page, quit } = await openApp()
  await page.setViewport({ width: 1280, height: 800 })
  const documents = await documentStoreOf(page)
  await documents.call('importText', name, '')
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await page.locator('::-p-aria([name="YAML"])').click()
  await page.locator('.monaco-editor .view-lines').click()
  return { page, quit, text: async () => (await documents.state()).documents[0]!.value }
}

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Times between the keys of somebody who types fast, well, and with two fingers. */
const paces = [60, 120, 250]

/** Types lines as fast as it goes, but rests where a list could open, and before Enter could choose from it. */
async function typeLine(page: Page, line: string, index: number) {
  // The lookbehind cuts after a separator and keeps it: "- name: limit" becomes "- ", "name: " and
  // "limit". Leading spaces are dropped, as the editor has to indent the line by itself.
  for (const part of line.trimStart().split(/(?<=: |^- )/)) {
    // The presses are started in order without waiting for one another, so keys can arrive while
    // the editor still works on earlier ones.
    await Promise.all(Array.from(part, (key) => page.keyboard.press(key as KeyInput)))
    await sleep(paces[index % paces.length]!)
  }
}

const indentOf = (line: string) => line.length - line.trimStart().length

/** Where people expect the line after this one to begin. */
function indentAfter(line: string): number {
  // A key behind a dash sets its siblings two columns further in: after "- name: limit" at column
  // 8 the next line begins at 10.
  const isMember = /^\s*- .*:( |$)/.test(line)
  // Nothing with a # in it counts as opening a level, so a comment that ends in a colon would not
  // indent the next line.
  const opens = /^[^#]*(:|: \|)$/.test(line)
  return indentOf(line) + (isMember ? 2 : 0) + (opens ? 2 : 0)
}

// Side by side, because they mostly wait between the keys; on a busy machine for long.
describe.concurrent('an API written from an empty document', { timeout: 300_000 }, () => {
  test('in YAML without a look at the list is the text that was typed', async ({ expect }) => {
    const { page, quit, text } = await openEmpty('typed.yaml')
    let expected = 0
    let isProse = false
    for (const [index, line] of api.split('\n').entries()) {
      const indent = indentOf(line)
      if (index > 0) await page.keyboard.press('Enter')
      // The editor should keep the column of block text until a line lies further out. After
      // "description: |" at column 2 the prose stays at 4; "components:" at 0 ends it and takes
      // two Backspaces.
      if (indent < expected) isProse = false
      for (; expected > indent; expected -= 2) await page.keyboard.press('Backspace')
      await typeLine(page, line, index)
      // The line that ends in | still indents the next one, so isProse is set only afterwards.
      // Within prose a closing colon, as in "What it knows:", opens nothing.
      expected = isProse ? indent : indentAfter(line)
      isProse ||= line.endsWith('|')
    }
    await expect.poll(text).toBe(api)
    await quit()
  })

  test('in JSON without a look at the list is the text that was typed', async ({ expect }) => {
    const { page, quit, text } = await openEmpty('typed.json')
    const json = JSON.stringify(load(api), null, 2)
    // No Backspace here: a closing bracket has to bring its own line back to the right column.
    for (const [index, line] of json.split('\n').entries()) {
      if (index > 0) await page.keyboard.press('Enter')
      await typeLine(page, line, index)
    }
    await expect.poll(text).toBe(json)
    await quit()
  })

  test('by a program that types for its user is the text of that program', async ({ expect }) => {
    const { page, quit, text } = await openEmpty('typed-at-once.json')
    const json = JSON.stringify(load(api))
    await Promise.all(Array.from(json, (key) => page.keyboard.press(key as KeyInput)))
    await expect.poll(text).toBe(json)
    // Word by word, as if somebody had typed it.
    await page.keyboard.down('Control')
    await page.keyboard.press('z')
    await page.keyboard.up('Control')
    // One undo takes the last empty braces and leaves the four brackets behind them. Only the
    // "responses" of delete is followed by that many, so the replacement can't hit an earlier one.
    const undone = json.replace('"responses":{}}}}}', '"responses":}}}}')
    await expect.poll(text).toBe(undone)

    // What is cut is gone before the next key, and comes back where it is pasted.
    await Promise.all([
      page.keyboard.down('Control'),
      page.keyboard.press('a'),
      page.keyboard.press('x'),
      page.keyboard.up('Control'),
      page.keyboard.press('['),
      page.keyboard.down('Control'),
      page.keyboard.press('v'),
      page.keyboard.up('Control'),
    ])
    // Nobody pressed the closing bracket: the editor adds it with the opening one, and the paste
    // lands between them.
    await expect.poll(text).toBe(`[${undone}]`)

    // The field of its search lies within the editor.
    await page.keyboard.down('Control')
    await page.keyboard.press('f')
    await page.keyboard.up('Control')
    const search = await page.waitForSelector('.find-widget.visible textarea[aria-label="Find"]')
    await Promise.all(Array.from('requestBody', (key) => page.keyboard.press(key as KeyInput)))
    await expect.poll(() => search!.evaluate((field) => field.value)).toBe('requestBody')

    const message = await page.waitForSelector('textarea[aria-label="Message"]')
    await message!.click()
    // The sentence is spread into letters while Tab stays one key. Tab must neither overtake a
    // letter nor end up in the field.
    const keys = [...'Not a word is lost', 'Tab'] as KeyInput[]
    await Promise.all(keys.map((key) => page.keyboard.press(key)))
    await expect.poll(() => message!.evaluate((field) => field.value)).toBe('Not a word is lost')
    await quit()
  })

  test('with the list takes a few letters of each word', async ({ expect }) => {
    const { page, quit, text } = await openEmpty('listed.yaml')
    /** Begins a word and takes what the list has for it, or the value that an arrow key leads to. */
    const take = async (begin: string, label: string, arrow?: KeyInput) => {
      await page.keyboard.type(begin)
      await page.waitForSelector('.suggest-widget.visible .monaco-list-row')
      if (arrow) await page.keyboard.press(arrow)
      const chosen = `.suggest-widget.visible .monaco-list-row.focused[aria-label^="${label}"]`
      // Enter takes whichever row has the focus, so the wanted one must have it first.
      await page.waitForSelector(chosen)
      await page.keyboard.press('Enter')
      // While the list is still open, it could swallow the next Enter.
      await page.waitForSelector(chosen, { hidden: true })
    }
    const write = (line: string) => page.keyboard.type(line)

    await take('op', 'openapi')
    await page.keyboard.press('Enter')
    await take('comp', 'components')
    await take('sch', 'schemas')
    await write('Pet:\n')
    await take('t', 'type')
    await take('o', 'object')
    // The new line starts at column 6, below "type"; three Backspaces of two columns lead to 0,
    // where "paths" belongs.
    for (const key of ['Enter', 'Backspace', 'Backspace', 'Backspace'] as const)
      await page.keyboard.press(key)
    await take('pa', 'paths')
    await write('/pets:\n')
    await take('g', 'get')
    await take('ta', 'tags')
    // Enter leaves the brackets that were closed for the writer.
    await write('[pets\n')
    await take('par', 'parameters')
    await take('n', 'name')
    await write('limit\n')
    await take('i', 'in')
    await take('', 'query', 'ArrowDown')
    await page.keyboard.press('Enter')
    await take('sc', 'schema')
    await take('$r', '$ref')
    await take("'", '#/components/schemas/Pet', 'ArrowDown')
    await page.keyboard.press('Enter')
    await take('minL', 'minLength')
    // What follows the # looks like a key with the start of a value, yet has to stay as typed.
    await write('2 # in: q')
    await expect.poll(text).toBe(`openapi: 3.2.0
components:
  schemas:
    Pet:
      type: object
paths:
  /pets:
    get:
      tags: [pets]
      parameters:
        - name: limit
          in: query
          schema:
            $ref: '#/components/schemas/Pet'
            minLength: 2 # in: q`)
    await quit()
  })
})
