/*
 * Sends requests from the app through a proxy that notes the address and the authorization header
 * of what arrives. A token is entered for an API whose document names one server while the active
 * environment names another. The log then shows where the token went, or that nothing was sent:
 * after a refusal, after the choice of the API's own server, and after addresses typed by hand.
 */
import { writeFileSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { serve } from '../src/host/protocol/test/servers'
import { openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'

const payments = `openapi: 3.1.0
info: {title: Payments API, version: '1'}
servers: [{url: 'http://api.payments.test'}]
security: [{key: []}]
components: {securitySchemes: {key: {type: http, scheme: bearer}}}
paths: {/charges: {get: {summary: List charges, responses: {'200': {description: All}}}}}
`

test('a key typed for one API asks before it goes to the environment of another, and finds home by the keyboard', async () => {
  const heard: string[] = []
  // Every name of the world leads here.
  const url = await serve(({ url, headers }, response) => {
    // A plain HTTP request through a proxy carries the full address in url, so the host it was
    // meant for can be read here. A missing header is noted as a dash.
    heard.push(`${url} ${headers.authorization ?? '-'}`)
    response.setHeader('content-type', 'application/json').end('{}')
  })
  const home = temporaryHome()
  writeFileSync(
    `${home}/settings.json`,
    JSON.stringify({ proxy: { mode: 'custom', url, bypass: '127.0.0.1' } }),
  )
  const app = await openApp({ home })
  onTestFinished(async () => void (await app.quit()))
  const { page } = app
  const shown = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true })
  const gone = (text: string) => page.waitForSelector(`::-p-text(${text})`, { hidden: true })
  const send = () => page.locator('::-p-aria([name="Send"][role="button"])').click()
  await page.evaluate(() => {
    const servers = [{ id: 'e', name: 'Company staging', url: 'http://staging.company.test' }]
    const state = { servers, activeServerId: 'e', variables: [] }
    return window.environmentStorageApi!.write(JSON.stringify({ state, version: 0 }))
  })
  // The environment was written straight to storage, so the page is loaded anew to pick it up.
  await page.reload()
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'Payments API', payments)
  await page.evaluate(() => {
    location.hash = '/test'
  })
  await page.locator('[role=treeitem] ::-p-text(List charges)').click()
  await page.locator('input[placeholder="Enter token"]').fill('a-live-key-1')

  const question = 'Send the sign-in of Payments API to staging.company.test?'
  await send()
  await shown(question)
  await page.keyboard.press('Escape')
  await gone(question)
  expect(heard).toEqual([])
  await send()
  await shown(question)
  // Tab moves on to the answer that uses the API's own server, as the log and the address shown
  // afterwards confirm.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await shown('200 OK')
  // splice empties the log while reading it, so the next check sees later requests alone.
  expect(heard.splice(0)).toEqual(['http://api.payments.test/charges Bearer a-live-key-1'])
  await shown('http://api.payments.test')

  // Whoever types where a request goes has said it.
  await page.locator('::-p-aria([name="Request URL"])').click()
  await page.keyboard.down('Control')
  await page.keyboard.press('a')
  await page.keyboard.up('Control')
  await page.keyboard.type('http://typed.test/charges')
  await send()
  await expect.poll(() => heard.splice(0)).toEqual(['http://typed.test/charges Bearer a-live-key-1'])
  await page.locator('.kr-environment-select').click()
  await page.locator('[role=menuitem] ::-p-text(New environment)').click()
  await page.locator('input[inputmode=url]').fill('http://new.test')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.kr-environment-panel', { hidden: true })
  await shown('http://new.test')
  await send()
  await expect.poll(() => heard.splice(0)).toEqual(['http://new.test/charges Bearer a-live-key-1'])
})
