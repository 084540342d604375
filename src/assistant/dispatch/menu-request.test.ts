import { expect, test } from 'vitest'
import { isHelpRequest } from './menu-request'

test.each([
  'help',
  'Hi, what can you do?',
  'What can you help me with?',
  'list your features',
  'How do I use this?',
  '你好，你能做什么？',
  '怎么用',
])('%s asks for the menu', (text) => {
  expect(isHelpRequest(text)).toBe(true)
})

test.each([
  'The server answers 401. What can I do?',
  'How can I use this endpoint with a cursor?',
  'What can I do to make POST /orders idempotent?',
  'Show me what GET /pets returns',
  'What do you do when a parameter has no schema?',
  'Give me an overview of the errors',
  'List the features of the Pet schema',
  'Help me get started with OAuth for this API',
  '这个接口怎么用？',
  '返回 401，我可以做什么',
])('%s is a question for the model', (text) => {
  expect(isHelpRequest(text)).toBe(false)
})
