import { once } from 'node:events'
import { get } from 'node:http'
import { Worker } from 'node:worker_threads'

const program = `
const server = require('node:http').createServer((_, response) => response.end('{"id":1}'))
server.listen(0, '127.0.0.1', () => require('node:worker_threads').parentPort.postMessage(server.address().port))
`

/** Answers everything at once. It shares its thread with nobody who asks. */
export async function startSmallServer() {
  const server = new Worker(program, { eval: true })
  const [port] = await once(server, 'message')
  const url = `http://127.0.0.1:${port}`
  return {
    url,
    /** What Node itself needs for it. */
    bareRequest: () =>
      new Promise<void>((done) => {
        get(url, (response) => response.resume().once('end', done))
      }),
    close: () => server.terminate(),
  }
}
