import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import { operationForOthers } from './operation-for-others'

const kept = new Map([
  ['swordfish', 'word'],
  ['4711', 'number'],
])
const query = 'query ($p: String!, $q: Secret) { login(pw: $p, as: $q, pin: $r) { id } }'

test.each<[protocol: string, typed: JsonObject, shared: JsonObject]>([
  [
    'websocket',
    { url: 'wss://a.test/live/k2Nb7mWq4RjT?room=7' },
    { url: 'wss://a.test/live/{{secret}}?room=7' },
  ],
  [
    'websocket',
    { messages: [{ type: 'text', body: 'AUTH swordfish' }] },
    { messages: [{ type: 'text', body: 'AUTH {{word}}' }] },
  ],
  [
    'websocket',
    { messages: [{ body: '{"pin": 1234, "to": 4711, "as": {{user}}, "for": "no swordfishes"}' }] },
    {
      messages: [
        {
          body: '{\n  "pin": {{pin}},\n  "to": {{number}},\n  "as": {{user}},\n  "for": "no swordfishes"\n}',
        },
      ],
    },
  ],
  // One that is still being written.
  [
    'websocket',
    { messages: [{ body: '{"password": "tulip garden", "to"' }] },
    { messages: [{ body: '{"password": "{{password}}", "to"' }] },
  ],
  ['websocket', { messages: [{ body: '{"pin": {{pin}}}' }] }, { messages: [{ body: '{"pin": {{pin}}}' }] }],
  [
    'graphql',
    { query, variables: { p: 'hello', q: 'there', r: 1234 } },
    { query, variables: { p: '{{pw}}', q: '{{Secret}}', r: '{{pin}}' } },
  ],
  ['mcp', { arguments: { pin: 1234, count: 1234 } }, { arguments: { pin: '{{pin}}', count: 1234 } }],
  [
    'mcp',
    {
      args: ['-p', 'swordfish', '--format', '{{.Name}}', 'k2Nb7mWq4RjT'],
      arguments: { text: 'It is swordfish.' },
    },
    { args: ['-p', '<word>', '--format', '{{.Name}}', '<secret>'], arguments: { text: 'It is {{word}}.' } },
  ],
  // Whoever starts the program has to know which settings it takes, and those that are no secret.
  [
    'mcp',
    {
      env: {
        LOG: 'all',
        REGION: 'eu-west-1',
        SERVER: 'https://a.test:8080/v1/pets?page=2',
        API_TOKEN: 'tulip',
        DATABASE_URL: 'postgres://shop:tulip@db.test/shop',
        CACHE: 'redis://:tulip@cache.test:6379',
        SIGNED: 'https://a.test/?sig=k2Nb7mWq4RjT',
        HOOK: 'https://a.test/hooks/k2Nb7mWq4RjT',
        CONNECTION: 'Server=db;Uid=shop;Pwd=tulip77x',
        OPTIONS: '{"password": "tulip"}',
        SHOP: 'k2Nb7mWq4RjT',
        GREETING: 'swordfish',
      },
    },
    {
      env: {
        LOG: 'all',
        REGION: 'eu-west-1',
        SERVER: 'https://a.test:8080/v1/pets?page=2',
        API_TOKEN: '',
        DATABASE_URL: '',
        CACHE: '',
        SIGNED: '',
        HOOK: '',
        CONNECTION: '',
        OPTIONS: '',
        SHOP: '',
        GREETING: '',
      },
    },
  ],
  ['mcp', { env: ['API_TOKEN=tulip'] }, { env: {} }],
])('of %s, %j is shared as %j', (protocol, typed, shared) => {
  const key = `x-${protocol}`
  expect(operationForOthers({ [key]: typed }, { kept })).toEqual({ [key]: shared })
})

test('what one place tells to be secret stands nowhere else in the operation', () => {
  const secrets = new Map([['k2Nb7mWq4RjT', 'apiKey']])
  const operation = { description: 'Try it with k2Nb7mWq4RjT.', 'x-sse': { url: 'https://a.test' } }
  expect(operationForOthers(operation, { secrets }).description).toBe('Try it with {{apiKey}}.')
})

test('no secret takes the name of a variable that holds something else', () => {
  const given = new Map<string, string>()
  const operation = { 'x-mcp': { arguments: { pin: 1234 } } }
  const shared = operationForOthers(operation, { given, isTaken: (name) => name === 'pin' })
  expect([shared, ...given]).toEqual([{ 'x-mcp': { arguments: { pin: '{{pin_2}}' } } }, ['1234', 'pin_2']])
})
