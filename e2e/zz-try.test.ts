/*
 * Sends requests from the app to a small local server and records what arrives, while screenshots
 * show the page after each step. It goes from a filled-in parameter to an edited URL, then back to
 * the document, and last to a request whose connection breaks. Nothing is compared: the log and
 * the pictures are the result.
 */
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'vitest'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/test')
/**
 * Filled by the server and never emptied, so the second print repeats the first requests before
 * the new ones.
 */
const asked: string[] = []
test('try', async () => {
  const server = createServer((q, s) => {
    asked.push(`${q.method} ${q.url}`)
    s.setHeader('content-type', 'application/json')
    // Cutting the socket leaves the client with a network error instead of a status; the header
    // set above is never sent.
    if (q.url!.includes('fail')) q.socket.destroy()
    else s.end('{"answer":"true-server"}')
  })
  // Port 0 lets the system pick a free one. It is known only once the server listens, so the
  // document, which names it in its server URL, is written afterwards.
  await new Promise<void>((d) => server.listen(0, '127.0.0.1', d))
  const { port } = server.address() as AddressInfo
  const { page } = app
  page.on('pageerror', (e) => console.log('PAGEERROR', String(e)))
  page.on('console', (m) => m.type() === 'error' && console.log('CONSOLE', m.text()))
  await page.setViewport({ width: 1280, height: 800 })
  const path = join(app.home, 'shop.yaml')
  writeFileSync(
    path,
    `openapi: 3.1.0
info: { title: Shop, version: "1" }
servers: [{ url: "http://127.0.0.1:${port}/v1" }]
paths:
  /one:
    get:
      summary: First
      parameters: [{ name: page, in: query, schema: { type: integer } }, { name: size, in: query, example: 10 }]
      responses: { "200": { description: Fine } }
  /two: { get: { summary: Second, responses: { "200": { description: Fine } } } }
`,
  )
  await (await documentStoreOf(page)).call('openPaths', [path])
  const shot = (n: string) => page.screenshot({ path: `/tmp/sending-tools/shots/${n}.png` as never })
  await page.locator('[role=treeitem] ::-p-text(First)').click()
  // A failed click is only logged, and the run goes on to the next picture.
  await page
    .locator('::-p-aria([name="Value for page"])')
    .click()
    .catch((e) => console.log(String(e)))
  await page.keyboard.type('2', { delay: 60 })
  await page.keyboard.press('Enter')
  await new Promise((r) => setTimeout(r, 1500))
  console.log('asked', asked)
  await shot('1')
  await page.locator('::-p-aria([name="Request URL"])').click()
  await page.keyboard.press('End')
  await page.keyboard.type('?page=7', { delay: 60 })
  await new Promise((r) => setTimeout(r, 500))
  await shot('2')
  await page.keyboard.press('Enter')
  await new Promise((r) => setTimeout(r, 1000))
  console.log('asked', asked)
  await page.locator('::-p-aria([name="Return to the document"])').click()
  await new Promise((r) => setTimeout(r, 500))
  await shot('3')
  await page.locator('[role=dialog] ::-p-text(Return to the document)').click()
  // If no dialog is left, the optional call does nothing.
  await page.evaluate(() =>
    (document.querySelector('[role=dialog] button:last-of-type') as HTMLElement)?.click(),
  )
  await new Promise((r) => setTimeout(r, 800))
  await shot('4')
  // failing
  await page.locator('::-p-aria([name="Request URL"])').click()
  await page.keyboard.press('End')
  // The word in the URL is what makes the server cut the connection.
  await page.keyboard.type('?fail', { delay: 60 })
  await page.keyboard.press('Enter')
  await new Promise((r) => setTimeout(r, 1500))
  await shot('5')
  console.log(
    await page.$$eval('input[placeholder], [role=combobox], [role=searchbox]', (all) =>
      all.map((e) => `${e.tagName} ${e.getAttribute('placeholder')} ${e.getAttribute('aria-label')}`),
    ),
  )
  // Connections kept alive would otherwise hold the server open after the test.
  server.closeAllConnections()
  server.close()
}, 60000)
