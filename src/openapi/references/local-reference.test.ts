/*
 * Pointers, names and addresses are looked up in documents held in memory, first one step at a
 * time and then along chains of references. The table covers escaping and percent-encoding; the
 * later tests cover merging by version, circles, and schemas that name themselves.
 */
import { expect, test } from 'vitest'
import { resolveLocalPointer } from './local-reference'
import { dereference, dereferencePath, resolveReference } from './resolve-reference'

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

// A key is tried as written before it is decoded, so "a%20b" finds the member of exactly that
// name. "~01" has to give "~1": undoing "~0" before "~1" would make it "/". Inherited members such
// as `toString` are not found.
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
  // `toBe` keeps a member that is null apart from one that is missing, and demands the document
  // itself for "#".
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
  // The nearest reference wins: "mine" beats "between", which beats "theirs", while `format` and
  // `name` come through from further along.
  expect(dereference(chain.a, chain)).toEqual({ summary: 'mine', format: 'beside', name: 'end' })
  expect(dereference(chain.a, chain)).toBe(dereference(chain.a, chain))
  // No list of visited references is kept; the circle ends when `maxHops` is used up.
  expect(resolveReference('#/round', chain)).toHaveProperty('issue.code', 'SELF_REFERENCE')
})

test('what stands beside a reference counts since 3.1, but for a path always', () => {
  const short = { $ref: '#/text', maxLength: 3, properties: { b: {} }, required: ['b'] }
  const text = { maxLength: 9, properties: { a: {} }, required: ['a'] }
  const read = (openapi: string) => dereference(short, { openapi, text })
  expect(read('3.0.3')).toBe(text)
  // `maxLength` 3 replaces 9, but `properties` and `required` are combined.
  expect(read('3.1.0')).toEqual({ maxLength: 3, properties: { a: {}, b: {} }, required: ['a', 'b'] })
  const item = { $ref: '#/text', maxLength: 3 }
  expect(dereferencePath(item, { openapi: '3.0.3', text })).toEqual({ ...text, maxLength: 3 })
})

test('schemas are found by the names and addresses that they give themselves', () => {
  const document = {
    openapi: '3.2.0',
    $self: 'https://example.com/api.yaml',
    components: {
      schemas: {
        Pet: {
          $id: 'https://example.com/schemas/pet',
          $defs: { Name: { $anchor: 'name', type: 'string' } },
          example: { $anchor: 'no-name' },
        },
        Owner: { $dynamicAnchor: 'owner' },
      },
    },
  }
  const { Pet, Owner } = document.components.schemas
  // A reference is tried from each address in the document in turn. "pet#name" would lead nowhere
  // beside "api.yaml", yet "pet#/$defs/Name" works from the address of `Pet` itself. "#no-name"
  // fails because its anchor stands in an example.
  const cases: [string, unknown][] = [
    ['#owner', Owner],
    ['#name', Pet.$defs.Name],
    ['#/$defs/Name', Pet.$defs.Name],
    ['https://example.com/schemas/pet', Pet],
    ['schemas/pet#name', Pet.$defs.Name],
    ['pet#/$defs/Name', Pet.$defs.Name],
    ['api.yaml#/components/schemas/Owner', Owner],
    ['#no-name', undefined],
    ['other.yaml#/components/schemas/Owner', undefined],
  ]
  for (const [reference, target] of cases) {
    expect(resolveLocalPointer(reference, document), reference).toBe(target)
  }
})
