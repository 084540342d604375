import { expect, test } from 'vitest'
import {
  A2A_METHODS,
  a2aConfigFromBody,
  bodyForA2AMethod,
  DefaultA2AConfig,
  defaultA2ARequestBody,
  sentA2AMethod,
  validateA2ARequest,
} from './a2a'

const message = (body: unknown) => (body as { params: { message: object } }).params.message

test('new messages speak the language of their version', () => {
  const body = defaultA2ARequestBody()
  expect(body).toMatchObject({ jsonrpc: '2.0', method: 'SendMessage' })
  expect(message(body)).toMatchObject({ role: 'ROLE_USER', parts: [{ text: 'Hello' }] })
  // As YAML reads it when it has no quotes.
  expect(message(defaultA2ARequestBody({ version: 0.3, method: 'message/stream' }))).toMatchObject({
    kind: 'message',
    role: 'user',
    parts: [{ kind: 'text', text: 'Hello' }],
  })
  expect(defaultA2ARequestBody({ binding: 'HTTP+JSON', method: 'GetTask' })).toEqual({ id: '' })
  expect(defaultA2ARequestBody().id).not.toBe(body.id)
})

test('every template may be sent as it is', () => {
  const streaming = Object.entries(A2A_METHODS).flatMap(([version, methods]) =>
    [undefined, 'HTTP+JSON', 'GRPC'].flatMap((binding) =>
      methods.filter((method) => {
        const config = { version, binding, method }
        return (
          (version === '1.0' || !binding) &&
          validateA2ARequest(defaultA2ARequestBody(config), config).streaming
        )
      }),
    ),
  )
  expect(new Set(streaming)).toEqual(
    new Set(['SendStreamingMessage', 'SubscribeToTask', 'message/stream', 'tasks/resubscribe']),
  )
})

const enveloped = { jsonrpc: '2.0', id: 1, method: 'GetTask', params: { id: 'a' } }
test.each([
  [
    { version: '0.3', binding: 'GRPC' },
    enveloped,
    'A2A 0.3 supports JSON-RPC here. Select A2A 1.0 for REST/gRPC.',
  ],
  [{ version: '2' }, enveloped, 'Unsupported A2A version: 2'],
  [{ binding: 'SOAP' }, enveloped, 'Unknown A2A binding.'],
  [{}, { ...enveloped, method: 'tasks/get' }, 'Unknown A2A 1.0 method: tasks/get'],
  [{}, { ...enveloped, id: null }, 'A2A requires a JSON-RPC 2.0 object with an id and object params.'],
  [
    { binding: 'GRPC', method: 'GetTask' },
    enveloped,
    'REST/gRPC requires a request object, without a JSON-RPC envelope. Generate a request body template when switching bindings.',
  ],
  [{ binding: 'GRPC', method: 'tasks/get' }, {}, 'Unknown A2A method: tasks/get'],
])('%j refuses a body', (config, body, reason) => {
  expect(() => validateA2ARequest(body, config)).toThrow(reason)
})

test('only a body that may be sent changes the stored method and example', () => {
  const config = { method: 'SendMessage', example: 'old' }
  const endpoint = 'http://a.example'
  expect(a2aConfigFromBody(config, endpoint, '{')).toEqual({ ...config, endpoint })
  expect(a2aConfigFromBody(config, endpoint, JSON.stringify(enveloped))).toEqual({
    endpoint,
    method: 'GetTask',
    example: enveloped,
  })
})

test.each([
  [DefaultA2AConfig.endpoint, DefaultA2AConfig.agentCardUrl],
  ['https://ana:secret@agent.test/rpc', 'https://agent.test/.well-known/agent-card.json'],
  ['{{baseUrl}}/rpc', undefined],
])('nobody is told of a card at the address that a request began with: %s', (endpoint, agentCardUrl) => {
  expect(a2aConfigFromBody(DefaultA2AConfig, endpoint, '').agentCardUrl).toBe(agentCardUrl)
  const mine = { ...DefaultA2AConfig, agentCardUrl: 'https://cards.test/a' }
  expect(a2aConfigFromBody(mine, endpoint, '').agentCardUrl).toBe(mine.agentCardUrl)
})

test('the method that is chosen is the one that goes out', () => {
  const before = { method: 'SendMessage' }
  const chosen = { method: 'GetTask' }
  const template = JSON.stringify(defaultA2ARequestBody(before), null, 2)
  expect(JSON.parse(bodyForA2AMethod(before, chosen, template))).toMatchObject({
    method: 'GetTask',
    params: { id: '' },
  })
  const mine = '{"jsonrpc": "2.0", "id": 1, "method": "SendMessage", "params": {"mine": {{n}}}}'.replace(
    '{{n}}',
    '12345678901234567890',
  )
  expect(bodyForA2AMethod(before, chosen, mine)).toBe(mine.replace('SendMessage', 'GetTask'))
  expect(sentA2AMethod(chosen, mine)).toBe('SendMessage')
  expect(sentA2AMethod({ ...chosen, binding: 'HTTP+JSON' }, mine)).toBe('GetTask')
})
