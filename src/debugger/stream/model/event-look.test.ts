/*
 * Checks how an event is named, toned, previewed, searched and laid out, without rendering
 * anything. Partial events are filled up by eventOf, so each case states just the fields it is
 * about. Labels are compared as translation keys, and the filter is given a ready label, so no
 * language has to be loaded.
 */
import { expect, test } from 'vitest'
import type { StreamEvent } from '../../session/model/stream-event'
import {
  customKind,
  isSelectable,
  matchesFilter,
  newestToRead,
  payloadToRead,
  previewLine,
  streamEventLook,
} from './event-look'

/**
 * The null data means that an event is not selectable unless a case gives it a payload.
 */
const eventOf = (event: Partial<StreamEvent>): StreamEvent => ({
  id: '1',
  at: 0,
  direction: 'in',
  kind: 'message',
  data: null,
  ...event,
})

test('the newest to read is the answer, before its trailers and its status', () => {
  const trailers = eventOf({ kind: 'metadata', data: { took: '1' } })
  const status = eventOf({ kind: 'status', direction: 'meta', data: { code: 5 } })
  const answer = eventOf({ data: { name: 'Tom' } })
  // All three have a payload and are selectable, so it is the kind that rules out the later two.
  // Without the answer, the second search takes the last selectable one, which is the status.
  expect(newestToRead([answer, trailers, status])).toBe(answer)
  expect(newestToRead([trailers, status])).toBe(status)
})

// The last three rows mark where a payload begins: empty text and the number 0 count as one, an
// object without keys does not.
test.each([
  [{ kind: 'open', direction: 'meta', data: 'x' }, 'connOpened', 'neutral', false],
  [{ kind: 'end', direction: 'out' }, 'streamFinished', 'neutral', false],
  [{ kind: 'end' }, 'streamEndedServer', 'neutral', false],
  [{ kind: 'close', direction: 'meta', data: '1000 bye' }, 'connClosed', 'neutral', false],
  [{ kind: 'error', direction: 'meta', data: 'gone' }, 'rowError', 'error', true],
  [{ kind: 'metadata', direction: 'out', data: { a: 1 } }, 'reqMetadata', 'out', true],
  [{ data: '' }, 'receivedMessage', 'in', true],
  [{ data: {} }, 'receivedMessage', 'in', false],
  [{ direction: 'out', data: 0 }, 'sentMessage', 'out', true],
] as const)('%j is a line of its kind', (event, key, tone, selectable) => {
  const whole = eventOf(event as Partial<StreamEvent>)
  expect(streamEventLook(whole)).toEqual({ label: { key: `debug.stream.${key}` }, tone })
  expect(isSelectable(whole)).toBe(selectable)
  expect(customKind(whole)).toBeUndefined()
})

test('an event is found by its label, its name and its payload', () => {
  const event = eventOf({ kind: 'price.changed', data: { text: 'A  Ping\n' } })
  expect(customKind(event)).toBe('price.changed')
  expect(previewLine(eventOf({ data: ' a\n  b ' }))).toBe('a b')
  // In turn these match the label, the kind and the payload, whatever their case. The blank filter
  // lets everything through, and 'pong' stands nowhere.
  const found = ['received', 'Price.', 'ping', ' ', 'pong'].map((filter) =>
    matchesFilter(event, filter, 'Received message'),
  )
  expect(found).toEqual([true, true, true, true, false])
})

test('a payload is laid out only when it is JSON', () => {
  // This number is 2^53 + 1, which a JavaScript number cannot hold: parsed and written again it
  // would end in 992. The text itself has to be indented.
  expect(payloadToRead('{"id":9007199254740993}')).toEqual({
    text: '{\n  "id": 9007199254740993\n}',
    isJson: true,
  })
  expect(payloadToRead('{hello')).toEqual({ text: '{hello', isJson: false })
})
