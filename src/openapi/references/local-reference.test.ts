import { expect, test } from 'vitest'
import { resolveLocalPointer } from './local-reference'
import { dereference, resolveReference } from './resolve-reference'

const document = {
  'a/b': 'slash',
  '~': 'tilde',
  '~1': 'escaped tilde',
  'List<Pet>': 'list',
  'My Pet': { '/pets/{id}': 'inner' },
  '100%': 'percent',
  'a%20b': 'as written',
  items: [{ name: 'first' }],
  nothing: null,
}

test.each([
  ['#/a~1b', 'slash'],
  ['#/a%2Fb', 'slash'],
  ['#/a%7E1b', 'slash'],
  ['#/~0', 'tilde'],
  ['#/%7E0', 'tilde'],
  ['#/~01', 'escaped tilde'],
  ['#/List<Pet>', 'list'],
  ['#/List%3CPet%3E', 'list'],
  ['#/My%20Pet/~1pets~1{id}', 'inner'],
  ['#/My Pet/~1pets~1%7Bid%7D', 'inner'],
  ['#/100%', 'percent'],
  ['#/100%25', 'percent'],
  ['#/a%20b', 'as written'],
  ['#/items/0/name', 'first'],
  ['#/nothing', null],
  ['#', document],
  ['#/items/1', undefined],
  ['#/items/0/name/length', undefined],
  ['#/gone/deeper', undefined],
  ['#/toString', undefined],
  ['#/%', undefined],
  ['#items', undefined],
  ['items', undefined],
  ['other.yaml#/items', undefined],
])('%s leads to %j', (reference, target) => {
  expect(resolveLocalPointer(reference, document)).toBe(target)
})

test('references to references are followed to their end, but not in a circle', () => {
  const chain = {
    a: { $ref: '#/b', summary: 'mine' },
    b: { $ref: '#/c', summary: 'between', format: 'beside' },
    c: { summary: 'theirs', name: 'end' },
    round: { $ref: '#/about' },
    about: { $ref: '#/round' },
  }
  expect(dereference(chain.a, chain)).toEqual({ summary: 'mine', format: 'beside', name: 'end' })
  expect(resolveReference('#/round', chain)).toHaveProperty('issue.code', 'SELF_REFERENCE')
})
