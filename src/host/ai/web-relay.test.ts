/*
 * Runs the relay behind a real HTTP server and talks to it as a browser would, with a small model
 * server at the far end. Each test first enters with the key, keeps the cookie and then asks
 * through the function it got back. The first test goes the whole permitted way and then varies
 * origin, cookie and token one at a time; the second has no model configured.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { startModel } from '../../../e2e/servers/model'
import { aiRelay } from './web-relay'

async function serveRelay(env: Record<string, string>) {
  const relay = aiRelay('the-key', env)
  const server = createServer((request, response) => relay(request, response, () => response.end('the page')))
  await new Promise<void>((done) => server.listen(0, 'localhost', done))
  onTestFinished(() => void server.close())
  const origin = `http://localhost:${(server.address() as AddressInfo).port}`
  // Following the redirect would lose the two headers that are looked at next.
  const entered = await fetch(`${origin}/?enter=the-key`, { redirect: 'manual' })
  expect(entered.headers.get('location')).toBe('/')
  // Only the pair before the first semicolon goes back to the server; `fetch` keeps no cookies by
  // itself.
  const cookie = entered.headers.get('set-cookie')!.split(';')[0]!
  // The given headers are spread last, so a test can replace the cookie of the one who entered.
  return (path: string, { headers, ...init }: { headers?: Record<string, string> } & RequestInit = {}) =>
    fetch(origin + path, { headers: { cookie, ...headers }, ...init })
}

test('a page in a browser tab reaches the model of the environment', async () => {
  const model = await startModel('{"message":"a"}')
  onTestFinished(model.close)
  const ask = await serveRelay({
    KORRINDAL_MODEL_ADDRESS: model.address,
    KORRINDAL_MODEL: 'small',
    KORRINDAL_MODEL_KEY: 'a-key-that-nobody-may-see',
  })
  expect(await (await ask('/index.html')).text()).toBe('the page')
  const backend = await (await ask('/api/ai/backend')).json()
  expect(backend).toEqual({ kind: 'own', address: model.address, model: 'small', hasKey: true })

  const { csrfToken } = (await (await ask('/api/auth/csrf')).json()) as { csrfToken: string }
  const chat = (headers: Record<string, string>) =>
    ask('/api/ai/chat/completions', { method: 'POST', headers, body: '{"messages":[]}' })
  const answer = (await (await chat({ 'x-csrf-token': csrfToken })).json()) as { choices: object[] }
  expect(answer.choices).toMatchObject([{ message: { content: '{"message":"a"}' } }])

  // Another page of the same browser.
  expect(await (await chat({})).json()).toEqual({ error: 'csrf_invalid' })
  const { host } = new URL((await ask('/')).url)
  // The second origin ends with the right host and port, so a comparison of endings would let it
  // through.
  for (const origin of ['http://localhost:1', `http://my-${host}`]) {
    expect((await chat({ 'x-csrf-token': csrfToken, origin })).status).toBe(403)
    expect((await ask('/api/auth/csrf', { headers: { origin } })).status).toBe(403)
  }
  // Another program of this machine.
  for (const cookie of ['', 'kr_enter=guessed', 'theme=kr_enter=the-key', 'kr_enter=the-key-and-more']) {
    // The third cookie holds the right pair only inside the value of another, and the fourth only
    // begins with it. Both fail because whole pairs are compared.
    expect((await ask('/api/auth/csrf', { headers: { cookie } })).status, cookie).toBe(404)
    expect((await chat({ 'x-csrf-token': csrfToken, cookie })).status, cookie).toBe(403)
    expect(await (await ask('/api/ai/backend', { headers: { cookie } })).json()).toEqual({ kind: 'none' })
  }
  // One request has arrived, from the first chat, so none of the refused ones reached the model.
  expect(model.requests).toHaveLength(1)
})

test('without one the page is told that there is none', async () => {
  const ask = await serveRelay({})
  expect(await (await ask('/api/ai/backend')).json()).toEqual({ kind: 'none' })
  expect((await ask('/api/ai/account')).status).toBe(404)
})
