/*
 * Drives the app in a real page against a small HTTP server and checks what goes over the wire.
 * One document offers the same operation in five body formats; the test switches between formats
 * and sign-in methods and compares, after each completed send, the one line the server noted:
 * content type, authorization and body. What was typed in one format has to survive the look at
 * the others. The body must outlive a reload too, while the token is typed again after it.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { bodyOf, serve } from '../src/host/protocol/test/servers'
import { openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'

const shop = (url: string) => `openapi: 3.1.0
info: {title: Shop, version: '1'}
servers: [{url: '${url}'}]
security: [{staff: []}]
components: {securitySchemes: {staff: {type: http, scheme: bearer}}}
paths:
  /pets:
    post:
      summary: Add a pet
      requestBody:
        content:
          application/json: {example: {name: Tom}}
          application/merge-patch+json: {example: {name: null}}
          application/xml: {example: '<pet>Tom</pet>'}
          application/x-www-form-urlencoded:
            schema: {type: object, properties: {name: {type: string, example: Tom}}}
          image/png: {}
      responses: {'200': {description: Added}}
`

test('a look at other formats and ways to sign in costs nothing, and what was typed goes out', async () => {
  const heard: string[] = []
  const url = await serve(async (request, response) => {
    const { 'content-type': type, authorization } = request.headers
    // Noted only once the whole body has been read, so a longer `heard` means that its newest line
    // is complete.
    heard.push(`${type} ${authorization} ${await bodyOf(request)}`)
    response.setHeader('content-type', 'application/json').end('{}')
  })
  const home = temporaryHome()
  const file = join(home, 'cat.png')
  writeFileSync(file, 'a cat')
  const app = await openApp({ home })
  onTestFinished(async () => void (await app.quit()))
  const { page } = app
  const click = (name: string, role = 'button') =>
    page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click()
  const tab = (name: string) => page.locator(`.kr-request-tabs [role=tab]::-p-text(${name})`).click()
  const shown = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true })
  const write = async (text: string) => {
    await page.locator('[data-pane=Body] .view-lines').click()
    // Selects all first, so that the typed text replaces the example in the editor instead of
    // joining it.
    await page.keyboard.down('Control')
    await page.keyboard.press('a')
    await page.keyboard.up('Control')
    await page.keyboard.type(text, { delay: 20 })
  }
  const format = (name: string) => click(`Select format: ${name}`)
  const send = async () => {
    // The count is taken before the click: with 1 line heard so far, it waits for exactly 2 and
    // returns the second, never the answer to an earlier send.
    const before = heard.length
    await click('Send')
    await expect.poll(() => heard.length).toBe(before + 1)
    return heard.at(-1)
  }
  const open = async () => {
    await page.evaluate(() => {
      location.hash = '/test'
    })
    await page.locator('[role=treeitem] ::-p-text(Add a pet)').click()
  }
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'Shop', shop(url))
  await open()
  await page.locator('input[placeholder="Enter token"]').fill('ann')

  await tab('Body')
  await write('[1,2]')
  await format('application/xml')
  await shown('<pet>Tom</pet>')
  await write('<pet>Kim</pet>')
  expect(await send()).toBe('application/xml Bearer ann <pet>Kim</pet>')
  await format('image/png')
  const [chooser] = await Promise.all([page.waitForFileChooser(), click('Choose file')])
  await chooser.accept([file])
  await page.waitForSelector('::-p-aria([name="Remove cat.png"])')
  expect(await send()).toBe('image/png Bearer ann a cat')
  await format('application/x-www-form-urlencoded')

  await tab('Auth')
  await click('Authorization type', 'combobox')
  await click('Basic auth', 'option')
  // Not done through `send`, which would wait for a request; here a demand for the username is the
  // expected outcome.
  await click('Send')
  await shown('Enter Username.')
  await click('Authorization type', 'combobox')
  await click('Bearer token (as documented)', 'option')
  // Nobody typed this body: `name=Tom` is built from the example in the schema. The token is the
  // one filled in before the turn to Basic auth.
  expect(await send()).toBe('application/x-www-form-urlencoded Bearer ann name=Tom')

  await page.reload()
  await open()
  await tab('Body')
  await format('application/json')
  // Typed at the very start and not sent until now, this text has outlived three other formats and
  // the reload.
  await shown('[1,2]')
  await page.locator('input[placeholder="Enter token"]').fill('ann')
  expect(await send()).toBe('application/json Bearer ann [1,2]')
})
