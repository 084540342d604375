import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import type { RequestOrder } from './engine/request-order'
import { RequestEngine } from './request-engine'
import { useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { serve } from './test/servers'

const engine = useEngine()

/** Processes that this one has started, with what they were started with. */
function children(parent = process.pid): { pid: number; program: string }[] {
  // The kernel lists the children's ids separated by blanks, with one at the end, hence the
  // filter. Only children started by the main thread appear, as the task id is the process id.
  const pids = readFileSync(`/proc/${parent}/task/${parent}/children`, 'utf8').split(' ').filter(Boolean)
  return pids.map((pid) => ({ pid: Number(pid), program: readFileSync(`/proc/${pid}/cmdline`, 'utf8') }))
}
const engines = () => children().filter(({ program }) => program.includes('request-engine'))

test.skipIf(process.platform !== 'linux')('an engine that was killed has one successor', async () => {
  const { send } = openProtocol(engine)
  const url = await serve((_, response) => response.end('here'))
  await send(url)
  // Sent right after the kill, the requests below fall before, during and after the moment when
  // the loss is noticed.
  process.kill(engines()[0]!.pid, 'SIGKILL')
  const running: ReturnType<typeof engine.send>[] = []
  for (let count = 0; count < 20; count++) {
    // Without a window: whoever has to read the user's settings may overtake another.
    const order = { spec: {}, serverUrl: url, target: { path: '/', method: 'GET' }, network: {} }
    running.push(engine.send({ ...order, sessionId: String(count) }, new AbortController().signal, () => {}))
    await new Promise((done) => setTimeout(done, 1))
  }
  const isFine = (await Promise.all(running)).map(({ success }) => success)
  // What its predecessor had taken is lost, nothing that came later.
  expect(isFine).toEqual(isFine.toSorted())
  expect((await send(url)).success).toBe(true)
  expect(engines()).toHaveLength(1)
})

test('the end of an engine that was lost takes nothing from its successor', async () => {
  const { folder } = hostForTests()
  // Two marker files fix the order of events. The lost engine disconnects, waits for "begun" from
  // its successor, then writes "ended" and exits. The successor holds its answers until 50 ms
  // after "ended". The late exit thus falls while the successor still has requests open, which is
  // when it could wrongly take them down.
  const path = join(folder, 'engine.cjs')
  // The lost one ends only when its successor is at work, which answers after that.
  writeFileSync(
    path,
    `const { existsSync, writeFileSync } = require('node:fs')
    const [begun, ended] = ['begun', 'ended'].map((name) => __dirname + '/' + name)
    const when = (path, then) => (existsSync(path) ? then() : setTimeout(when, 5, path, then))
    let isLost = false
    process.on('message', ({ id, order }) => {
      if (isLost) return
      if (order?.sessionId === 'lost') {
        isLost = true
        process.disconnect()
        return when(begun, () => process.exit(writeFileSync(ended, '')))
      }
      writeFileSync(begun, '')
      when(ended, () => setTimeout(() => process.send({ id, answer: { success: true } }), 50))
    })`,
  )
  const engine = new RequestEngine(path)
  onTestFinished(() => engine.end())
  const send = async (sessionId: string) =>
    (await engine.send({ sessionId } as RequestOrder, new AbortController().signal, () => {})).success
  const sent = [send('lost')]
  // Keeps sending until a successor has begun. Some of these may still go to the lost engine and
  // fail, so only the first and the last result are certain.
  while (!existsSync(join(folder, 'begun'))) {
    sent.push(send('next'))
    await new Promise((done) => setTimeout(done, 5))
  }
  const isFine = await Promise.all(sent)
  expect([isFine[0], isFine.at(-1)]).toEqual([false, true])
  expect(isFine).toEqual(isFine.toSorted())
})

test('a request ends with the page that has sent it', async () => {
  const { send, leave } = openProtocol(engine)
  const [begins, ends] = [vi.fn(), vi.fn()]
  const url = await serve((_, response) => {
    begins()
    // The answer is never ended here, so `close` can come only from the other side giving up the
    // connection.
    response.on('close', ends).write('endless')
  })
  void send(url)
  await expect.poll(() => begins).toHaveBeenCalled()
  leave()
  await expect.poll(() => ends).toHaveBeenCalledOnce()
})

test.skipIf(process.platform !== 'linux')('a script in a loop ends with the engine', async () => {
  const { send } = openProtocol(engine)
  let hasBegun = false
  const url = await serve((_, response) => {
    hasBegun = true
    response.end()
  })
  // The request to the server tells the test that the script is running; after it, the loop never
  // gives control back, so the script can't end by itself.
  void send(url, { scripts: { before: `await pm.sendRequest('${url}'); while (true) {}` } })
  await expect.poll(() => hasBegun).toBe(true)
  // Until it has heard the answer.
  await new Promise((done) => setTimeout(done, 500))
  // Has to be looked up before the engine ends, because an orphaned process is no longer listed
  // under its old parent.
  const [script] = engines().flatMap(({ pid }) => children(pid))
  engine.end()
  await expect.poll(() => isAlive(script!.pid)).toBe(false)
})

function isAlive(pid: number): boolean {
  try {
    // A zombie has ended and only waits to be collected by its parent, so state Z counts as dead.
    // Once it is collected, the file is gone and reading it throws.
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'))
  } catch {
    return false
  }
}
