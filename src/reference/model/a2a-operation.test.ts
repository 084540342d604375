/*
 * Checks how an A2A operation turns into a plain HTTP request and which settings are refused. A
 * helper runs the conversion and reads the new operation back out of the returned document, so
 * that the tables compare only the parts that matter. The last table calls the REST mapping
 * directly, without an operation around it.
 */
import { expect, test } from 'vitest'
import type { Operation } from '../../openapi/document'
import { mapA2aRestRequest } from '../../request/model/a2a-http'
import { a2aOperationToHttp } from './a2a-operation'

const endpoint = 'https://a.example/a2a/'
/**
 * Looks the operation up by the returned path and method, so a result whose document and path
 * disagree gives no parameters and no body.
 */
const http = (operation: Operation, serverUrl?: string) => {
  const callable = a2aOperationToHttp(
    { openapi: '3.2.0' },
    { raw: operation, path: '/agent', method: 'post' },
    serverUrl,
  )
  const sent = callable.document.paths?.[callable.path]?.[callable.method] as Operation
  const parameters = Object.fromEntries((sent?.parameters ?? []).map(({ name, example }) => [name, example]))
  return { ...callable, sent, parameters, body: sent?.requestBody?.content?.['application/json']?.example }
}

test('an A2A operation becomes plain HTTP that needs no other part of the document', () => {
  // Without an endpoint of its own the operation uses its path. "/agent" starts with a slash, so
  // it replaces the "/v1/" of the server URL and only the origin is left.
  const { path, method, serverUrl, parameters, body, sent } = http(
    {
      summary: 'Ask',
      'x-a2a': {},
      parameters: [
        { name: 'accept', in: 'header' },
        { name: 'X-Id', in: 'header' },
      ],
    },
    'https://a.example/v1/',
  )
  expect([path, method, serverUrl]).toEqual(['/agent', 'post', 'https://a.example'])
  // The lower-case "accept" gives way to the generated header; "X-Id" stays, with no example.
  expect(parameters).toEqual({
    'X-Id': undefined,
    'Content-Type': 'application/json',
    'A2A-Version': '1.0',
    Accept: 'application/json',
  })
  expect(body).toMatchObject({
    jsonrpc: '2.0',
    method: 'SendMessage',
    params: { message: { role: 'ROLE_USER' } },
  })
  expect(sent).toMatchObject({ summary: 'Ask', 'x-protocol': 'http' })
  expect(sent).not.toHaveProperty('x-a2a')
})

// In the GetTask row the JSON-RPC envelope is taken off, the id "t 1" is escaped into the path and
// historyLength becomes a query parameter, which leaves no body.
test.each<[Operation, object]>([
  [
    { 'x-a2a': { endpoint, version: 0.3, method: 'message/stream' } },
    {
      method: 'post',
      parameters: { Accept: 'text/event-stream', 'A2A-Version': '0.3' },
      body: { params: { message: { kind: 'message' } } },
    },
  ],
  [
    {
      'x-a2a': {
        endpoint,
        binding: 'HTTP+JSON',
        method: 'GetTask',
        example: { jsonrpc: '2.0', params: { id: 't 1', historyLength: 5 } },
      },
    },
    { method: 'get', path: '/a2a/tasks/t%201', parameters: { historyLength: '5' }, body: undefined },
  ],
  [
    { 'x-a2a': { endpoint, binding: 'HTTP+JSON', example: { tenant: 'team-1' } } },
    { path: '/a2a/team-1/message:send', body: { tenant: 'team-1' } },
  ],
  [{ summary: 'No agent' }, { path: '/agent', method: 'post', document: { openapi: '3.2.0' } }],
])('%j is called as %j', (operation, expected) => {
  expect(http(operation)).toMatchObject(expected)
})

test.each<[object, string]>([
  [{ endpoint, binding: 'GRPC' }, 'Use the native gRPC example for this binding.'],
  [{ endpoint, binding: 'HTTP+JSON', version: '0.3' }, 'REST requires A2A 1.0.'],
  [{ endpoint, version: '2' }, 'Unsupported A2A version'],
  [{ endpoint: 'ftp://a.example' }, 'Invalid A2A endpoint'],
  [{ endpoint: 'https://me@a.example' }, 'Use an HTTP(S) endpoint without embedded credentials.'],
])('%j can not be called over HTTP', (config, message) => {
  // The call stands in a function so that toThrow can catch it; a text matches as part of the
  // message.
  expect(() => http({ 'x-a2a': config })).toThrow(message)
})

// "toString" is a name that objects inherit, and it must not pass for a known method.
test.each<[string, object, string]>([
  ['ListTasks', { status: {} }, 'Invalid query parameter: status'],
  ['CancelTask', { id: ' ' }, 'A2A CancelTask requires id.'],
  ['toString', {}, 'Unsupported A2A REST method.'],
])('%s with %j is no request', (method, request, message) => {
  expect(() => mapA2aRestRequest(endpoint, request, { binding: 'HTTP+JSON', method })).toThrow(message)
})
