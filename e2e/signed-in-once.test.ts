/*
 * Drives the running app against small local servers that record what reaches them, so the
 * assertions look at the requests sent and not just at the screen. The first test follows a
 * password sign-in from its first token through a renewal to a token typed by hand. The second
 * sends a request that needs two API keys and repeats it after a restart on the same home folder.
 * In both, the recorded list grows by one for each request that gets through, so its length also
 * shows when nothing was sent.
 */
import { expect, onTestFinished, test } from 'vitest'
import { bodyOf, serve } from '../src/host/protocol/test/servers'
import { openApp } from './app'
import { documentStoreOf } from './document-store'

const notes = (url: string) => `openapi: 3.1.0
info: {title: Notes, version: '1'}
servers: [{url: '${url}'}]
components:
  securitySchemes:
    OAuth2PasswordBearer: {type: oauth2, flows: {password: {tokenUrl: token, scopes: {}}}}
paths:
  /me: {get: {summary: Who am I, security: [{OAuth2PasswordBearer: []}], responses: {'200': {description: A person}}}}
  /notes: {get: {summary: My notes, security: [{OAuth2PasswordBearer: []}], responses: {'200': {description: All}}}}
`

test('a sign-in with a password and a relative address lasts: its short tokens are renewed, and a pasted one counts', async () => {
  // The number of tokens issued so far. It is also the number in the newest refresh token, which
  // is how the server knows the one it still accepts.
  let turn = 0
  const asked: string[] = []
  const heard: string[] = []
  // Each refresh token is good once; the second time the whole sign-in ends.
  const url = await serve(async (request, response) => {
    response.setHeader('content-type', 'application/json')
    // Whatever is not the token endpoint counts as an API call, noted with its path and
    // Authorization header.
    if (request.url !== '/token') {
      heard.push(`${request.url} ${request.headers.authorization}`)
      return response.end('{}')
    }
    const { grant_type, username, refresh_token } = Object.fromEntries(
      new URLSearchParams(String(await bodyOf(request))),
    )
    // Noted before the check below, so a refused renewal would show up in the list too.
    asked.push(`${grant_type} ${username ?? refresh_token}`)
    if (grant_type === 'refresh_token' && refresh_token !== `again ${turn}`)
      return response.writeHead(400).end('{"error":"invalid_grant"}')
    turn++
    // The first token lives 5 seconds and later ones 600. The first send after signing in
    // therefore has to renew, and the sends after it have no reason to.
    const token = {
      access_token: `ann ${turn}`,
      refresh_token: `again ${turn}`,
      expires_in: turn === 1 ? 5 : 600,
    }
    response.end(JSON.stringify({ ...token, token_type: 'bearer' }))
  })
  const app = await openApp()
  onTestFinished(async () => void (await app.quit()))
  const { page } = app
  const click = (name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click()
  const open = (name: string) => page.locator(`[role=treeitem] ::-p-text(${name})`).click()
  const send = async () => {
    // Taken before the click, because the request may arrive before the poll begins.
    const before = heard.length
    await click('Send')
    await expect.poll(() => heard.length).toBe(before + 1)
    return heard.at(-1)
  }
  const documents = await documentStoreOf(page)
  await documents.call('importText', 'Notes', notes(url))
  await page.evaluate(() => {
    location.hash = '/test'
  })
  await open('Who am I')
  await click('Set up sign-in')
  const token = page.locator('input[aria-label="Access token"]')
  await token.fill('pasted')
  expect(await send()).toBe('/me Bearer pasted')
  await page.locator('::-p-aria([name="Username"])').click()
  await page.keyboard.type('ann', { delay: 20 })
  await page.locator('input[aria-label="Password"]').fill('sesame')
  await click('Get new access token')
  await page.waitForSelector('::-p-aria([name="Remove token"])')
  // The sign-in gave "ann 1" and "again 1". Sending trades "again 1" for "ann 2", and the request
  // already carries the new token.
  expect(await send()).toBe('/me Bearer ann 2')
  await open('My notes')
  expect(await send()).toBe('/notes Bearer ann 2')
  // Two token requests in all: the second endpoint used "ann 2" again without asking for another.
  expect(asked).toEqual(['password ann', 'refresh_token again 1'])

  await page.locator('.kr-request-tabs [role=tab]::-p-text(Auth)').click()
  // A typed token wins although "ann 2" has not expired.
  await token.fill('tom')
  expect(await send()).toBe('/notes Bearer tom')
})

const pets = (url: string) => `openapi: 3.1.0
info: {title: Pets, version: '1'}
servers: [{url: '${url}'}]
components:
  securitySchemes:
    app: {type: apiKey, in: header, name: X-App-Id}
    key: {type: apiKey, in: query, name: app_key}
security: [{app: [], key: []}]
paths:
  /pets: {get: {summary: All pets, responses: {'200': {description: All}}}}
`

test('a request that wants two keys asks for both, and after a restart names the one that it lacks', async () => {
  const heard: string[] = []
  const url = await serve((request, response) => {
    heard.push(`${request.url} ${request.headers['x-app-id']}`)
    response.end('{}')
  })
  const first = await openApp()
  await (await documentStoreOf(first.page)).call('importText', 'Pets', pets(url))
  const openRequest = async ({ page }: typeof first) => {
    await page.evaluate(() => {
      location.hash = '/test'
    })
    await page.locator('[role=treeitem] ::-p-text(All pets)').click()
  }
  const type = async ({ page }: typeof first, name: string, text: string) => {
    await page.locator(`.kr-sign-in-bar input[aria-label="${name}"]`).click()
    await page.keyboard.type(text, { delay: 20 })
  }
  const send = ({ page }: typeof first) => page.locator('::-p-aria([name="Send"][role="button"])').click()
  await openRequest(first)
  await type(first, 'X-App-Id', 'pets')
  // Plus and ampersand have a meaning in a query string, so this value shows whether the key is
  // escaped: a+b&c must arrive as a%2Bb%26c.
  await type(first, 'app_key', 'a+b&c')
  await send(first)
  await expect.poll(() => heard).toEqual(['/pets?app_key=a%2Bb%26c pets'])
  await first.quit()

  // The same home with a new process: the endpoint is still listed without another import, while
  // both keys have to be entered again.
  const second = await openApp({ home: first.home })
  onTestFinished(async () => void (await second.quit()))
  await openRequest(second)
  await send(second)
  await second.page.waitForSelector('::-p-text(Enter X-App-Id)')
  await type(second, 'X-App-Id', 'pets')
  await send(second)
  await second.page.waitForSelector('::-p-text(Enter app_key)')
  // The two sends that lacked a key never reached the server; the one entry is from before the
  // restart.
  expect(heard).toHaveLength(1)
  await type(second, 'app_key', 'd')
  await send(second)
  await expect.poll(() => heard.slice(1)).toEqual(['/pets?app_key=d pets'])
})
