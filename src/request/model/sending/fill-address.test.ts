/*
 * Runs fillAddress over a fixed table of variables and compares whole addresses. The cases differ
 * in where a variable stands, since server, path, query and fragment each treat the same value
 * differently. A name that the table lacks keeps its braces.
 */
import { expect, test } from 'vitest'
import { fillAddress } from './fill-address'

const values: Record<string, string> = {
  server: 'https://a.example/v1',
  host: 'a.example',
  id: '7',
  way: 'a/b',
  odd: 'salt & pepper?',
  place: '{id}',
  pairs: 'a=1&b=2',
  empty: '',
  dots: '..',
}
const fill = (url: string) =>
  fillAddress(
    url,
    (name) => values[name],
    (key, { name } = {}) => `${key} ${name}`,
  )

// "a=1&b=2" stays as pairs only where it stands alone between "?" or "&" marks; after "where=" it
// is one value and its "=" and "&" are encoded.
test.each([
  ['{{server}}/pets/{{id}}', 'https://a.example/v1/pets/7'],
  ['https://{{host}}/{{way}}/{{place}}', 'https://a.example/a/b/{id}'],
  ['{{server}}/{{odd}}', 'https://a.example/v1/salt & pepper%3F'],
  ['{{server}}/x?q={{odd}}&r=x{{way}}', 'https://a.example/v1/x?q=salt%20%26%20pepper%3F&r=xa%2Fb'],
  ['{{server}}/x?{{pairs}}&c=3#{{odd}}', 'https://a.example/v1/x?a=1&b=2&c=3#salt & pepper?'],
  ['{{server}}/x?where={{pairs}}', 'https://a.example/v1/x?where=a%3D1%26b%3D2'],
  ['{{server}}/x?{{odd}}', 'https://a.example/v1/x?salt%20%26%20pepper%3F'],
  ['{{server}}/x{{empty}}?q={{empty}}', 'https://a.example/v1/x?q='],
  ['{{server}}/{{gone}}?q={{gone}}', 'https://a.example/v1/{{gone}}?q={{gone}}'],
])('%s leads to %s', (typed, filled) => {
  expect(fill(typed)).toBe(filled)
})

// An empty value is refused only as a whole path segment: "/x{{empty}}" in the table above passes,
// because "x" is left.
test('a piece of the path is never missing without a word', () => {
  for (const url of [
    '{{server}}/users/{{empty}}',
    '{{server}}/users/{{empty}}/x?a',
    'https://{{host}}/{{empty}}',
  ])
    expect(() => fill(url)).toThrow('debug.errors.enterPath empty')
  expect(() => fill('{{server}}/users/{{dots}}')).toThrow('debug.errors.enterPath dots')
})
