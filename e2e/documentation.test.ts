/*
 * Drives the documentation screen of the application behind `app` and judges what it shows and
 * what it exports. A test writes an API description into the application's home, opens it through
 * the document store and then reads the rendered sections. An export takes two steps in a fixed
 * order: `download` chooses the format, then `save` answers the file dialog that follows. The
 * exported HTML is loaded from the disk by a second browser, so that it has to work without the
 * application.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import puppeteer from 'puppeteer-core'
import { expect, test } from 'vitest'
import { pause } from '../bench/freezes'
import { largeDocument } from '../bench/large-document'
import { needBrowser } from '../scripts/browser.mjs'
import { accessFindings } from './builder-page'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/docs')

/**
 * Returns once some section is on the screen, which may still be one of a document shown before.
 * Tests that open a second document therefore poll for its own titles.
 */
async function open(name: string, text: string) {
  writeFileSync(join(app.home, name), text)
  const store = await documentStoreOf(app.page)
  await store.call('openPaths', [join(app.home, name)])
  await app.page.waitForSelector('.kr-docs-tool [data-op-section]')
}

/** Chooses from the download menu by keyboard. */
async function download(format: 'Markdown' | 'HTML') {
  const { page } = app
  // `:enabled` waits while the button is disabled, as it can be until the document is ready for
  // export.
  await (await page.waitForSelector('.kr-docs-tools button:enabled::-p-text(Download)'))!.focus()
  // Enter opens the menu, the first letter moves to the entry and Enter chooses it: 'HTML' gives
  // H, 'Markdown' gives M. Two formats with the same initial would need another way.
  for (const key of ['Enter', format[0] as 'M' | 'H', 'Enter'] as const) await page.keyboard.press(key)
}

async function save(name: string): Promise<string> {
  const { page } = app
  const path = join(app.home, name)
  const field = await page.waitForSelector('[role="dialog"] input:focus')
  // With the field's content selected, the typed path replaces it instead of being added to it.
  await field!.evaluate((input) => (input as HTMLInputElement).select())
  await page.keyboard.type(path)
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => !document.querySelector('.kr-file-chooser'))
  // The dialog may close before the file is written, so its existence is polled.
  await expect.poll(() => existsSync(path)).toBe(true)
  // Whoever works by keyboard must find the focus back on the button that began the export.
  await page.waitForSelector('button:focus::-p-text(Download)')
  return path
}

const hostile = `openapi: 3.1.0
info: {title: Pets, version: '1', description: '<script>run()</script> Hello'}
paths:
  /pets:
    get:
      summary: List pets
      description: |
        <b onclick="run()">All</b> <img src=x onerror="run()"> [them](javascript:run()) <style>* {display: none}</style>
      parameters: [{name: after, in: query, schema: {type: integer, maximum: 9223372036854775807}}]
      responses: {'200': {description: OK}}
  /tools:
    post:
      summary: Tools
      x-protocol: mcp
      x-mcp: {command: pets, env: {API_KEY: hunter2-4711}}
      responses: {'200': {description: OK}}
`

test('documentation leaves as a file that reads by itself, without scripts and secrets', async () => {
  await open('pets.yaml', hostile)
  // As a JavaScript number the maximum would print as 9223372036854776000, so these digits show
  // that it was kept as text.
  await app.page.waitForSelector('.kr-docs-tool ::-p-text(9223372036854775807)')
  await download('Markdown')
  const markdown = readFileSync(await save('docs.md'), 'utf8')
  expect(markdown).toMatch(/^# Pets\n/)
  await download('HTML')
  const html = await save('docs.html')
  for (const text of [markdown, readFileSync(html, 'utf8')]) expect(text).not.toContain('hunter2')

  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  const [page] = await browser.pages()
  await page!.setViewport({ width: 390, height: 800 })
  await page!.goto(pathToFileURL(html).href)
  expect(await page!.title()).toBe('Pets')
  // Styles count as foreign just within `main`; the page may have its own elsewhere.
  const foreign = 'script, [onclick], [onerror], [href^=javascript], main style'
  expect(await page!.$$eval(foreign, (all) => all.length)).toBe(0)
  // A scroll width equal to the window's 390 pixels means that nothing sticks out sideways.
  expect(await page!.evaluate(() => document.documentElement.scrollWidth)).toBe(390)
  await page!.locator('a ::-p-text(/tools)').click()
  // `:target` matches the element that the address fragment names, so the link has to lead to an
  // id that exists in the file.
  expect(await page!.$eval(':target', (heading) => heading.textContent)).toBe('Tools')
  // Where code scrolls, browsers let the keyboard reach it by themselves.
  await page!.setViewport({ width: 1280, height: 800 })
  expect(await accessFindings(page!)).toEqual([])
  await browser.close()
})

test('a document of OpenAPI 2.0 reads like any other, with a reference that leads nowhere, too', async () => {
  const old = (paths: string) => `swagger: '2.0'\ninfo: {title: Pets, version: '1'}\n${paths}`
  const get = (name: string) => `{get: {summary: ${name}, responses: {'200': {description: OK}}}}`
  await open('old.yaml', old(`paths: {/pets: ${get('List pets')}, /tools: ${get('List tools')}}\n`))
  const titles = () =>
    app.page.$$eval('.kr-docs-tool [data-op-section] h2', (all) => all.map(({ textContent }) => textContent))
  await expect.poll(titles).toEqual(['List pets', 'List tools'])

  // The reference points to nothing in the document; the other path must still be shown.
  await open('wrong.yaml', old(`paths: {/pets: ${get('Find pets')}, /gone: {$ref: '#/gone'}}\n`))
  await expect.poll(titles).toEqual(['Find pets'])
})

test('what is being read stays where it is while the window changes its width', async () => {
  const { page } = app
  // These 1050 characters wrap into more lines as the window narrows, which changes the height of
  // what stands above the section being read.
  const long = 'All that there is to say about it. '.repeat(30)
  const get = (name: string) =>
    `{get: {summary: ${name}, description: '${long}', responses: {'200': {description: OK}}}}`
  // The order matters: the index of a name here is also the index of its section in the page.
  const names = ['Apes', 'Bees', 'Cats', 'Dogs', 'Eels', 'Foxes']
  const paths = names.map((name) => `  /${name}: ${get(name)}\n`).join('')
  await page.setViewport({ width: 1440, height: 900 })
  await open('long.yaml', `openapi: 3.1.0\ninfo: {title: Long, version: '1'}\npaths:\n${paths}`)
  for (const name of ['Cats', 'Foxes']) {
    await page.locator(`.kr-docs-tool ::-p-aria([name="GET ${name}"][role="treeitem"])`).click()
    const top = () =>
      page.$eval(
        '.kr-docs-tool .kre-oas-content',
        (content, index) => {
          const section = content.querySelectorAll('[data-op-section]')[index]!
          return section.getBoundingClientRect().top - content.getBoundingClientRect().top
        },
        names.indexOf(name),
      )
    // A precision of -1 allows a difference below 5, so the section may begin between 19 and 29
    // pixels under the top edge.
    await expect.poll(top).toBeCloseTo(24, -1)
    // In the narrower ones the navigation is a drawer.
    for (const width of [1400, 1200, 1000, 1440]) {
      await page.setViewport({ width, height: 900 })
      // The place is measured once after this pause and not polled.
      await pause(300)
      expect(await top(), `${name} at ${width}`).toBeCloseTo(24, -1)
    }
    const marked = await page.$eval('.kr-docs-tool [aria-selected=true]', (row) => row.textContent)
    expect(marked).toContain(name)
  }
})

test('the export of a long document can be canceled, and leaves no trace', async () => {
  const { page } = app
  await open('large.json', largeDocument())
  await download('HTML')
  await page.locator('.kr-docs-tools button::-p-text(Cancel · )').click()
  await page.waitForSelector('.kr-docs-tools button:enabled::-p-text(Download)')
  // `$` does not wait: this is judged at the moment the download button is back.
  expect(await page.$('.kr-docs-tools [role="alert"], .kr-file-chooser')).toBeNull()
})
