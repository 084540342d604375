/*
 * Talks with a scripted model about the design of an API, in the page and through the document
 * store. The model's replies carry cards, either a question or a patch that somebody applies or
 * rejects, and a held reply waits for release() so that a test can act while the model is busy.
 * The first test goes from no document to a finished plan, with a pause, a rejection and a step
 * back. The second checks that a proposal stays with its document through edits, a change of
 * document and a killed app.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openApp } from './app'
import { documentStoreOf } from './document-store'
import { connectModel, type ModelReply, startModel } from './servers/model'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')
let model: Awaited<ReturnType<typeof startModel>>
beforeAll(async () => {
  model = await startModel()
})
afterAll(() => model.close())

/**
 * Four paths with two methods each make the eight operations that the last card of the first test
 * counts.
 */
const plan = ['/candles', '/candles/{id}', '/orders', '/orders/{id}'].flatMap((path) =>
  ['get', 'post'].map((method) => ({ method, path })),
)
/**
 * Only a path with {id} declares the parameter; for the others false is spread, which adds
 * nothing.
 */
const operation = (method: string, path: string) => ({
  summary: `${method} ${path}`,
  ...(path.includes('{id}') && {
    parameters: [{ name: 'id', in: 'path', required: true, schema: { type: 'string' } }],
  }),
  responses: { 200: { description: 'Done' } },
})
/**
 * One step adds a path with both of its methods, so the plan is complete after four of them.
 */
const step = (path: string) => ({
  type: 'patch',
  summary: `Add ${path}`,
  affects: { paths: [path], resources: [] },
  ops: [
    {
      op: 'add',
      path: ['paths', path],
      value: { get: operation('get', path), post: operation('post', path) },
    },
  ],
})
const reply = (message: string, ...cards: object[]) => JSON.stringify({ message, cards, plan })
const held = (content: string): ModelReply => ({ content, isHeld: true })

const status = (page: Page) => page.$eval('.kr-chat-progress p', ({ textContent }) => textContent)
const expectStatus = (page: Page, text: string) => expect.poll(() => status(page)).toContain(text)
/** The model has been asked for the nth time, so the document was read. */
const expectAsked = (times: number) => expect.poll(() => model.requests.length).toBe(times)
const press = (page: Page, label: string) => page.locator(`.kr-chat-pane button ::-p-text(${label})`).click()
async function say(page: Page, text: string) {
  const field = await page.waitForSelector('.kr-composer textarea')
  await field!.type(text, { delay: 10 })
  await page.keyboard.press('Enter')
}

test('somebody without a document talks until there are eight operations', async () => {
  const { page } = app
  const question = {
    type: 'question',
    question: 'Who orders?',
    options: ['Customers', 'Shops'].map((label) => ({ label, value: label })),
  }
  // The replies are used in this order. The third is still held when Pause is pressed. The orders
  // come twice: once to be rejected, and again after the step before them was reverted and applied
  // anew.
  await connectModel(
    page,
    model,
    reply('One question.', question),
    held(reply('The candles.', step('/candles'), step('/wax'))),
    held('Nobody waits for it.'),
    reply('One candle.', step('/candles/{id}')),
    reply('Orders.', step('/orders')),
    reply('Orders.', step('/orders')),
    reply('One order.', step('/orders/{id}')),
  )
  await say(page, 'I sell candles')
  await expectStatus(page, 'Waiting for your answer')
  await press(page, 'Customers')
  await expectAsked(2)
  // The focus is set while the model is busy. The document is created when the reply arrives, and
  // the field must still have the focus then, so that the "no" below is not lost.
  await page.focus('.kr-composer textarea')
  model.release()
  await expectStatus(page, 'Review proposed changes')

  // The document is there now, and the conversation in it.
  const store = await documentStoreOf(page)
  await expect.poll(async () => (await store.state()).documents.length).toBe(1)
  await page.waitForSelector('.kr-composer textarea:focus')
  const text = async () => (await store.state()).documents[0]!.value
  await page.keyboard.type('no')
  await page.keyboard.press('Enter')
  await expectStatus(page, 'Proposal rejected')
  // A rejected proposal is not gone: it can still be looked at and applied.
  await press(page, 'Preview')
  await page.waitForSelector('.kr-proposal ::-p-text(Add /candles)')
  await press(page, 'Apply')
  await expectAsked(3)
  await press(page, 'Pause')
  await expectStatus(page, 'Paused')
  expect(await text()).toContain('/candles:')
  // The same reply offered /wax, which is not in the plan. Applying the first step must not bring
  // it along.
  expect(await text()).not.toContain('/wax')

  await press(page, 'Continue')
  await press(page, 'Apply')
  await page.waitForSelector('.kr-card ::-p-text(Add /orders)')
  await press(page, 'Reject')
  // One step back in the middle, and on.
  const before = await text()
  const diffs = await page.$$('.kr-card button ::-p-text(Diff)')
  // The last Diff belongs to the step for a single candle, since reverting it takes /candles/{id}
  // out of the text.
  await diffs.at(-1)!.click()
  await page.locator('button ::-p-text(Revert)').click()
  await expectStatus(page, 'Reverted applied change')
  expect(await text()).not.toContain('/candles/{id}')
  await press(page, 'Apply')
  await page.waitForSelector('.kr-card ::-p-text(Add /orders)')
  // Applying the reverted step again gives the same text to the letter.
  expect(await text()).toBe(before)
  await press(page, 'Apply')
  await page.waitForSelector('.kr-card ::-p-text(Add /orders/{id})')
  await press(page, 'Apply')
  await page.waitForSelector('.kr-card ::-p-text(8 endpoints are ready)')

  const whole = await text()
  await page.locator('button ::-p-text(YAML)').click()
  await page.waitForSelector('::-p-text(No issues)')
  // The click gives the editor the focus, so that the keys below reach its own undo.
  await page.locator('.monaco-editor .view-lines').click()
  const key = async (name: 'z' | 'y') => {
    await page.keyboard.down('Control')
    await page.keyboard.press(name)
    await page.keyboard.up('Control')
  }
  await key('z')
  // One undo takes back one applied step: /orders/{id} goes and /orders stays. One redo brings
  // back the whole text.
  await expect.poll(text).not.toContain('/orders/{id}')
  expect(await text()).toContain('/orders:')
  await key('y')
  await expect.poll(text).toBe(whole)
})

const shop = (name: string) => `openapi: 3.1.0\ninfo: { title: ${name}, version: "1" }\npaths: {}\n`

test('a proposal finds its document as it is: typed in, left, and after a power cut', async () => {
  // An app of its own, because it is killed below and the shared one would be lost to other tests.
  const first = await openApp()
  const { page } = first
  const store = await documentStoreOf(page)
  for (const name of ['other', 'shop']) await store.call('importText', `${name}.yaml`, shop(name))
  const idOf = async (name: string) =>
    (await store.state()).documents.find((document) => document.name === `${name}.yaml`)!.id
  const [id, other] = [await idOf('shop'), await idOf('other')]
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await page.waitForSelector('.kr-composer')
  const add = reply('Here it is.', step('/candles'))
  await connectModel(page, model, held(add), held(add))

  await say(page, 'Add candles')
  await expectAsked(1)
  // The text changes while the model is busy. The proposal has to come all the same and must not
  // bring back the older text.
  await store.type(id, '# mine\n')
  model.release()
  await expectStatus(page, 'Review proposed changes')
  await press(page, 'Reject')
  await say(page, 'Once more')
  await expectAsked(2)
  // The document is left before its reply is released. The card may not turn up in the other
  // document, and has to be waiting, still pending, in its own.
  await store.call('select', other)
  await page.waitForSelector('.kr-workbench ::-p-text(other.yaml)')
  model.release()
  await store.rest()
  expect(await page.$('.kr-card ::-p-text(Add /candles)')).toBeNull()
  await store.call('select', id)
  await page.waitForSelector('.kr-card[data-status="pending"] ::-p-text(Add /candles)')
  await first.kill()

  // A second app on the same home finds only what the first had stored before it was killed.
  const second = await openApp({ home: first.home })
  await expect
    .poll(() => second.page.$$eval('.kr-card h3', (titles) => titles.at(-1)?.textContent))
    .toBe('Add /candles')
  await press(second.page, 'Apply')
  const { documents } = await (await documentStoreOf(second.page)).state()
  // The line typed during the first proposal is still there, in front of the path that the second
  // one adds.
  expect(documents.find((document) => document.id === id)!.value).toMatch(/# mine[\s\S]*\/candles:/)
  await second.quit()
})
