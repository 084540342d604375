/*
 * Checks that shownMessages translates greetings, and that a wait adds one placeholder at the end.
 */
import { expect, test } from 'vitest'
import type { ChatMessage } from '../model/chat-session'
import { shownMessages } from './shown-messages'

test('greetings follow the language, and one place is held for the answer', () => {
  const message = (id: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
    id,
    role: 'assistant',
    content: id,
    timestamp: 1,
    ...fields,
  })
  const messages = [
    message('greeting', { greetingKey: 'hello' }),
    message('loading'),
    message('m1', { role: 'user' }),
  ]
  const shown = (since?: number) =>
    shownMessages(messages, (key) => `${key}!`, since).map(({ id, content, loading, timestamp }) =>
      [id, content, loading && timestamp].join(' ').trim(),
    )
  // The stored "loading" message gives way to the placeholder, whose empty content leaves the two
  // spaces before 7. Without a wait it stays in its place.
  expect(shown(7)).toEqual(['greeting hello!', 'm1 m1', 'loading  7'])
  expect(shown()).toEqual(['greeting hello!', 'loading loading', 'm1 m1'])
})
