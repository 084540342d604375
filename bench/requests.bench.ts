import { once } from 'node:events'
import { get } from 'node:http'
import { resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { ProtocolSendOptions } from '../src/bridge/services/protocol'
import { RequestEngine } from '../src/host/protocol/request-engine'
import { type Figure, median } from './frame'

const serverProgram = `
const server = require('node:http').createServer((_, response) => response.end('{"id":1}'))
server.listen(0, '127.0.0.1', () => require('node:worker_threads').parentPort.postMessage(server.address().port))
`

/** What the engine adds to a small request. */
export async function run(): Promise<Figure[]> {
  // No server shares its thread with those who ask.
  const server = new Worker(serverProgram, { eval: true })
  const [port] = await once(server, 'message')
  const serverUrl = `http://127.0.0.1:${port}`
  const engine = new RequestEngine(resolve(import.meta.dirname, '../build/engine/main.js'))

  const bare = () =>
    new Promise<void>((done) => {
      get(serverUrl, (response) => response.resume().once('end', done))
    })
  const send = async (options: Partial<ProtocolSendOptions> = {}) => {
    const target = { path: '/', method: 'GET' }
    const order = { spec: {}, sessionId: '', serverUrl, target, transport: {}, ...options }
    const answer = await engine.send(order, new AbortController().signal, () => {})
    if (!answer.success) throw new Error(answer.error)
  }
  const scripts = { after: 'pm.test("ok", () => pm.response.to.have.status(200))' }

  try {
    await bare()
    const baseline = await median(bare, 200)
    const first = await median(() => send(), 1)
    const later = await median(() => send(), 200)
    const firstScript = await median(() => send({ scripts }), 1)
    // A process is ready for the next script a moment after the last.
    await new Promise((done) => setTimeout(done, 3000))
    const laterScript = await median(() => send({ scripts }), 1)
    return [
      { name: 'a bare request of Node', ms: baseline },
      { name: 'the same through the engine', ms: later, ratio: later / baseline },
      { name: 'the first one, which starts the engine', ms: first, ratio: first / baseline },
      { name: 'with a script, the first time', ms: firstScript, ratio: firstScript / baseline },
      { name: 'with a script', ms: laterScript, ratio: laterScript / baseline },
    ]
  } finally {
    engine.end()
    await server.terminate()
  }
}
