/*
 * Puts a fake worker through each way in which a job can end, with fake timers in place of real
 * waiting. All jobs are queued at once, and timedWorker runs them in turn, opening a new worker
 * after a failed start, a timeout or a crash. The results, the jobs that were really posted and
 * the terminate calls of each worker are then compared.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { timedWorker } from './timed-worker'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a job that fails in whatever way fails alone, and one after another they are done', async () => {
  const workers: FakeWorker[] = []
  const done: string[] = []
  class FakeWorker {
    onmessage = (_: object) => {}
    onerror = (_: object) => {}
    terminate = vi.fn()
    constructor(isBroken: boolean) {
      workers.push(this)
      // Reports on a timer, because the handlers are attached only after the constructor has
      // returned.
      setTimeout(() => (isBroken ? this.onerror({}) : this.onmessage({ data: null })))
    }
    postMessage(job: unknown) {
      // Throws for a function, as a real worker's postMessage does, and before the job is noted as
      // done.
      const name = structuredClone(job) as string
      done.push(name)
      if (name === 'crash') setTimeout(() => this.onerror({ message: 'No memory.' }))
      else if (name !== 'endless')
        setTimeout(
          () => this.onmessage({ data: name === 'wrong' ? { error: 'Wrong.' } : { result: name } }),
          90,
        )
    }
  }
  // The count is read before the constructor adds to it, so only the first worker is broken. An
  // ordinary answer takes 90 ms and stays within the limit of 100.
  const ask = timedWorker<unknown, string>(
    () => new FakeWorker(workers.length === 0) as unknown as Worker,
    100,
  )
  const settled = Promise.allSettled([
    ask('first'),
    ...['a', 'wrong', 'endless', 'b', { not: () => {} }, 'crash'].map((job) => ask(job)),
    ask(() => 'c'),
    ask('given up', AbortSignal.abort(new Error('Given up.'))),
    ask('d'),
  ])
  await vi.runAllTimersAsync()
  const results = (await settled).map((each) =>
    each.status === 'fulfilled' ? each.value : (each.reason as Error).message,
  )
  expect(results).toEqual([
    'The worker did not start.',
    'a',
    'Wrong.',
    'This took too long.',
    'b',
    expect.any(String),
    'No memory.',
    'c',
    'Given up.',
    'd',
  ])
  // Missing are the job whose worker didn't start, the one that can't be copied and the one given
  // up before its turn.
  expect(done).toEqual(['a', 'wrong', 'endless', 'b', 'crash', 'c', 'd'])
  // The second worker ends with the endless job, the third with the crash. An error answer or a
  // job that can't be copied costs no worker, so the fourth still stands.
  expect(
    workers.map(({ terminate }) => terminate.mock.calls.length),
    'none is left behind',
  ).toEqual([0, 1, 1, 0])
})
