import { expect, test } from 'vitest'
import { SessionLog } from '../../sessions/session-log'
import { EventStream } from './event-stream'

test('an event is whole, wherever the network cuts it', () => {
  const log = new SessionLog('one', () => {}, new AbortController().signal)
  const stream = new EventStream(log)
  for (const byte of Buffer.from('event: né\ndata: für 😀\n\ndata: 二\n\n'))
    stream.onData(Uint8Array.of(byte))
  expect(log.events().map(({ event, data }) => [event, data])).toEqual([
    ['né', 'für 😀'],
    ['message', '二'],
  ])
})
