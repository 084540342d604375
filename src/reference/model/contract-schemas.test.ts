/*
 * Checks that the schema of a protocol's messages is read from and written to the same place. Each
 * row reads the schema of an operation, replaces it, compares the whole changed operation and
 * reads again. The rows differ in where the protocol keeps its schema: in a message, in the
 * protocol's own object or in a response.
 */
import { expect, test } from 'vitest'
import type { Operation, Schema } from '../../openapi/document'
import { type ContractSide, contractSchema, withContractSchema } from './contract-schemas'

const a = { title: 'a' }
const b = { title: 'b' }
/**
 * The media type has capitals and a parameter, so it must be recognised in spite of them and keep
 * its spelling when written back.
 */
const document = {
  components: { responses: { Prices: { content: { 'Text/Event-Stream; charset=utf-8': { schema: a } } } } },
}
/**
 * Stands in where an operation describes nothing yet.
 */
const none = { type: 'object', properties: {} }

// Writing events behind a reference puts a changed copy into the operation and leaves the shared
// response alone. Where several responses exist, the one with an event stream is chosen, here 201
// and not 404.
test.each<[string, Operation, ContractSide, number | undefined, Schema, Operation]>([
  [
    'one message of several',
    { 'x-websocket': { messages: ['hello', { inputSchema: a }] } },
    'requestSchema',
    1,
    a,
    { 'x-websocket': { messages: ['hello', { inputSchema: a, requestSchema: b }] } },
  ],
  [
    'the variables of a query',
    { 'x-graphql': { variablesSchema: a } },
    'requestSchema',
    undefined,
    a,
    { 'x-graphql': { variablesSchema: b } },
  ],
  [
    'the arguments of a tool',
    { 'x-mcp': { name: 'find' } },
    'requestSchema',
    undefined,
    none,
    { 'x-mcp': { name: 'find', argumentsSchema: b } },
  ],
  [
    'the arguments of a tool that somebody calls variables',
    { 'x-mcp': { variablesSchema: a } },
    'requestSchema',
    undefined,
    a,
    { 'x-mcp': { variablesSchema: a, argumentsSchema: b } },
  ],
  [
    'events that an older document describes elsewhere, in its own letters',
    { 'x-protocol': 'sse', responses: { 200: { $ref: '#/components/responses/Prices' } } },
    'responseSchema',
    undefined,
    a,
    {
      'x-protocol': 'sse',
      responses: { 200: { content: { 'Text/Event-Stream; charset=utf-8': { schema: b } } } },
    },
  ],
  [
    'the events of a stream',
    { responses: { 404: {}, 201: { content: { 'text/event-stream': { itemSchema: a, x: 1 }, 'a/b': {} } } } },
    'responseSchema',
    undefined,
    a,
    { responses: { 404: {}, 201: { content: { 'text/event-stream': { itemSchema: b, x: 1 }, 'a/b': {} } } } },
  ],
  [
    'the events of a stream that answers nothing yet',
    { 'x-protocol': 'sse' },
    'responseSchema',
    undefined,
    none,
    {
      'x-protocol': 'sse',
      responses: {
        200: { description: 'Event stream', content: { 'text/event-stream': { itemSchema: b } } },
      },
    },
  ],
])('%s', (_, operation, side, message, shown, written) => {
  expect(contractSchema(document, operation, side, message)).toEqual(shown)
  const changed = withContractSchema(document, operation, side, b, message)
  expect(changed).toEqual(written)
  // Compares identity: the new schema must win over an older one left beside it, such as
  // variablesSchema next to argumentsSchema.
  expect(contractSchema(document, changed, side, message)).toBe(b)
})
