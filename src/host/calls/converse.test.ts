/*
 * Plays the far side of a connection to check when `converse` takes an answer as complete.
 * `openSession` is mocked, so `say` gets hold of the log and the closing signal that `converse`
 * passes to it; a test then adds messages to that log and moves the clock by hand.
 */
import { status } from '@grpc/grpc-js'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { SessionOpenOptions } from '../../bridge/services/session'
import { openSession } from '../sessions/open-session'
import type { Session } from '../sessions/session'
import type { SessionLog } from '../sessions/session-log'
import { converse } from './converse'

vi.mock('../sessions/open-session', () => ({ openSession: vi.fn() }))
beforeEach(() => {
  // `performance.now` stays real, so durations don't follow the moved clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
})

/** Says something to a server that is played here; its line, and whether the answer is there. */
async function say(order: Partial<SessionOpenOptions>, session: Partial<Session> = {}) {
  let line: { log: SessionLog; closed: AbortSignal } | undefined
  vi.mocked(openSession).mockImplementation(async (_, log, closed) => {
    line = { log, closed }
    return { send: async () => undefined, ...session }
  })
  const whole = { sessionId: 'one', kind: 'websocket', url: 'ws://a.test', ...order } as never
  const answer = converse(whole, 'hello', '', new AbortController().signal)
  // Lets the mocked opening resolve, so that `converse` is listening before a test adds its first
  // message.
  await vi.advanceTimersByTimeAsync(0)
  // The answer goes back inside an object: returned bare, it would be awaited here, before
  // anything was said.
  return { ...line!, answer }
}

test('the answer of a WebSocket is complete after a silence, and its line is then closed', async () => {
  const { log, closed, answer } = await say({})
  for (const text of ['welcome', 'wait', 'there you are']) {
    log.add('in', 'text', text)
    await vi.advanceTimersByTimeAsync(400)
  }
  // Each message restarts the silence of 500 ms: the last came at 800, so at 1200 the line is
  // open, and at 1300 it ends.
  expect(closed.aborted).toBe(false)
  await vi.advanceTimersByTimeAsync(100)
  expect((await answer).response.body).toBe('there you are')
  expect(closed.aborted).toBe(true)
})

test('nobody waits for more messages than were wanted', async () => {
  const { log, answer } = await say({ maxEvents: 2 })
  for (const text of ['one', 'two']) log.add('in', 'text', text)
  expect((await answer).events).toHaveLength(2)
})

test.each([
  [['pet'], 200],
  [[], 504],
])('a stream of gRPC that is heard for as long as was wanted, with %j: status %i', async (pets, expected) => {
  const { log, answer } = await say({ kind: 'grpc', address: 'a.test' } as never, {
    methodKind: 'server_streaming',
  })
  // One pet makes the passed deadline a 200 with the body `["pet"]`; none leaves it a 504 with
  // `[]`.
  for (const pet of pets) log.add('in', 'message', pet)
  const ended = { code: status.DEADLINE_EXCEEDED, details: 'Deadline exceeded' }
  log.add('meta', 'status', ended, { state: 'closed' })
  expect((await answer).response).toMatchObject({ status: expected, body: JSON.stringify(pets) })
})
