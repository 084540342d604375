import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { parseYaml } from '../../openapi/parse-spec'
import { serversOf } from '../../openapi/reading/servers'
import {
  isValidBaseUrl,
  joinBaseUrl,
  rebaseRequestUrl,
  relativeRequestPath,
  resolveRequestUrl,
  typedBaseUrl,
} from './request-url'
import { serverRows } from './server-rows'

const refusal = 'Enter an HTTP or HTTPS base URL without credentials, query, or fragment.'

test.each([
  ['/pets', 'https://a.example/v1/', undefined, 'https://a.example/v1/pets'],
  ['{{baseUrl}}pets', 'https://a.example/v1/', undefined, 'https://a.example/v1/pets'],
  [
    '{{baseUrl}}/a?next={{baseUrl}}/b',
    'http://a.example',
    undefined,
    'http://a.example/a?next=http://a.example/b',
  ],
  [
    'https://p.example/v1/users?x=1#top',
    'https://n.example',
    'https://p.example/v1',
    'https://n.example/users?x=1#top',
  ],
  ['https://p.example/v1/users', 'https://n.example', 'https://p.example/v2', 'https://n.example/v1/users'],
  ['https://p.example/v1', 'https://n.example/$&', 'https://p.example/v1/', 'https://n.example/$&/'],
  ['users', 'https://n.example', undefined, 'https://n.example/'],
])('%s on %s (before on %s)', (target, base, previousBase, expected) => {
  expect(joinBaseUrl(target, base, previousBase)).toBe(expected)
})

test.each([
  'https://a.example?x=1',
  'https://a.example/#top',
  'https://a.example/?',
  'https://me:secret@a.example',
  'ftp://a.example',
])('%s is no base URL', (base) => {
  expect(() => joinBaseUrl('/pets', base)).toThrow(refusal)
  expect(isValidBaseUrl(base)).toBe(false)
})

test.each([
  ['localhost:3000', 'http://localhost:3000'],
  ['//a.example/v1/', 'http://a.example/v1'],
  ['http:/a.example', 'http://a.example'],
  [' HTTPS://a.example:1/ ', 'HTTPS://a.example:1'],
  ['', undefined],
])('%s typed as a base URL', (text, url) => {
  expect(typedBaseUrl(text)).toBe(url)
})

test.each(['/v1', 'ftp://a.example', 'http://', 'a b'])('%s is refused as a base URL', (text) => {
  expect(() => typedBaseUrl(text)).toThrow('is no base URL')
})

test('no base URL at all may be kept, but not used', () => {
  expect(isValidBaseUrl('  ')).toBe(true)
  expect(() => joinBaseUrl('/pets', '')).toThrow()
})

test.each([
  [
    'http',
    'http://a.example/api/pets?x=1',
    'https://b.example/v2',
    'http://a.example/api',
    'https://b.example/v2/pets?x=1',
  ],
  [
    'websocket',
    'ws://a.example/api/live',
    'https://b.example',
    'http://a.example/api',
    'wss://b.example/live',
  ],
  ['http', 'http://a.example/v3/pets', 'https://b.example', '/v3', 'https://b.example/v3/pets'],
  ['http', '', 'https://b.example', undefined, 'https://b.example/'],
  ['http', '{{host}}/pets?x=1', 'https://b.example', undefined, '{{host}}/pets?x=1'],
] as const)('%s %s moves to %s', (protocol, url, newBase, previousBase, expected) => {
  expect(rebaseRequestUrl(protocol, url, newBase, previousBase)).toBe(expected)
})

test.each([
  ['http://a.example/api/pets?x=1', 'http://a.example/api/', '/pets?x=1'],
  ['http://a.example/api', 'http://a.example/api', '/'],
  ['http://a.example/apis', 'http://a.example/api', 'http://a.example/apis'],
  ['http://a.example?x=1', 'http://a.example', '/?x=1'],
  ['ws://a.example/api/live', 'http://a.example/api', '/live'],
  ['ws://a.example/api/live', 'https://a.example/api', 'ws://a.example/api/live'],
  ['{{baseUrl}}/pets', 'https://a.example', '{{baseUrl}}/pets'],
  ['https://a.example/pets', undefined, 'https://a.example/pets'],
])('%s seen from %s', (url, base, expected) => {
  expect(relativeRequestPath(url, base)).toBe(expected)
})

test.each([
  ['?q=1', 'http', 'https://a.example/v1/?q=1'],
  ['pets', 'http', 'https://a.example/v1/pets'],
  ['  /pets', 'sse', 'https://a.example/v1/pets'],
  [undefined, 'http', 'https://a.example/v1/'],
  ['{{baseUrl}}/live', 'websocket', 'wss://a.example/v1/live'],
  [' HTTP://b.example/x ', 'http', 'HTTP://b.example/x'],
  ['localhost:50051', 'grpc', 'localhost:50051'],
  ['localhost:3000/pets', 'http', 'http://localhost:3000/pets'],
  ['api.example.com/v1', 'http', 'https://api.example.com/v1'],
  ['127.0.0.1:80?x=1', 'websocket', 'ws://127.0.0.1:80?x=1'],
  ['pets:adopt/1', 'http', 'https://a.example/v1/pets:adopt/1'],
] as const)('%s typed into the request bar (%s)', (text, protocol, expected) => {
  expect(resolveRequestUrl(text, 'https://a.example/v1', protocol)).toBe(expected)
})

test.each([
  ['{{api-url}}/pets', '{{api-url}}/pets'],
  [' {{ host }}:80/pets', '{{ host }}:80/pets'],
  ['{{later}}/pets', '{{later}}/pets'],
  ['{{version}}/pets', 'https://a.example/v1/{{version}}/pets'],
  ['{{baseUrl}}/pets', 'https://a.example/v1/pets'],
  ['/{{api-url}}', 'https://a.example/v1/{{api-url}}'],
])('%s begins with a server only where its variable is one', (text, expected) => {
  const values: Record<string, string> = { 'api-url': 'https://b.example', host: 'c.example', version: 'v2' }
  expect(resolveRequestUrl(text, 'https://a.example/v1', 'http', (name) => values[name])).toBe(expected)
})

test("a document's servers keep their places when one of them can't be filled in", () => {
  const document = parseYaml(`
servers:
  - url: https://{region}.example/{version}
    description: Main
    variables: { region: { default: eu }, version: { default: v1 } }
  - url: https://{host}/
    variables: { host: { enum: [a] } }
  - url: http://localhost
`) as OpenApiDocument
  expect(serverRows(serversOf(document), 'doc-server-')).toEqual([
    { id: 'doc-server-0', name: 'Main', url: 'https://eu.example/v1' },
    { id: 'doc-server-2', name: 'Server 3', url: 'http://localhost' },
  ])
})
