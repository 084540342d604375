/*
 * Small documents go through `serversOf` and `serverPath`, and the tests compare the address,
 * order and path that come out. The `address` helper wraps one url in a document for the table of
 * cases. Documents in 2.0 form pass through `wholeOf` first, since servers are read in the terms
 * of version 3.
 */
import { expect, test } from 'vitest'
import type { Server } from '../document'
import { operationsOf } from './operations'
import { serverPath, serversOf } from './servers'
import { wholeOf } from './whole-document'

const address = (url: unknown, variables?: unknown, rest: object = {}) =>
  serversOf({ servers: [{ url, variables } as Server], ...rest })[0]?.url

// A row with only two members expects the address with its unfilled variables still in braces; a
// third member of `undefined` means that the server is dropped. The default "us" stays out because
// the enum allows only "eu".
test.each([
  ['https://a.example/v1', undefined, 'https://a.example/v1'],
  ['https://{region}.a.example:{port}/{v}', { region: { default: 'eu' }, port: { default: 8443 }, v: {} }],
  ['https://a.example:{port}', { port: { default: 443, enum: ['443', '8443'] } }, 'https://a.example:443'],
  ['https://{region}.a.example', { region: { default: 'us', enum: ['eu'] } }],
  ['{scheme}://a.example/{constructor}', {}],
  ['/api/{v}', { v: { default: 2 } }, 'http://localhost:8080/api/2'],
  ['/', undefined, 'http://localhost:8080'],
  ['//a.example/v1', undefined, 'http://a.example/v1'],
  [' ', undefined, undefined],
  [{ half: 1 }, undefined, undefined],
])('the server %j with %j is %s', (url, variables, ...expected) => {
  const open = { port: '8443', region: 'eu' }
  const asWritten = String(url).replace('{port}', open.port).replace('{region}.a.example:', 'eu.a.example:')
  expect(address(url, variables)).toBe(expected.length > 0 ? expected[0] : asWritten)
})

test('a document that says where it is takes its relative servers along', () => {
  expect(address('../v1', undefined, { $self: 'https://a.example/docs/api.yaml' })).toBe(
    'https://a.example/v1',
  )
})

// `place` is set before sorting, so it still names the position in the document: 1 comes out ahead
// of 0.
test('a server whose host is known counts before one that has only its path', () => {
  const document = { servers: [{ url: '/local' }, { url: 'https://a.b/v1/' }] }
  expect(serversOf(document).map(({ url, place }) => [url, place])).toEqual([
    ['https://a.b/v1/', 1],
    ['http://localhost:8080/local', 0],
  ])
  expect(serverPath(document)).toBe('/v1')
  expect(serverPath({ servers: [{ url: '/api/v1' }] })).toBe('/api/v1')
  expect([serverPath({}), serverPath({ servers: [{ url: '{scheme}://a.b/v1' }] })]).toEqual(['', ''])
})

// `serversOf` only drops blank urls from the list that it gets, so the fallback to "/v1" has to
// come from `operationServers`.
test('an operation whose own server has no address goes where the document says', () => {
  const document = { servers: [{ url: '/v1' }], paths: { '/': { get: { servers: [{ url: '' }] } } } }
  expect(serversOf(document, operationsOf(document)[0])[0]?.url).toBe('http://localhost:8080/v1')
})

test('in 2.0 an operation only chooses among the schemes', () => {
  const document = wholeOf({
    swagger: '2.0',
    host: 'a.example',
    basePath: '/v2',
    schemes: ['https'],
    paths: { '/': { get: { schemes: ['http'] }, put: {} } },
  })
  // `get` names "http" itself, while `put` takes "https" from the document.
  const urls = operationsOf(document).map((found) => serversOf(document, found)[0]!.url)
  expect(urls).toEqual(['http://a.example/v2', 'https://a.example/v2'])
})
