// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiChatAnswer, AiChatRequest } from '../bridge/services/ai'
import { createHostedProvider, isHostedRelay } from './hosted-provider'
import { createAiTransport } from './transports'

/**
 * Types of the window events heard since the test began, oldest first.
 */
const heard: string[] = []
const hear = (event: Event) => heard.push(event.type)
const options = { method: 'POST' as const, headers: { a: 'b' }, body: '{}' }

beforeEach(() => {
  heard.length = 0
  // The same function is passed each time, so the browser keeps one listener per event however
  // often this runs. A new closure here would note each event several times.
  for (const name of ['credits-changed', 'session-expired']) addEventListener(`korrindal:${name}`, hear)
})
afterEach(() => {
  vi.unstubAllGlobals()
  // `createAiTransport` looks for this object first; left in place, it would draw the browser tab
  // tests to the host.
  Object.assign(window, { aiChatApi: undefined })
  vi.restoreAllMocks()
})

function host(answer: AiChatAnswer | 'never') {
  const cancel = vi.fn(async () => ({ success: true }))
  // With 'never' the request stays open, so only a stop can settle the post.
  const request = vi.fn((_: AiChatRequest) =>
    answer === 'never' ? new Promise<never>(() => {}) : Promise.resolve(answer),
  )
  Object.assign(window, { aiChatApi: { request, cancel } })
  return { request, cancel }
}

test('in the window the host carries the request, and what its answer means is announced', async () => {
  host({ success: true, status: 401, statusText: 'Unauthorized', bodyText: 'who?' })
  const response = await createAiTransport().post('/api/ai/x', options)
  expect([response.ok, response.status, await response.text()]).toEqual([false, 401, 'who?'])
  host({ success: true, status: 200, statusText: 'OK', bodyText: '{"a":1}' })
  expect(await (await createAiTransport().post('/api/ai/x', options)).json()).toEqual({ a: 1 })
  expect(heard).toEqual(['korrindal:session-expired', 'korrindal:credits-changed'])

  // Neither 'aborted' nor 'validation', so it ends in the default case, and without a status
  // nothing is announced.
  host({ success: false, kind: 'network', error: 'ECONNREFUSED' })
  await expect(createAiTransport().post('/x', options)).rejects.toMatchObject({ name: 'UnreachableError' })
})

test('whoever stops a request stops it at the host, too; before it begins nothing is sent', async () => {
  const { request, cancel } = host('never')
  const stop = new AbortController()
  // `post` runs up to its first `await` before it returns. The request is therefore made and the
  // listener set when the next line aborts.
  const asked = createAiTransport().post('/x', { ...options, signal: stop.signal })
  stop.abort()
  await expect(asked).rejects.toMatchObject({ name: 'AbortError' })
  expect(cancel).toHaveBeenCalledExactlyOnceWith(request.mock.calls[0]![0].requestId)

  // A signal that has been aborted fires no second event, so `post` has to look at its flag before
  // it sends.
  const late = createAiTransport().post('/x', { ...options, signal: stop.signal })
  await expect(late).rejects.toThrow('The AI request was aborted.')
  expect(request).toHaveBeenCalledOnce()
})

/** A relay that wants this token, and tells it to whoever asks. */
function relay(token: string) {
  const sent: [url: string, token: string | undefined][] = []
  vi.stubGlobal('fetch', async (url: string, { headers }: { headers?: Record<string, string> } = {}) => {
    sent.push([url, headers?.['x-csrf-token']])
    if (url === '/api/auth/csrf') return new Response(JSON.stringify({ csrfToken: token }))
    const isLetIn = headers?.['x-csrf-token'] === token
    return new Response(isLetIn ? '{}' : '{"error":"csrf_invalid"}', { status: isLetIn ? 200 : 403 })
  })
  return sent
}

test('in a browser tab an old token is renewed once', async () => {
  // Split at ";", the second cookie begins with a space, so its name is found only after trimming.
  vi.spyOn(document, 'cookie', 'get').mockReturnValue('theme=dark; kr_csrf=old')
  const sent = relay('new')
  const transport = createAiTransport(createHostedProvider())
  expect((await transport.post('/api/ai/x', options)).ok).toBe(true)
  // The 403 with "csrf_invalid" leads to one fresh token and one repetition. Only the last status
  // is announced, hence a single event below.
  expect(sent).toEqual([
    ['/api/ai/x', 'old'],
    ['/api/auth/csrf', undefined],
    ['/api/ai/x', 'new'],
  ])
  expect(heard).toEqual(['korrindal:credits-changed'])
})

test('the key of a provider goes to no other address than its own', async () => {
  const fetched = vi.fn(async (..._: Parameters<typeof fetch>) => new Response('{}'))
  vi.stubGlobal('fetch', fetched)
  const provider = { ...createHostedProvider(), baseURL: 'https://models.example/v1', apiKey: 'key' }
  const headers = { authorization: 'Bearer key' }
  await createAiTransport(provider).post('https://models.example/v1/chat', { ...options, headers })
  expect(fetched.mock.calls).toMatchObject([
    ['https://models.example/v1/chat', { headers, redirect: 'error' }],
  ])
  // `toMatchObject` overlooks additional properties, so the absence of cookies needs a check of
  // its own.
  expect(fetched.mock.lastCall![1]).not.toHaveProperty('credentials')
})

test('a token that is too long is none', async () => {
  // One character above the 512 that `freshToken` takes. Without a cookie it is asked first, so
  // the post fails before anything is sent to its address.
  relay('x'.repeat(513))
  const asked = createAiTransport(createHostedProvider()).post('/api/ai/x', options)
  await expect(asked).rejects.toThrow('could not establish a secure session')
})

test('the relay is told from providers of others', () => {
  // Under another id, address and key decide: slashes at the end don't matter, but a key or a
  // foreign origin does. Under the hosted id a key changes nothing.
  const provider = { ...createHostedProvider(), id: 'mine' }
  const isRelay = (baseURL: string, apiKey = '') => isHostedRelay({ ...provider, baseURL, apiKey })
  expect(isHostedRelay({ ...createHostedProvider(), apiKey: 'key' })).toBe(true)
  expect([isRelay('/api/ai/'), isRelay(`${location.origin}/api/ai//`)]).toEqual([true, true])
  expect([isRelay('https://other.example/api/ai'), isRelay('/api/ai', 'key'), isRelay('')]).toEqual([
    false,
    false,
    false,
  ])
})
