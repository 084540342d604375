/*
 * Cancels runs against a server that answers one request and then falls silent, so that a step is
 * surely in flight when the cancel comes. The tests wait for the server to have counted the second
 * request before they act. They then look at the report, at the order of the events told, and at
 * the connection as the server sees it.
 */
import { expect, test } from 'vitest'
import { useEngine } from '../protocol/test/engine-for-tests'
import { serve } from '../protocol/test/servers'
import { openScenarios } from './test/open-scenarios'

const engine = useEngine()

/** Answers the first request, and keeps whoever sends another one waiting. */
async function startSlowServer() {
  const seen = { requests: 0, closedAt: 0 }
  const url = await serve((request, response) => {
    if (++seen.requests === 1) return response.end('{}')
    // Only held requests get this listener, so `closedAt` stays 0 until the connection of a
    // waiting step is gone.
    request.socket.on('close', () => {
      seen.closedAt = performance.now()
    })
  })
  return { url, seen }
}

const slow = { 'GET /slow': {} }
const steps = Array.from({ length: 3 }, () => ({ ref: 'GET /slow' }))

test.each([
  [
    'a cancel',
    ({ window }: ReturnType<typeof openScenarios>) => void window.ask('scenario:cancel', { jobId: 'J' }),
  ],
  ['the end of its window', ({ window }: ReturnType<typeof openScenarios>) => window.leave()],
])('%s ends a slow step at once, and the server hears of it', async (_, end) => {
  const { url, seen } = await startSlowServer()
  const scenarios = openScenarios(engine)
  // Two rows of three steps make six executions: one is answered, one hangs, and four are never
  // begun. The summary below counts them as 1, 1 and 4.
  const running = scenarios.run(slow, { steps, data: [{}, {}] }, { serverUrl: url })
  await expect.poll(() => seen.requests).toBe(2)
  const started = performance.now()
  end(scenarios)
  const { status, summary, steps: executions } = await running
  expect(performance.now() - started).toBeLessThan(1000)
  // While `closedAt` is 0 the difference is negative, so this waits until the server has noticed.
  await expect.poll(() => seen.closedAt - started).toBeGreaterThan(0)
  expect(seen.closedAt - started).toBeLessThan(1000)
  expect(seen.requests).toBe(2)

  expect([status, summary.passed, summary.errors, summary.skipped]).toEqual(['cancelled', 1, 1, 4])
  expect(executions[1]).toMatchObject({ status: 'error', error: 'Cancelled before the answer came.' })
  expect(executions[2]).toMatchObject({
    notRun: true,
    notRunReason: 'Scenario cancelled',
    error: 'Run cancelled.',
  })
})

test('a cancel is told last, and one that comes too late is no failure', async () => {
  const { url, seen } = await startSlowServer()
  const scenarios = openScenarios(engine)
  const running = scenarios.run(slow, { steps }, { serverUrl: url })
  await expect.poll(() => seen.requests).toBe(2)
  await scenarios.window.ask('scenario:cancel', {})
  await running
  expect(scenarios.story()).toEqual([
    'scenario:start',
    'step:start 0',
    'step:finish 0 passed',
    'step:start 1',
    'step:finish 1 error',
    'step:skip 2 skipped',
    'scenario:cancel',
  ])
  // The run is over, so there is nothing left to stop, and the answer is a success all the same.
  expect(await scenarios.window.ask('scenario:cancel', { jobId: 'J' })).toEqual({ success: true })
})

test('a run whose last request is called off was cancelled, and has not failed', async () => {
  const { url, seen } = await startSlowServer()
  const { run, window } = openScenarios(engine)
  // With two steps the hanging one is the last. No skipped step is left to show the cancel, so the
  // status must not be taken from the error alone.
  const running = run(slow, { steps: steps.slice(1) }, { serverUrl: url })
  await expect.poll(() => seen.requests).toBe(2)
  await window.ask('scenario:cancel', {})
  expect((await running).status).toBe('cancelled')
})

test('the cancel of one run leaves the others alone', async () => {
  let answer: (() => void) | undefined
  const url = await serve((_, response) => {
    answer = () => void response.end('{}')
  })
  const { run, window } = openScenarios(engine)
  const running = run(slow, { steps: steps.slice(2) }, { serverUrl: url })
  // The request has arrived but has no answer yet, so the run is still going when the cancel for
  // another job comes.
  await expect.poll(() => answer).toBeTruthy()
  await window.ask('scenario:cancel', { jobId: 'another' })
  answer!()
  expect((await running).status).toBe('passed')
})
