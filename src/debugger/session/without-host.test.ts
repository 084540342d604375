// @vitest-environment jsdom
import { ReadableStream } from 'node:stream/web'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { answerQuestion, useCredentialQuestions } from '../../documents/credentials/credential-questions'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Operation } from '../../openapi/document'
import { openDebugSession } from './open-debug-session'

const server = 'https://shop.example'
const fetched = vi.fn<typeof fetch>()
// The reset also drops earlier calls and unused answers, so the call counts of each test start at
// zero.
beforeEach(() => void vi.stubGlobal('fetch', fetched.mockReset()))
afterEach(() => void vi.unstubAllGlobals())

/**
 * Opens a session for a POST operation in a document made for it alone, and ends it with the test,
 * so no connection or timer reaches the next one.
 */
function open(path: string, post: Operation = {}) {
  const document = { servers: [{ url: server }], paths: { [path]: { post } } }
  const session = openDebugSession({ documentId: 'web', path, method: 'post' }, document)!
  onTestFinished(session.end)
  return { ...session, state: session.store.getState }
}
const json = { 'content-type': 'application/json' }

test('a tab without a host sends by itself, and its answer is shown as it came', async () => {
  const { start, stop, state } = open('/pets')
  // The number is 2^53 + 1, which a JavaScript number cannot hold: parsed and written again it
  // would end in 992. The body has to arrive as text, all 23 bytes of it.
  fetched.mockResolvedValueOnce(new Response('{"id":9007199254740993}', { status: 201, headers: json }))
  state().setBody('{"name":"Rex"}')
  state().setAuth({ type: 'bearer', token: 'a-live-key-1' })
  await start()
  const [url, { method, body, headers, credentials }] = fetched.mock.lastCall as [string, RequestInit]
  expect({ url, method, body, credentials }).toEqual({
    url: `${server}/pets`,
    method: 'POST',
    body: '{"name":"Rex"}',
    credentials: 'omit',
  })
  expect(headers).toMatchObject({ Authorization: 'Bearer a-live-key-1' })
  expect(state()).toMatchObject({
    running: false,
    error: '',
    result: { status: 201, body: '{"id":9007199254740993}', size: 23 },
  })

  fetched.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await start()
  expect(state()).toMatchObject({ running: false, errorCode: 'network_error' })

  // Five bytes against a limit of four: the answer fails although the server sent it in full.
  state().setSettings((settings) => ({ ...settings, maxResponseSize: 4 }))
  fetched.mockResolvedValueOnce(new Response('12345'))
  await start()
  expect(state()).toMatchObject({ state: 'Failed', error: expect.stringContaining('limit') })

  // This fetch never settles, so start is not awaited. It is the fourth call, after the answer,
  // the network failure and the answer that was too large.
  fetched.mockReturnValueOnce(new Promise(() => {}))
  void start()
  await vi.waitFor(() => expect(fetched).toHaveBeenCalledTimes(4))
  stop()
  expect(fetched.mock.lastCall![1]!.signal!.aborted).toBe(true)
  expect(state()).toMatchObject({ state: 'Stopped', running: false })
})

test('a request that was stopped says nothing under the next one', async () => {
  const { start, stop, state } = open('/pets')
  // Like the real fetch, this one fails only when its signal is aborted, which is what stop brings
  // about.
  fetched.mockImplementation(
    (_, options) =>
      new Promise((_done, fail) => {
        const { signal } = options!
        signal!.addEventListener('abort', () => fail(new DOMException('Aborted', 'AbortError')))
      }),
  )
  const first = start()
  await vi.waitFor(() => expect(fetched).toHaveBeenCalledTimes(1))
  stop()
  // The second start comes before the first has dealt with its abort. That failure therefore
  // arrives while another run is current, and must change neither its state nor its error.
  void start()
  await first
  await vi.waitFor(() => expect(fetched).toHaveBeenCalledTimes(2))
  expect(state()).toMatchObject({ state: 'Connecting', error: '', running: true })
})

test('there, too, a credential goes to another server only once its user has said so', async () => {
  const { start, state } = open('/keys')
  state().setAuth({ type: 'bearer', token: 'a-live-key-1' })
  await start()
  // Forgets the call made to the request's own server, so that only those after the change of
  // address are counted.
  fetched.mockClear()
  state().setUrl('https://else.example/keys')
  // Keeping the credential means no fetch at all, not one without the header; sending it means
  // exactly one.
  for (const [answer, times] of [
    ['keep', 0],
    ['send', 1],
  ] as const) {
    fetched.mockResolvedValue(new Response('{}'))
    // Not awaited yet: the request waits for the answer to its question, which is given only
    // further down.
    const sent = start()
    await vi.waitFor(() => expect(useCredentialQuestions.getState()).toHaveLength(1))
    const [question] = useCredentialQuestions.getState()
    expect(question!.wish).toMatchObject({ origin: 'https://else.example' })
    await answerQuestion(question!, answer)
    await sent
    expect(fetched, answer).toHaveBeenCalledTimes(times)
  }
})

test('the events of a stream are told one by one, also where one comes in two pieces', async () => {
  const { start, state } = open('/news')
  const bytes = Buffer.from('data: one\n\ndata: zwölf\n\n')
  // In UTF-8 "ö" takes two bytes, and the cut falls between them. Decoding each piece by itself
  // would spoil the letter. The first piece ends after "data: on", so the first event is split as
  // well.
  const cut = bytes.indexOf('ö') + 1
  const pieces = ReadableStream.from([bytes.subarray(0, 8), bytes.subarray(8, cut), bytes.subarray(cut)])
  const headers = { 'content-type': 'text/event-stream' }
  fetched.mockResolvedValueOnce(new Response(pieces as never, { headers }))
  await start()
  // Messages pass through a queue and may reach the store a little after start has resolved, hence
  // the wait.
  await vi.waitFor(() => expect(state().messages.map(({ data }) => data)).toEqual(['one', 'zwölf']))
  expect(state().running).toBe(false)
})

test('a socket carries what is typed until its server ends it', async () => {
  const sockets: Record<string, unknown>[] = []
  const send = vi.fn()
  // Has no more of a WebSocket than this test needs. Both the static OPEN and readyState are 1, so
  // it counts as open from the start.
  class Socket {
    static OPEN = 1
    readyState = 1
    send = send
    close = vi.fn()
    constructor(readonly url: string) {
      sockets.push(this as never)
      // Opens a moment later, because onopen is assigned only after the constructor has returned.
      setTimeout(() => (this as unknown as { onopen(): void }).onopen())
    }
  }
  vi.stubGlobal('WebSocket', Socket)
  const word = { id: 'w', name: 'word', value: 'hi', scope: 'globals', enabled: true } as const
  useVariablesStore.setState({ variables: [word] })
  const { start, sendMessage, clearMessages, state } = open('/live', {
    'x-websocket': { url: 'wss://shop.example/live', messages: [{ id: 'm', body: '{{word}}' }] },
  })
  await start()
  expect([state().connected, sockets[0]!.url]).toEqual([true, 'wss://shop.example/live'])
  await sendMessage()
  // The variable is filled in for the wire, while the list below shows the message as it was
  // typed, {{word}}.
  expect(send).toHaveBeenCalledExactlyOnceWith('hi')
  const hear = (name: string, event: object) => (sockets[0]![name] as (event: object) => void)(event)
  hear('onmessage', { data: 'hello' })
  await vi.waitFor(() => expect(state().messages.map(({ data }) => data)).toEqual(['{{word}}', 'hello']))
  // The first message heard after sending is kept as the response of the group that was sent.
  expect(state().messageGroups[0]!.response).toBe('hello')
  hear('onmessage', { data: 'on its way' })
  // 'on its way' may still be queued at this point. Clearing has to drop it there too, so that
  // 'later' stands alone afterwards.
  clearMessages()
  hear('onmessage', { data: 'later' })
  await vi.waitFor(() => expect(state().messages.map(({ data }) => data)).toEqual(['later']))
  // One that is about to close takes a message, and sends it to nobody.
  sockets[0]!.readyState = 2
  await sendMessage()
  // Still the one call from before: the message was refused with an error that asks to connect,
  // not handed to the closing socket.
  expect(send).toHaveBeenCalledOnce()
  expect(state().error).toContain('Connect')
  // 1006 is the code a browser reports when a connection ends without a closing handshake; the
  // state shows it as it is.
  hear('onclose', { code: 1006 })
  expect(state()).toMatchObject({ connected: false, state: 'Closed · 1006' })
})
