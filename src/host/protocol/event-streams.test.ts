/*
 * Starts local servers whose answers come slowly or never end, sends requests to them through one
 * shared engine, and checks what arrives as `session:event` while a request is still running.
 * `slowStream` serves the event streams; through it a test can hold back the last event or learn
 * that the reader has gone. Each test opens its own protocol, and what `heard` returns keeps
 * growing over all requests made there, so the order of requests and checks matters.
 */
import type { RequestListener } from 'node:http'
import { expect, test } from 'vitest'
import type { AnswerPart } from '../../bridge/services/protocol'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { serve } from './test/servers'

const engine = useEngine()
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** An event every 100 ms, the last of them not before it `mayEnd`; `closed` tells when the reader has gone. */
async function slowStream(count: number, mayEnd = Promise.resolve()) {
  // Replaced at once, as a promise runs its executor immediately; the server below already gets
  // the real `resolve`.
  let gone = () => {}
  const closed = new Promise<void>((resolve) => (gone = resolve))
  const answer: RequestListener = async (request, response) => {
    request.socket.on('close', gone)
    response.writeHead(200, {
      'Content-Type': 'text/event-stream; charset=utf-8',
      'X-Accept': request.headers.accept,
    })
    for (let index = 0; index < count && !response.destroyed; index++) {
      if (index === count - 1) await mayEnd
      // Breaks off between CR and LF, and the blank line that completes the event follows only
      // after the pause. The reader thus has to carry a half line ending over to the next chunk.
      // The two `data` lines become one value joined by a line feed, as in `{"n":0,\n"é":1}`.
      response.write(`event: delta\r\nid: ${index}\r\ndata: {"n":${index},\r\ndata: "é":1}\r`)
      await pause(100)
      response.write('\n\r\n')
    }
    response.end()
  }
  return { url: await serve(answer), closed }
}

const operation = (protocol: string) => ({ paths: { '/': { get: { 'x-protocol': protocol } } } })

test('the events of a slow stream are there while it runs', async () => {
  const { send, heard } = openProtocol(engine)
  let end = () => {}
  const { url } = await slowStream(5, new Promise<void>((resolve) => (end = resolve)))
  // Each limit is smaller than the stream. An event takes 53 bytes, so the first one already
  // exceeds `maxResponseSize`, and five pauses of 100 ms outlast `timeoutMs`. All five events must
  // still be heard live, while the answer keeps only the last `maxEvents`, those with `seq` 3 and
  // 4.
  const running = send(url, { spec: operation('sse'), maxEvents: 2, timeoutMs: 50, maxResponseSize: 50 })
  // The last event waits for `end`, so whatever is heard here came before the stream was over.
  await expect.poll(() => heard('session:event').length).toBeGreaterThan(0)
  end()
  const answer = await running
  const live = heard('session:event')
  expect(live.map(({ seq, direction, kind, event, data }) => [seq, direction, kind, event, data])).toEqual(
    [0, 1, 2, 3, 4].map((n) => [n, 'in', 'message', 'delta', `{"n":${n},\n"é":1}`]),
  )
  expect(answer.events).toEqual(live.slice(-2))
  expect(answer.result.response).toMatchObject({ status: 200, headers: { 'X-Accept': 'text/event-stream' } })
})

test.each(['Stop', 'the window that goes'])('%s ends a stream at once', async (who) => {
  const { send, ask, heard, leave } = openProtocol(engine)
  // It would take a minute.
  const { url, closed } = await slowStream(600)
  const running = send(url, { spec: operation('sse'), maxStreamMs: 0 })
  await expect.poll(() => heard('session:event').length).toBeGreaterThan(1)
  if (who === 'Stop') await ask('session:close', { sessionId: 'one' })
  else leave()
  // Waits for the server's side of the socket. Cancelling has to close the connection, not merely
  // settle the answer.
  await closed
  expect(await running).toMatchObject({ success: false, error: 'Request cancelled.' })
})

test('only streams have events', async () => {
  const { send, heard } = openProtocol(engine)
  const { url } = await slowStream(1)
  const query = await send(url, { spec: operation('graphql') })
  expect(query.result.response?.body).toContain('event: delta')
  // A refusal in JSON is an ordinary answer even to an `sse` request: it has a body and no events.
  const refusal = await serve((_, response) => response.writeHead(400).end('{"error":"no"}'))
  expect(await send(refusal, { spec: operation('sse') })).toMatchObject({
    success: true,
    events: [],
    result: { response: { status: 400, body: '{"error":"no"}' } },
  })
  // Has to stand before the `http` request, which does produce an event because its answer is an
  // event stream.
  expect(heard('session:event')).toEqual([])
  await send(url, { spec: operation('http') })
  expect(heard('session:event')).toHaveLength(1)
})

test('what has come of an answer without end is told while it runs, and the beginning of one that is too large', async () => {
  const { send, ask, heard } = openProtocol(engine)
  const url = await serve(async (request, response) => {
    const isLarge = request.url === '/large'
    const challenge = { 'WWW-Authenticate': 'Digest realm="a", nonce="b"' }
    // The first request is turned away with a challenge and the signed one gets the endless text.
    // The first part told must therefore carry status 200, not 401.
    if (!isLarge && !request.headers.authorization) return response.writeHead(401, challenge).end('Who?')
    response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8' })
    for (let count = 0; !response.destroyed; count++) {
      response.write(isLarge ? 'x'.repeat(1000) : `line ${count} é\n`)
      // Even a pause of 0 ms gives way to the event loop, without which the closed connection
      // would never be noticed.
      await pause(isLarge ? 0 : 20)
    }
  })
  const parts = () => heard('session:event').map(({ data }) => data as AnswerPart)
  const auth: AuthConfig = { type: 'digest', parameters: { username: 'ana', password: 'a' } }
  const running = send(`${url}/`, { timeoutMs: 0, auth })
  await expect.poll(() => parts().length).toBeGreaterThan(1)
  await ask('session:close', { sessionId: 'one' })
  expect((await running).success).toBe(false)
  expect(parts()[0]!.head).toMatchObject({
    status: 200,
    headers: { 'Content-Type': 'text/plain; charset=utf-8' },
  })
  const text = parts()
    .map((part) => part.text)
    .join('')
  expect(text).toMatch(/^line 0 é\nline 1 é\nline 2/)
  // Only the first part brings the head; the later ones add text alone.
  expect(
    parts()
      .slice(1)
      .every(({ head }) => !head),
  ).toBe(true)

  // The parts of the digest request are still in the list and have to be skipped.
  const before = parts().length
  const { result } = await send(`${url}/large`, { maxResponseSize: 1500 })
  expect(result.error?.code).toBe('maxResponseSize')
  // Of the second 1000 bytes only 500 fit under the limit of 1500. These are still told before the
  // request fails, so the text ends exactly at the limit.
  expect(parts().slice(before)).toMatchObject([{ head: { status: 200 }, text: 'x'.repeat(1500), size: 1500 }])
})
