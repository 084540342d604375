/*
 * Plays both ends of the line with an event emitter, without a second process.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { lendMocks, type MockKeeper, mocksAt } from './mock-line'

test('a process that ends in the middle of a question gets no answer, and who has asked it hears why', async () => {
  const send = vi.fn()
  const line = Object.assign(new EventEmitter(), { connected: true, send })
  const list = vi.fn(async () => {
    line.connected = false
    return []
  })
  lendMocks(line, { list } as Partial<MockKeeper> as MockKeeper)
  line.emit('message', { ask: 1, operation: 'list', args: [] })
  // The promises of the listener settle before `setImmediate` fires, so by then an answer would
  // have been sent.
  await new Promise(setImmediate)
  expect([list.mock.calls.length, send.mock.calls.length]).toEqual([1, 0])

  const mocks = mocksAt(line)
  const asked = mocks.list()
  mocks.lose('The mocks have ended.')
  await expect(asked).rejects.toThrow('The mocks have ended.')
})
