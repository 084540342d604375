import { expect, test } from 'vitest'
import { conversationTitle } from './conversation-title'

test.each([
  ['what the user said first', { content: ' Add\n orders ' }, 'Add orders'],
  [
    'the button that said it',
    { content: 'Based on the current spec, …', title: 'Extend the API' },
    'Extend the API',
  ],
])('a conversation is called by %s', (_, first, title) => {
  const greeting = { role: 'assistant', content: 'Hello' }
  expect(conversationTitle({ messages: [greeting, { role: 'user', ...first }] })).toBe(title)
})
