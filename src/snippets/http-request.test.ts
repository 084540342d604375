/*
 * Pins the exact URL and headers that buildHttpRequest makes out of parameter styles, places and
 * credentials. The helper builds a GET around one parameter called "ids", and a row names just
 * what differs from that. Query rows still show "{ids}" in the path, because a query parameter
 * does not fill a path template.
 */
import { expect, test } from 'vitest'
import { buildHttpRequest } from './http-request'
import type { SnippetParameter, SnippetRequest } from './request'

const get = (parameter: Partial<SnippetParameter> = {}, rest: Partial<SnippetRequest> = {}) => {
  const parameters = [{ name: 'ids', in: 'query', ...parameter }]
  // buildHttpRequest takes header parameters from request.headers, not from request.parameters, so
  // they have to be given here as well.
  const headers = parameters.filter((each) => each.in === 'header')
  return buildHttpRequest({
    method: 'GET',
    baseUrl: 'http://a.b/',
    path: '/p/{ids}',
    parameters,
    headers,
    security: [],
    ...rest,
  })
}
const filter = { status: 'sold', tags: ['a'] }

// A lone surrogate makes encodeURIComponent throw, so it has to become U+FFFD, which is %EF%BF%BD
// in UTF-8. The JSON text does not start like "name=", so it is encoded whole, as one value.
test.each<[Partial<SnippetParameter>, string]>([
  [{ value: [1, 2] }, '?ids=1&ids=2'],
  [{ value: [1, 2], explode: false }, '?ids=1,2'],
  [{ value: [1, 2], style: 'spaceDelimited' }, '?ids=1%202'],
  [{ value: [1, 2], style: 'pipeDelimited' }, '?ids=1%7C2'],
  [{ value: filter, style: 'deepObject' }, '?ids%5Bstatus%5D=sold&ids%5Btags%5D%5B0%5D=a'],
  [{ value: { x: 1, y: 2 } }, '?x=1&y=2'],
  [{ value: { x: 1, y: 2 }, explode: false }, '?ids=x,1,y,2'],
  [{ value: 'a b&c' }, '?ids=a%20b%26c'],
  [{ value: 'a b&c', allowReserved: true }, '?ids=a%20b%26c'],
  [{ value: '\ud800' }, '?ids=%EF%BF%BD'],
  [{ in: 'querystring', value: { id: 1, tags: ['a', 'b'] } }, '?id=1&tags=a&tags=b'],
  [{ in: 'querystring', value: '{"id":1}' }, '?%7B%22id%22%3A1%7D'],
  [{ value: null }, ''],
])('the query of %j is %s', (parameter, query) => {
  expect(get(parameter).url).toBe(`http://a.b/p/{ids}${query}`)
})

test.each<[Partial<SnippetParameter>, string]>([
  [{ value: [3, 4] }, '3,4'],
  [{ value: [3, 4], style: 'label' }, '.3,4'],
  [{ value: [3, 4], style: 'label', explode: true }, '.3.4'],
  [{ value: 5, style: 'matrix' }, ';ids=5'],
  [{ value: { x: 1 }, style: 'matrix', explode: true }, ';x=1'],
  [{ value: { x: 1 }, explode: true }, 'x=1'],
  [{ value: '{ids}/..' }, '%7Bids%7D%2F..'],
  [{ value: null }, '{ids}'],
  [{ value: '' }, '{ids}'],
])('the path of %j is %s', (parameter, path) => {
  expect(get({ in: 'path', ...parameter }).url).toBe(`http://a.b/p/${path}`)
})

test('what tells operations of one path apart is not sent, their query is', () => {
  // The cut at "#" comes before the query is added; the other way round "?ids=1" would go with it.
  expect(get({ value: 1 }, { path: '/p#list' }).url).toBe('http://a.b/p?ids=1')
})

test('headers stay on their line, cookies are encoded once', () => {
  expect(get({ in: 'header', value: 'a\r\nHost: evil' }).headers).toEqual([['ids', 'a Host: evil']])
  expect(get({ in: 'cookie', value: 'a b' }).headers).toEqual([['Cookie', 'ids=a%20b']])
})

test('credentials go where their scheme says', () => {
  const scheme = { name: 's', value: '{{s}}' }
  // The path is a full URL, so the base URL is dropped, and its "?" makes the key follow after
  // "&". Digest has no entry among the authorization words and adds no header.
  const { url, headers } = get(undefined, {
    path: 'https://c.d/x?y=1',
    security: [
      { ...scheme, type: 'apiKey', in: 'query' },
      { ...scheme, type: 'apiKey', in: 'cookie', paramName: 'sid' },
      { ...scheme, type: 'apiKey', in: 'header', paramName: 'X-Key' },
      { ...scheme, type: 'http', scheme: 'bearer' },
      { ...scheme, type: 'http', scheme: 'digest' },
      { ...scheme, type: 'oauth2' },
    ],
  })
  expect(url).toBe('https://c.d/x?y=1&s={{s}}')
  expect(headers).toEqual([
    ['X-Key', '{{s}}'],
    ['Authorization', 'Bearer {{s}}'],
    ['Authorization', 'Bearer {{s}}'],
    ['Cookie', 'sid={{s}}'],
  ])
})
