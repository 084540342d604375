import { once } from 'node:events'
import { createServer } from 'node:http'
import { Worker } from 'node:worker_threads'
import { Mocks } from '../src/host/mock/mocks'
import type { Figure } from './frame'
import { largeDocument } from './large-document'

/** Asks as fast as it can from threads of its own, so that nothing but the server is the limit. */
const askers = `
const { workerData: { url, paths, count }, parentPort } = require('node:worker_threads')
const { get, Agent } = require('node:http')
const agent = new Agent({ keepAlive: true, maxSockets: 32 })
let sent = 0, answered = 0
const next = () => {
  if (sent === count) return
  get(url + paths[sent++ % paths.length], { agent }, (response) => response.resume().once('end', () => {
    if (++answered === count) { agent.destroy(); parentPort.postMessage(0) } else next()
  }))
}
for (let at = 0; at < 32; at++) next()
`

async function ask(url: string, paths: string[], count: number): Promise<number> {
  const started = performance.now()
  const threads = [0, 1].map(
    () => new Worker(askers, { eval: true, workerData: { url, paths, count: count / 2 } }),
  )
  await Promise.all(threads.map((thread) => once(thread, 'message')))
  return performance.now() - started
}

const requests = 10_000

/** What a mock costs beside a bare server of Node that sends the same answer. */
export async function run(): Promise<Figure[]> {
  const document = JSON.parse(largeDocument())
  const mocks = new Mocks()
  const started = performance.now()
  const mock = await mocks.start(document, {})
  const startMs = performance.now() - started
  const paths = mock.routes
    .filter(({ method }) => method === 'GET')
    .map(({ path }) => mock.basePath + path.replace(/\{[^{}]+\}/g, 'x'))
  const allMs = await ask(mock.url, paths, paths.length - (paths.length % 2))

  const path = `${mock.basePath}/repos/x/x`
  const body = await (await fetch(mock.url + path)).text()
  const bare = createServer((_, response) => {
    response.writeHead(200, { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) })
    response.end(body)
  })
  bare.listen(0, '127.0.0.1')
  await once(bare, 'listening')
  const bareUrl = `http://127.0.0.1:${(bare.address() as { port: number }).port}`
  // In turns, since the machine may have other work at any time.
  let bareMs = Number.POSITIVE_INFINITY
  let mockMs = Number.POSITIVE_INFINITY
  for (let round = 0; round < 5; round++) {
    bareMs = Math.min(bareMs, await ask(bareUrl, [path], requests))
    mockMs = Math.min(mockMs, await ask(mock.url, [path], requests))
  }
  bare.closeAllConnections()
  bare.close()
  await mocks.stop()

  const rate = (ms: number) => `${Math.round((requests / ms) * 1000)} requests a second`
  return [
    { name: 'a mock of a 13 MB document starts', ms: startMs },
    { name: `each of its ${paths.length} GET operations answers for the first time`, ms: allMs },
    { name: `a bare server of Node, ${requests} requests`, ms: bareMs, note: rate(bareMs) },
    { name: 'the mock, with its log', ms: mockMs, ratio: mockMs / bareMs, note: rate(mockMs) },
  ]
}
