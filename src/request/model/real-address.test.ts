import { expect, test } from 'vitest'
import { coversPlaces, realAddress } from './real-address'

test.each([
  [
    'https://a.example/v1/images/AbC123?ids=1',
    '/images/{file_key}',
    '/images/{file_key}?ids=1',
    { file_key: 'AbC123' },
  ],
  ['https://a.example/v1/a/x%2Fy/b/7', '/a/{id}/b/{n}', '/a/{id}/b/{n}', { id: 'x/y', n: '7' }],
  ['https://a.example/v1/a/{id}/b/7', '/a/{id}/b/{n}', '/a/{id}/b/{n}', { n: '7' }],
  [
    'https://a.example/v1/r/me.tar.gz',
    '/r/{name}.{type}',
    '/r/{name}.{type}',
    { name: 'me', type: 'tar.gz' },
  ],
  ['https://a.example/v1/a/{id}/b/{n}', '/a/{id}/b/{n}', undefined, undefined],
  ['https://a.example/v1/pets/7', '/images/{file_key}', undefined, undefined],
  ['https://a.example/v1/images/', '/images/{file_key}', undefined, undefined],
  ['https://a.example/v1/pets', '/pets', undefined, undefined],
  ['{{api}}/pets/7', '/pets/{id}', undefined, { id: '7' }],
  ['https://a.example/v1/pets/{id}.json', '/pets/{id}', undefined, undefined],
  ['https://a.example/v1/pets/x{id}', '/pets/{id}', undefined, undefined],
  ['https://a.example/v1/pets/{id', '/pets/{id}', undefined, undefined],
  ['https://a.example/v1/pets/{{id}', '/pets/{id}', undefined, undefined],
  ['https://a.example/v1/pets/{{id}}.json', '/pets/{id}', '/pets/{id}', { id: '{{id}}.json' }],
  ['https://a.example/v1/{id}/photo', '/{id}', undefined, undefined],
  ['https://a.example/v1/7/photo', '/{id}', undefined, undefined],
  ['https://a.example/v1/7', '/{id}', '/{id}', { id: '7' }],
  ['https://b.example/7', '/{id}', undefined, { id: '7' }],
  ['https://a.example/v1/{kind}/pets/7', '/pets/{id}', undefined, undefined],
  ['https://a.example/v1/pets/1,2', '/pets/{id}', undefined, undefined],
])('%s over %s', (url, template, rest, values) => {
  const found = realAddress(url, template, 'https://a.example/v1')
  expect(found?.values).toEqual(values)
  if (rest) expect(found!.url).toBe(`https://a.example/v1${rest}`)
})

test.each([
  ['/pets/7/photo', true],
  ['/pets/7.json?a={b}', true],
  ['/animals/7', true],
  ['/pets', false],
  ['/pets/', false],
  ['/pets/{id', false],
])('%s in place of /pets/{id}', (path, isCovered) => {
  const server = 'https://a.example/v1'
  expect(coversPlaces(server + path, '/pets/{id}', server)).toBe(isCovered)
})
