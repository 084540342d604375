import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { cases } from './test/cases'
import { startTrial } from './test/trial'

// The tools of the others are not on every machine: `npm run try-samples` tries them.
const targets = ['node/fetch', 'shell/curl']

let trial: Awaited<ReturnType<typeof startTrial>>
beforeAll(async () => {
  trial = await startTrial()
})
afterAll(() => trial.close())

test.each(targets)('the programs of %s send what they are to send', async (target) => {
  expect(await trial.canRun(target)).toBe(true)
  const problems = await Promise.all(cases.map(async (each) => [each.name, await trial.try(target, each)]))
  expect(problems.filter(([, found]) => found!.length > 0)).toEqual([])
})

test.each(targets)('the programs of %s print what arrives of an answer without an end', async (target) => {
  const server = createServer((_, response) => {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write('data: one\n\n')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const request = {
    method: 'GET',
    baseUrl,
    path: '/',
    parameters: [],
    headers: [],
    security: [],
    timeoutMs: 0,
  }
  expect(await trial.listen(target, request, 5)).toContain('data: one')
})
