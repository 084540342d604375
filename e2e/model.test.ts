import { expect, onTestFinished, test } from 'vitest'
import { connectModel, startModel } from './servers/model'
import { sharedApp } from './shared-app'

const app = sharedApp()
const click = (name: string) => app.page.locator(`::-p-aria([name="${name}"])`).click()
const type = async (name: string, text: string) => {
  await app.page.locator(`::-p-aria([name="${name}"][role="textbox"])`).click({ count: 3 })
  await app.page.keyboard.type(text)
}
const notice = async () => {
  const shown = await app.page.waitForSelector('.kr-connect-model .kr-notice')
  return shown!.evaluate((element) => element.textContent)
}

async function modelFor(...script: Parameters<typeof startModel>) {
  const model = await startModel(...script)
  onTestFinished(model.close)
  return model
}

test('the foot of the sidebar leads to a model of the user', async () => {
  const model = await modelFor({ status: 401, body: '' }, 'ready')
  await click('No AI service connected · Connect a model')
  await type('Address', model.address)
  await type('Model', 'small')
  await type('Key', 'wrong')
  await app.page.keyboard.press('Enter')
  expect(await notice()).toContain('refused the key')

  await type('Key', 'right')
  await app.page.keyboard.press('Enter')
  await expect.poll(notice).toBe('small is ready.')
  await app.page.keyboard.press('Enter')
  await app.page.waitForSelector('.kr-connect-model', { hidden: true })
  await click(`small · ${new URL(model.address).host}`)
  await click('Disconnect')
  await app.page.waitForSelector('::-p-aria([name="No AI service connected · Connect a model"])')
})

test('a question of the page reaches the model, and leaves it when it is stopped', async () => {
  const model = await modelFor()
  await connectModel(app.page, model, '{"message":"Three."}', { delayMs: Number.POSITIVE_INFINITY })
  const ask = (requestId: string) =>
    app.page.evaluate(
      (id) =>
        window.aiChatApi!.request({
          requestId: id,
          url: `${location.origin}/api/ai/chat/completions`,
          headers: {},
          timeoutMs: 10_000,
          body: JSON.stringify({ messages: [{ role: 'user', content: 'How many pets?' }] }),
        }),
      requestId,
    )
  expect(await ask('ai-1')).toMatchObject({ status: 200, bodyText: expect.stringContaining('Three.') })
  expect(model.requests[0]!.body).toMatchObject({
    model: 'scripted',
    messages: [{ content: 'How many pets?' }],
  })

  const stopped = ask('ai-2')
  await expect.poll(() => model.requests.length).toBe(2)
  const stoppedAt = Date.now()
  await app.page.evaluate(() => window.aiChatApi!.cancel('ai-2'))
  expect(await stopped).toMatchObject({ success: false, kind: 'aborted' })
  expect(model.requests[1]!.leftAt! - stoppedAt).toBeLessThan(1000)
})
