/*
 * Runs scenarios through `window.scenarioApi` in the application's window, against a small server
 * started here. The path `/fast` is answered at once and shows that all events arrive before the
 * result does. The path `/slow` gets no answer, and closing the window has to end its connection.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { openApp } from './app'

test('a scenario runs out of the true window, tells all before it answers, and ends with the window', async () => {
  const app = await openApp()
  onTestFinished(() => app.kill())
  const slow = { isAsked: false, closedAt: 0 }
  const server = createServer(({ url, socket }, response) => {
    if (url !== '/slow') return void response.end('{"id":7}')
    slow.isAsked = true
    socket.on('close', () => {
      slow.closedAt = performance.now()
    })
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close().closeAllConnections())
  const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const run = (path: string) =>
    app.page.evaluate(
      async (serverUrl, path) => {
        const told: string[] = []
        const unsubscribe = window.scenarioApi!.onEvent(({ event }) => told.push(event.type))
        const answer = await window.scenarioApi!.run({
          jobId: path,
          spec: { paths: { [path]: { get: {} } } },
          scenario: { name: 'Checkout', iterations: 25, steps: [{ ref: `GET ${path}` }] },
          config: { timeout: 30_000, serverUrl, requester: {} },
        })
        const toldBefore = told.length
        // Leaves 200 ms for late events; equal counts before and after mean that none came.
        await new Promise((done) => setTimeout(done, 200))
        unsubscribe()
        return { status: answer.report?.status, toldBefore, told: told.length, last: told.at(-1) }
      },
      serverUrl,
      path,
    )
  expect(await run('/fast')).toEqual({ status: 'passed', toldBefore: 52, told: 52, last: 'scenario:finish' })

  // Not awaited, because the window is closed under it; the `catch` keeps that rejection from
  // failing the test.
  void run('/slow').catch(() => {})
  await expect.poll(() => slow.isAsked).toBe(true)
  const started = performance.now()
  await app.page.close()
  await expect.poll(() => slow.closedAt).toBeGreaterThan(0)
  // Far below the timeout of 30 seconds, so it cannot be the timeout that closed the connection.
  expect(slow.closedAt - started).toBeLessThan(1000)
})
