import { expect, test } from 'vitest'
import { realAddress } from './real-address'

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
])('%s over %s', (url, template, rest, values) => {
  const found = realAddress(url, template)
  expect(found?.values).toEqual(values)
  if (rest) expect(found!.url).toBe(`https://a.example/v1${rest}`)
})
