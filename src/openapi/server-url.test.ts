import { expect, test } from 'vitest'
import { joinUrl, resolveServerUrl, serverBasePath, splitUrl } from './server-url'

test('server variables come from the caller, then from their defaults', () => {
  const url = 'https://{region}.example.com/{v}'
  expect(resolveServerUrl({ url, variables: { v: { default: '1' } } }, { region: 'e$&u' })).toBe(
    'https://e$&u.example.com/1',
  )
  expect(() => resolveServerUrl({ url, variables: { v: {} } }, { region: 'eu' })).toThrow(
    'Server variable v needs a default value.',
  )
  expect(() => resolveServerUrl({ url: '/{constructor}' })).toThrow('needs a default value')
  expect(() =>
    resolveServerUrl({ url: '/{v}', variables: { v: { default: '3', enum: ['1', '2'] } } }),
  ).toThrow('Invalid value for server variable v.')
})

test.each([
  ['https://a.b/api/', '/pets', 'https://a.b/api/pets'],
  ['https://a.b//', '//pets', 'https://a.b/pets'],
  ['https://a.b', '', 'https://a.b/'],
])('joins %s and %s', (base, path, expected) => {
  expect(joinUrl(base, path)).toBe(expected)
})

test.each([
  ['HTTPS://a.b:8080?q=1#x', { origin: 'HTTPS://a.b:8080', path: '/', suffix: '?q=1#x' }],
  ['wss://a.b/socket', { origin: 'wss://a.b', path: '/socket', suffix: '' }],
  ['http://a.b/x#y\nz', { origin: 'http://a.b', path: '/x', suffix: '#y\nz' }],
  ['{{baseUrl}}/pets', undefined],
  ['/pets', undefined],
  ['ftp://a.b/', undefined],
])('splits %s', (url, expected) => {
  expect(splitUrl(url)).toEqual(expected)
})

test.each([
  ['/v1', [{ url: '/local' }, { url: 'https://a.b/v1/' }, { url: 'https://a.b/v2' }]],
  [
    '/3/x',
    [{ url: 'https://{region}.a.b/{v}/x', variables: { region: { default: 'eu' }, v: { default: '3' } } }],
  ],
  ['', [{ url: 'https://a.b/' }]],
  ['', [{ url: '{scheme}://a.b/v1' }]],
  ['', 'none'],
])('the base path is %s', (expected, servers) => {
  expect(serverBasePath({ servers })).toBe(expected)
})

test('a 2.0 document names its base path itself', () => {
  expect(serverBasePath({ swagger: '2.0', host: 'a.example', basePath: '/v2' })).toBe('/v2')
})
