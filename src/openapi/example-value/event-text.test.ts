/*
 * Each row gives `bodyOf` a media object and compares the exact text, down to the empty line that
 * closes an event.
 */
import { expect, test } from 'vitest'
import { exampleMaker } from './example-maker'

const alarm = { type: 'object', properties: { bed: { type: 'integer', minimum: 3 } } }

test.each([
  ['its data', { schema: alarm }, 'data: {"bed":3}\n\n'],
  [
    'its own fields',
    {
      itemSchema: {
        type: 'object',
        properties: {
          event: { const: 'alarm' },
          data: { type: 'string', contentMediaType: 'application/json', contentSchema: alarm },
        },
      },
    },
    'event: alarm\ndata: {"bed":3}\n\n',
  ],
  ['several lines', { example: { data: 'a\nb' } }, 'data: a\ndata: b\n\n'],
  ['a stream as it stands', { example: ': hello\n\n' }, ': hello\n\n'],
])('an event is made of %s', (_, media, text) => {
  // In the last row the example is already a string, so `bodyOf` returns it before the schema or
  // `eventText` is asked.
  expect(exampleMaker({}).bodyOf(media, 'text/event-stream', 'answer')).toBe(text)
})
