/*
 * Pins the order in which an operation's protocol is decided: an exact name, then a configuration,
 * then event streams mentioned in the responses, then plain HTTP.
 */
import { expect, test } from 'vitest'
import { operationProtocol } from './operation-protocol'

// "GRPC" is no exact match, so that row falls through to its `x-websocket` configuration. An empty
// text is falsy and configures nothing.
test.each([
  ['no operation', undefined, 'http'],
  ['the named protocol', { 'x-protocol': 'grpc', 'x-websocket': { url: '/' } }, 'grpc'],
  ['a name in other letters', { 'x-protocol': 'GRPC', 'x-websocket': { url: '/' } }, 'websocket'],
  ['two configurations', { 'x-graphql': {}, 'x-grpc': {} }, 'grpc'],
  ['an empty configuration', { 'x-mcp': '' }, 'http'],
  [
    'a mention in a description',
    { responses: { 200: { description: 'Answers text/event-stream.' } } },
    'sse',
  ],
  ['a media type', { responses: { 200: { content: { 'text/event-stream; charset=utf-8': {} } } } }, 'sse'],
])('the protocol of an operation with %s', (_, operation, expected) => {
  expect(operationProtocol(operation)).toBe(expected)
})

test('the answer for an operation stays, and a circle of aliases does no harm', () => {
  const responses: Record<string, unknown> = {}
  responses.default = responses
  const operation = { responses }
  expect(operationProtocol(operation)).toBe('http')
  // The first answer is remembered per operation object, so this later change goes unnoticed.
  responses[200] = { content: { 'text/event-stream': {} } }
  expect(operationProtocol(operation)).toBe('http')
})
