/*
 * Tests the way of a stream from raw pieces to shown text: SseParser cuts events, classifySseEvent
 * names them, mergeStreamEvents keeps a bounded list, and assembleStreamText joins the text. Each
 * step is tested by itself with small inputs; the later tests share the `event` builder.
 */
import { expect, test } from 'vitest'
import { type ServerSentEvent, SseParser } from '../../../request/model/sse-parser'
import { classifySseEvent } from './classify-sse-event'
import { mergeStreamEvents } from './merge-stream-events'
import type { StreamEvent } from './stream-event'
import { assembleStreamText, streamProviderOf } from './stream-text'

/** What arrives in pieces, and the events as "event:id:data". */
function parse(...pieces: string[]): string[] {
  const events: ServerSentEvent[] = []
  const parser = new SseParser((event) => events.push(event))
  for (const piece of pieces) parser.push(piece)
  return events.map(({ event, id, data }) => `${event}:${id}:${data}`)
}

// Each row has a name, the pieces as they arrive and the expected events. The last row spreads its
// text into single characters, so every boundary between two pieces is tried.
test.each<[string, string[], string[]]>([
  ['lines of data are one event', ['data: a\ndata: b\n\n'], ['message::a\nb']],
  [
    'CR and LF that arrive apart are one line break',
    ['data: a\r', '\ndata: b\r\n\r', '\n'],
    ['message::a\nb'],
  ],
  ['a last CR ends its line', ['data: a\r\r'], ['message::a']],
  [
    'names count for one event, ids for all that follow',
    ['event: x\nid: 1\ndata:a\n\ndata:b\n\n'],
    ['x:1:a', 'message:1:b'],
  ],
  [
    'an empty name is none, and an id with NUL changes nothing',
    ['id: 1\nevent:\nid: \0\ndata: a\n\n'],
    ['message:1:a'],
  ],
  ['comments, unknown fields and an event without its end are left out', [': hi\nretry: 1\n\ndata: a\n'], []],
  ['pieces may end anywhere', [...'event: é\ndata:  x:y\n\n'], ['é:: x:y']],
])('%s', (_, pieces, events) => {
  expect(parse(...pieces)).toEqual(events)
})

// Two halves of 600,000 characters pass as separate events but fail as two data lines of one
// event. The padded text has no line break at all, so the limit must also hold for a line that
// hasn't ended.
test('an event has at most a megabyte, a piece may hold many of them', () => {
  const half = `data: ${'x'.repeat(600_000)}\n`
  expect(parse(`${half}\n${half}\n`)).toHaveLength(2)
  for (const long of [half + half, 'data: '.padEnd(1_100_000, 'x')]) {
    expect(() => parse(long)).toThrow('Stream event exceeds 1 MB.')
  }
})

// "[DONE]" wins over any event name, and "message" counts as no name, so the data is asked. A
// `type` that is no string gives way to `object`; a list or broken JSON leaves "message".
test.each([
  ['delta', ' [DONE] ', 'done'],
  [' delta ', '{"type":"other"}', 'delta'],
  ['message', '{"type":" response.output_text.delta "}', 'response.output_text.delta'],
  ['', '{"type":1,"object":"chunk"}', 'chunk'],
  ['', '["type"]', 'message'],
  ['', '{broken', 'message'],
])('the event %j with %j is of the kind %j', (name, data, kind) => {
  expect(classifySseEvent(name, data)).toBe(kind)
})

const event = (id: number, data: unknown = id, more?: Partial<StreamEvent>): StreamEvent => ({
  id: String(id),
  at: 0,
  direction: 'in',
  kind: 'message',
  data,
  ...more,
})

test('the newest events stay, and one that comes again keeps its place', () => {
  // 600 events against the default limit of 500: the oldest 100 go, which leaves the ids 100 to
  // 599.
  const many = Array.from({ length: 600 }, (_, index) => event(index))
  const kept = mergeStreamEvents(many.slice(0, 300), many.slice(300))
  expect([kept.length, kept[0]!.id, kept.at(-1)!.id]).toEqual([500, '100', '599'])
  expect(mergeStreamEvents([event(1), event(2)], [event(1, 'new')]).map(({ data }) => data)).toEqual([
    'new',
    2,
  ])
})

/**
 * One builder gives a value and the other JSON text, because event data may be either.
 */
const openai = (text: string) => ({ choices: [{ delta: { content: text } }] })
const anthropic = (text: string) => JSON.stringify({ type: 'content_block_delta', delta: { text } })

// Every row must yield "ab". The first begins with an empty frame, so the provider has to be found
// in a later one; the blank path counts as none, and the space in "out[0]. t" is trimmed away.
test.each<[string, StreamEvent[], string | undefined]>([
  ['openai', [event(0, {}), event(1, openai('a')), event(2, openai('b'))], undefined],
  [
    'openai',
    [event(1, { type: 'response.x', delta: 'a' }), event(2, { type: 'response.x', delta: 'b' })],
    ' ',
  ],
  ['anthropic', [event(1, '{"type":"ping"}'), event(2, anthropic('a')), event(3, anthropic('b'))], undefined],
  ['custom', [event(1, { out: [{ t: 'a' }] }), event(2, '{"out":[{"t":"b"}]}'), event(3, {})], 'out[0]. t'],
])('text streamed as %s is put together', (provider, events, path) => {
  // The outgoing "x" must stay out of the text, and the "done" event must only set the flag.
  const all = [...events, event(7, 'x', { direction: 'out' }), event(8, '[DONE]', { kind: 'done' })]
  expect(streamProviderOf(all, path)).toBe(provider)
  expect(assembleStreamText(undefined, all, path)).toMatchObject({ markdown: 'ab', done: true })
})

test('a long answer keeps its beginning when the list has dropped it', () => {
  const all = Array.from({ length: 30 }, (_, index) => event(index, openai(`${index} `)))
  let state = assembleStreamText(undefined, all.slice(0, 10))
  // The window of ten moves on by one, so nine events are known each time and just the last is
  // added. Known events are matched by identity, which works because the slices share their
  // objects.
  for (let end = 11; end <= 30; end++) state = assembleStreamText(state, all.slice(end - 10, end))
  expect(state.markdown).toBe(all.map(({ id }) => `${id} `).join(''))
  // Event 99 shares nothing with the frames before, so the text starts afresh.
  expect(assembleStreamText(state, [event(99, openai('new'))]).markdown).toBe('new')
})
