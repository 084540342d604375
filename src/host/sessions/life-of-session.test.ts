/*
 * Runs WebSocket servers on loopback ports and drives sessions against them through a test window,
 * to check what starts and what ends a connection. The helpers of `start` speak for the one
 * session id 'one', so a second `open` takes the place of the first. `keeper` records for each
 * connection its messages and then its close code, in order. The tests poll that record, since a
 * server may hear of something later than the window gets its answer.
 */
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveLiveProtocols } from './serve-live-protocols'

function start() {
  const { host } = hostForTests()
  serveLiveProtocols(host)
  onTestFinished(() => host.settle())
  const window = windowOf(host)
  return {
    window,
    open: (url: string, more: object = {}) =>
      window.ask('session:open', { sessionId: 'one', kind: 'websocket', url, ...more }),
    send: (message: string) => window.ask('session:send', { sessionId: 'one', message }),
    events: async () => (await window.ask('session:get-state', { sessionId: 'one' })).events!,
  }
}

async function addressOf(server: Server): Promise<string> {
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** A server that keeps its lines, and what has come over each. */
async function keeper() {
  const server = createServer()
  // Lines stand in order of arrival, so index 0 is the first connection and index 1 the one that
  // replaced it.
  const lines: { socket: WebSocket; heard: string[] }[] = []
  new WebSocketServer({ server }).on('connection', (socket) => {
    const heard: string[] = []
    lines.push({ socket, heard })
    socket.on('message', (data) => heard.push(String(data)))
    socket.on('close', (code) => heard.push(`closed ${code}`))
  })
  return { url: await addressOf(server), lines, heard: () => lines.map(({ heard }) => heard) }
}

test('a connection ends when it is closed, when another takes its place, and when its window goes', async () => {
  const { url, lines, heard } = await keeper()
  const { window, open, send, events } = start()
  await open(url)
  await send('first')
  await open(url)
  await expect.poll(heard, { message: 'another takes its place' }).toEqual([['first', 'closed 1000'], []])
  lines[1]!.socket.send('welcome')
  // The list starts afresh with the new connection: 'first' is not in it, only an event without
  // data and then the greeting.
  await expect.poll(async () => (await events()).map(({ data }) => data)).toEqual([undefined, 'welcome'])
  expect(await send('second')).toMatchObject({ success: true })

  await window.ask('session:close', { sessionId: 'one' })
  await expect.poll(() => heard()[1]).toEqual(['second', 'closed 1000'])
  expect(await send('too late')).toMatchObject({ error: expect.stringContaining('Connect first') })
  expect(await window.ask('session:finish', { sessionId: 'one' })).toMatchObject({
    success: false,
    events: [],
  })
  expect(await events()).toEqual([])

  await open(url)
  await send('third')
  window.leave()
  await expect.poll(() => heard()[2]).toEqual(['third', 'closed 1000'])
})

test('the time limit is for a server that does not answer, and over once it has', async () => {
  const { url, heard } = await keeper()
  // It takes the call, and says nothing.
  let waiting = 0
  const silent = await addressOf(
    createServer().on('upgrade', (_, socket) => {
      waiting++
      // Without `resume` nobody would read the socket, 'end' would not come, and the count would
      // stay at 1.
      socket.resume().on('end', () => waiting--)
    }),
  )
  const { open, send } = start()
  expect(await open(silent, { timeoutMs: 50 })).toMatchObject({ error: expect.stringContaining('timed out') })
  expect(await send('to nobody')).toMatchObject({ success: false })
  await expect.poll(() => waiting, { message: 'nobody waits at its door' }).toBe(0)

  expect(await open(url, { timeoutMs: 1500 })).toMatchObject({ success: true })
  // 1600 ms lie beyond the limit of 1500, so a timer still running after the handshake would have
  // ended the connection by now.
  await new Promise((resolve) => setTimeout(resolve, 1600))
  expect(await send('still there')).toMatchObject({ success: true })
  await expect.poll(heard).toEqual([['still there']])
})

test('no address leads to a service of this machine that has none', async () => {
  const { open } = start()
  // The ws library reads this scheme as the path of a local socket, a colon, and the path of the
  // request.
  expect(await open('ws+unix:/run/service.sock:/')).toMatchObject({
    success: false,
    error: expect.stringContaining('no address of a WebSocket'),
  })
})
