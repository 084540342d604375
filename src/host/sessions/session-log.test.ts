/*
 * Feeds a `SessionLog` directly and compares what it tells at once, what it tells after a pause
 * and what it remembers. The first test depends on the log's real timers, so its waits have to
 * outlast them.
 */
import { expect, test } from 'vitest'
import type { SessionEvent } from '../../bridge/services/session'
import { SessionLog } from './session-log'

test('of a flood only the newest are told, the last among them', async () => {
  const told: SessionEvent[] = []
  const log = new SessionLog('one', (event) => told.push(event), new AbortController().signal, 3)
  for (let count = 0; count < 5000; count++) log.add('in', 'message', count)
  log.add('meta', 'close', 'bye', { state: 'closed' })
  // The events are numbered 0 to 5000. The first 1000 go out at once; the other 4001 wait, and of
  // these the log still has three when the pause ends.
  expect(told.map(({ seq }) => seq)).toEqual(Array.from({ length: 1000 }, (_, seq) => seq))
  await expect.poll(() => told.slice(1000).map(({ seq }) => seq)).toEqual([4998, 4999, 5000])
  expect(told.at(-1)).toMatchObject({ data: 'bye', state: 'closed' })
  expect(log.events()).toEqual(told.slice(1000))
  // Once it is calm again, nothing waits.
  await new Promise((done) => setTimeout(done, 120))
  // Telling the rest counted as 4001 told and began another pause of 100 ms. The 120 ms above
  // outlast it, so this event goes out without waiting.
  log.add('in', 'message', 'calm')
  expect(told.at(-1)!.data).toBe('calm')
})

test('a connection that was closed says nothing more', () => {
  const told: SessionEvent[] = []
  const closing = new AbortController()
  const log = new SessionLog('one', (event) => told.push(event), closing.signal)
  log.add('in', 'message', 'last')
  closing.abort()
  log.add('in', 'message', 'late')
  expect([told.map(({ data }) => data), log.events().length]).toEqual([['last'], 1])
})
