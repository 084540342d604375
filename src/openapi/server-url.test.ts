/*
 * Pins that a base and a path meet in exactly one slash, and that only absolute http and ws URLs
 * split, whatever their case.
 */
import { expect, test } from 'vitest'
import { joinUrl, splitUrl } from './server-url'

test.each([
  ['https://a.b/api/', '/pets', 'https://a.b/api/pets'],
  ['https://a.b//', '//pets', 'https://a.b/pets'],
  ['https://a.b', '', 'https://a.b/'],
])('joins %s and %s', (base, path, expected) => {
  expect(joinUrl(base, path)).toBe(expected)
})

// Without a path, the split gives "/"; a line break in the fragment stays in the suffix.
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
