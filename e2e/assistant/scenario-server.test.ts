/*
 * Runs scenarios from the chat against two small local servers, which the imported document names
 * Production and Staging. Each server records what it is asked, so the records show where a run
 * went and how far it got. The first test is about choosing the server in the dialog. The second
 * adds a scripted model that plans the steps, changes the plan on request and is asked something
 * else while the run is under way.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { documentStoreOf } from '../document-store'
import { connectModel, startModel } from '../servers/model'
import { sharedApp } from '../shared-app'

const app = sharedApp('/spec')

/** Counts its requests. */
async function startServer(delayMs = 0): Promise<{ url: string; asked: string[] }> {
  // Filled when a request arrives, before the delayed answer, so a test can see a step that is
  // still waiting for its response.
  const asked: string[] = []
  const server = createServer(({ url, method }, response) => {
    asked.push(`${method} ${url}`)
    response.setHeader('content-type', 'application/json')
    // The same body for any request; the second test takes its id from it.
    setTimeout(() => response.end('{"id":7}'), delayMs)
  })
  // Port 0 lets the system pick a free one. The address is known only once the server listens,
  // hence the wait before the url is built.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  // Closing alone would leave kept-alive connections open, so they are ended as well.
  onTestFinished(() => void server.close().closeAllConnections())
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked }
}

async function write(page: Page, words: string) {
  // The composer may be either kind of field, so the words are typed key by key after a click.
  await page.locator('.kr-composer [contenteditable], .kr-composer textarea').click()
  await page.keyboard.type(words, { delay: 20 })
  await page.keyboard.press('Enter')
}

test('a test runs on the server that its user has named, and on production only when it is meant', async () => {
  const { page } = app
  const [production, staging] = [await startServer(), await startServer()]
  const documents = await documentStoreOf(page)
  const text = `openapi: 3.1.0
info: {title: Pets, version: '1'}
servers: [{url: '${production.url}', description: Production}, {url: '${staging.url}', description: Staging}]
paths: {/pets: {get: {summary: List pets, responses: {'200': {description: All}}}}}`
  await documents.call('importText', 'pets.yaml', text)
  await page.locator('.kr-chat-messages ::-p-text(List pets)').click()
  await page.waitForSelector('::-p-aria([name="Run scenario"][role="button"])')

  // Waits for the run dialog and reports which server it has chosen and whether it warns of
  // production. It leaves the dialog open, so close has to follow before the next sentence.
  const say = async (words: string) => {
    await write(page, words)
    await page.waitForSelector('[role="dialog"] .kr-run-host')
    return page.$eval('[role="dialog"]', (dialog) => ({
      server: dialog.querySelector('.kr-environment-select')!.textContent,
      isMarked: dialog.textContent.includes('This is production'),
    }))
  }
  const close = async (key: 'Enter' | 'Escape') => {
    await page.keyboard.press(key)
    await page.waitForSelector('[role="dialog"]', { hidden: true })
  }

  // Nobody has said which: Enter opens the list.
  expect(await say('Run it')).toEqual({ server: 'Choose a server', isMarked: false })
  // With no server chosen, Enter must not start anything. The first Escape closes the menu, the
  // second the dialog.
  await page.keyboard.press('Enter')
  await page.waitForSelector('[role="menu"]')
  await page.keyboard.press('Escape')
  await close('Escape')
  expect(await say('Run it on production')).toEqual({ server: 'Production', isMarked: true })
  await close('Escape')
  expect(await say('Run it on staging')).toEqual({ server: 'Staging', isMarked: false })
  // The one dialog that is confirmed. The empty record of production below therefore covers the
  // two that were cancelled as well.
  await close('Enter')
  await expect.poll(() => staging.asked).toEqual(['GET /pets'])
  expect(production.asked).toEqual([])
})

test('a condition changes the plan before it runs, and a question in the meantime ends nothing', async () => {
  const { page } = app
  // Staging takes 1.5 seconds for each answer, which leaves time to ask a question while the first
  // step is still open.
  const [production, staging] = [await startServer(), await startServer(1500)]
  // Takes 7 out of the answer {"id":7} and keeps it as id. The later steps put it in place of
  // {{id}}, so GET /pets/{id} arrives as GET /pets/7.
  const create = { ref: 'POST /pets', request: { extract: [{ name: 'id', from: 'body', path: '$.id' }] } }
  const ofPet = (ref: string, more = {}) => ({
    ref,
    ...more,
    request: { values: { path: { id: '{{id}}' } } },
  })
  const plan = (...last: object[]) =>
    JSON.stringify({ name: 'Pets', steps: [create, ofPet('GET /pets/{id}'), ...last] })
  const remove = 'DELETE /pets/{id}'
  const model = await startModel()
  onTestFinished(() => model.close())
  // Two plans in the order they are needed: one that deletes the pet, and one for after the user's
  // condition, where that step is skipped.
  await connectModel(page, model, plan(ofPet(remove)), plan(ofPet(remove, { skip: true })))
  // The page may or may not have asked before there was a model, and offers less without one.
  await page.reload()
  const documents = await documentStoreOf(page)
  const text = `openapi: 3.1.0
info: {title: Pets, version: '1'}
servers: [{url: '${production.url}', description: Production}, {url: '${staging.url}', description: Staging}]
paths:
  /pets: {post: {summary: Add a pet, responses: {'200': {description: Added}}}}
  /pets/{id}:
    parameters: [{name: id, in: path, required: true, schema: {type: string}}]
    get: {summary: Read a pet, responses: {'200': {description: It}}}
    delete: {summary: Remove a pet, responses: {'200': {description: Gone}}}`
  await documents.call('importText', 'pets.yaml', text)
  await page.locator('.kr-chat-messages ::-p-text(Plan end-to-end scenario tests)').click()
  await page.waitForSelector('::-p-aria([name="Run scenario"][role="button"])')

  await write(page, 'Run it on staging, but skip the delete')
  await page.waitForSelector('::-p-text(I updated the scenario)')
  // A sentence with a condition only changes the plan. The dialog comes after the user has agreed
  // to the new one.
  expect(await page.$('[role="dialog"]')).toBeNull()
  await write(page, 'Yes, please')
  await page.waitForSelector('[role="dialog"] .kr-run-host')
  await page.keyboard.press('Enter')
  // The first step has arrived and its answer is still delayed, so the question falls into the
  // middle of the run.
  await expect.poll(() => staging.asked.length).toBe(1)
  await write(page, 'What is a pet?')
  // Two requests were for the plans, the third is the question.
  await expect.poll(() => model.requests.length, { timeout: 10_000 }).toBe(3)
  // Read once and not polled: the second step must have gone out by now although a question came
  // in between. No DELETE shows that the skipped step was left out.
  expect(staging.asked).toEqual(['POST /pets', 'GET /pets/7'])
  expect(production.asked).toEqual([])
})
