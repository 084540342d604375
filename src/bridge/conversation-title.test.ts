/*
 * Checks that a title comes from the first user message, with whitespace collapsed, a filled title
 * preferred and credentials redacted.
 */
import { expect, test } from 'vitest'
import { conversationTitle } from './conversation-title'

test.each([
  ['what the user said first', { content: ' Add\n orders ' }, 'Add orders'],
  [
    'the button that said it',
    { content: 'Based on the current spec, …', title: 'Extend the API' },
    'Extend the API',
  ],
  [
    'its words, and by none of its credentials',
    { content: "curl -u ann:Winter24 'https://api.example/orders?api_key=a1b2c3d4e5f6' says 401" },
    "curl -u ann:[redacted] 'https://api.example/orders?api_key=[redacted]' says 401",
  ],
])('a conversation is called by %s', (_, first, title) => {
  // The assistant speaks first, so each row also shows that messages of other roles are passed
  // over.
  const greeting = { role: 'assistant', content: 'Hello' }
  expect(conversationTitle({ messages: [greeting, { role: 'user', ...first }] })).toBe(title)
})
