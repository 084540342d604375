/*
 * Checks what is read from a document where it leaves a choice: the body type that counts, the
 * ways to sign in, and the values that a schema allows. Small inputs go through `bodyTypes`,
 * `signInWays` and `allowedValues`, and the order of the results is compared as well as their
 * content.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument, Operation } from '../document'
import { allowedValues } from './allowed-values'
import { bodyTypes } from './body-types'
import { isOpen, signInWays } from './sign-in'

// A number is the place of the expected winner among the given types: 2 picks
// "Application/JSON;charset=utf-8", which goes before "application/vnd.pets+json". Without any
// JSON the first one stays first.
test.each([
  ['text/plain application/json', 'application/json text/plain'],
  ['application/xml application/vnd.pets+json Application/JSON;charset=utf-8', 2],
  ['multipart/form-data application/x-www-form-urlencoded', 0],
  ['application/x-ndjson application/problem+json', 1],
])('of the bodies %s the first that counts is %s', (types, expected) => {
  const names = types.split(' ')
  const [first, ...rest] = bodyTypes(Object.fromEntries(names.map((type) => [type, {}])))
  expect(first).toBe(typeof expected === 'number' ? names[expected] : expected.split(' ')[0])
  // Sorting may move the types, but must neither lose one nor change its spelling.
  expect([first, ...rest].toSorted()).toEqual(names.toSorted())
})

const schemes = {
  key: { type: 'apiKey', in: 'header', name: 'X-Key' },
  code: { type: 'apiKey', in: 'query', name: 'code' },
  cookie: { type: 'apiKey', in: 'cookie', name: 'sid' },
  token: { $ref: '#/components/securitySchemes/bearer' },
  bearer: { type: 'http', scheme: 'bearer' },
  card: { type: 'mutualTLS' },
}

// A plus sign joins the schemes of one way, a bar separates the ways, and an empty requirement
// shows as nothing. Where the operation has no list of its own, the document's "bearer" applies;
// an empty list replaces it and leaves the call open.
test.each([
  [[{ key: [], code: [] }], 'key+code', false],
  [[{ cookie: [] }, { token: ['read'] }], 'token | cookie', false],
  [[{}, { key: [] }], 'key | ', true],
  [[{ card: [] }, { gone: [] }, { code: [] }], 'code | card | gone', false],
  [[], '', true],
  [undefined, 'bearer', false],
  ['half', 'bearer', false],
])('who may call with %j: %s', (security, expected, open) => {
  const document: OpenApiDocument = { security: [{ bearer: [] }], components: { securitySchemes: schemes } }
  const ways = signInWays(document, { operation: { security } as Operation })
  expect(ways.map((way) => way.map(({ name }) => name).join('+')).join(' | ')).toBe(expected)
  expect(isOpen(ways)).toBe(open)
  // The way keeps the name "token", while its scheme is the one that the reference leads to.
  for (const { name, scheme } of ways.flat()) if (name === 'token') expect(scheme.scheme).toBe('bearer')
})

const sizes = {
  oneOf: [
    { const: 1, title: 'Small' },
    { const: 2, description: 'For two' },
  ],
}

// An alternative of type "null" adds null to 1 and 2, but a plain "integer" beside them allows any
// number, so no list is left.
test.each([
  [{ enum: ['a', null] }, ['a', null]],
  [{ const: 'a' }, ['a']],
  [{ $ref: '#/components/schemas/Size' }, [1, 2]],
  [{ allOf: [{ $ref: '#/components/schemas/Size' }], description: 'Ours' }, [1, 2]],
  [{ anyOf: [{ enum: [1, 2] }, { type: 'null' }] }, [1, 2, null]],
  [{ anyOf: [{ enum: [1, 2] }, { type: 'integer' }] }, []],
  [{ type: 'string' }, []],
  [true, []],
])('the schema %j allows %j', (schema, values) => {
  const document = { components: { schemas: { Size: sizes } } }
  expect(allowedValues(schema, document).map(({ value }) => value)).toEqual(values)
})

test('what a document says of a value stands beside it', () => {
  expect(allowedValues(sizes, {})).toEqual([
    { value: 1, title: 'Small' },
    { value: 2, description: 'For two' },
  ])
  // Names go by place and descriptions by value: 20 finds its text under its own key, and 10 gets
  // no description at all.
  const enumeration = {
    ...{ enum: [10, 20], 'x-enum-varnames': ['STANDARD', 'EXPRESS'] },
    'x-enum-descriptions': { 20: 'Next morning' },
  }
  expect(allowedValues(enumeration, {})).toEqual([
    { value: 10, title: 'STANDARD' },
    { value: 20, title: 'EXPRESS', description: 'Next morning' },
  ])
})
