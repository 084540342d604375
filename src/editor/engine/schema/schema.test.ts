/*
 * Pins down how schemas are resolved, merged, followed along a path and turned into samples. The
 * tables call the real functions with small schemas and compare whole results, so a keyword left
 * over by a merge fails a test. `a` and `b` are shared by most cases; `a` has a title so that the
 * results show which side of a merge won.
 */
import { expect, test } from 'vitest'
import { schemasAtPath } from './members'
import { mergeSchemas, resolveSchemaVariants } from './resolve'
import { sampleFromSchema } from './sample'

const a = { type: 'string', title: 'A' }
const b = { type: 'integer' }

test.each([
  ['anything', true, [{}]],
  ['nothing', false, []],
  [
    'a reference with siblings, which win',
    { $ref: '#/$defs/a', title: 'own' },
    [{ type: 'string', title: 'own' }],
  ],
  [
    'an anchor and an id',
    { anyOf: [{ $ref: '#here' }, { $ref: 'b.json' }] },
    [
      { $anchor: 'here', ...a },
      { $id: 'b.json', ...b },
    ],
  ],
  ['a reference to another document', { $ref: 'https://x.y/z', minLength: 1 }, [{ minLength: 1 }]],
  ['a reference to itself', { $ref: '#/$defs/loop' }, []],
  ['choices, with what stands beside them', { title: 't', oneOf: [a, b] }, [{ ...a }, { ...b, title: 't' }]],
  [
    'a condition',
    // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
    { if: { x: 1 }, then: { minLength: 1 }, else: false, title: 't' },
    [{ title: 't', minLength: 1 }],
  ],
])('resolves %s', (_, schema, variants) => {
  // `here` and `b` repeat the shared schemas with an anchor and an id, which stay in the resolved
  // variants. `loop` refers to itself and must come out as no variant at all.
  const root = {
    $defs: { a, here: { $anchor: 'here', ...a }, b: { $id: 'b.json', ...b }, loop: { $ref: '#/$defs/loop' } },
  }
  expect(resolveSchemaVariants(schema, root)).toEqual(variants)
})

// Two members with two choices each make four variants; the choice of the first member changes
// slowest.
test('every combination of choices counts', () => {
  const choice = (key: string) => ({ anyOf: [{ [key]: 1 }, { [key]: 2 }] })
  expect(resolveSchemaVariants({ allOf: [choice('x'), choice('y')] }, {})).toEqual([
    { x: 1, y: 1 },
    { x: 1, y: 2 },
    { x: 2, y: 1 },
    { x: 2, y: 2 },
  ])
})

// The overlay replaces property `a`, `required` keeps the order of first appearance, and the
// single type beats the list although the overlay has the list.
test('merged schemas keep the members of both and the narrower type', () => {
  expect(
    mergeSchemas(
      { type: 'string', required: ['a'], properties: { a, b } },
      { type: ['string', 'null'], required: ['b', 'a'], properties: { a: b } },
    ),
  ).toEqual({ type: 'string', required: ['a', 'b'], properties: { a: b, b } })
})

// "x" fits no pattern and leads through `additionalProperties` back to the root, where "/y" finds
// the list. Index 0 takes the prefix item and index 1 falls to `items`, while a name leads nowhere
// in a list.
test('a path leads through patterns, lists and further properties', () => {
  const root = {
    patternProperties: { '^/': { prefixItems: [a], items: b } },
    additionalProperties: { $ref: '#' },
  }
  expect(schemasAtPath(root, ['x', '/y', 0])).toEqual([a])
  expect(schemasAtPath(root, ['/y', 1])).toEqual([b])
  expect(schemasAtPath(root, ['/y', 'x'])).toEqual([])
})

const names = (...keys: string[]) => Object.fromEntries(keys.map((key) => [key, a]))

test.each([
  [{ type: 'string', format: 'uuid' }, '3fa85f64-5717-4562-b3fc-2c963f66afa6'],
  [{ type: 'integer', minimum: 1 }, 1],
  [{ type: 'string', enum: ['x', 'y'], default: 'y' }, 'y'],
  [{ const: null }, null],
  [
    { properties: names('a', 'b', 'c', 'd', 'e'), required: ['b', 'e'] },
    { a: 'string', b: 'string', c: 'string', e: 'string' },
  ],
  [{ type: 'object', additionalProperties: a }, { key: 'string' }],
  [{ additionalProperties: b, propertyNames: { pattern: '^x-' } }, { 'x-extension': 0 }],
  [{ items: { $ref: '#/items' } }, []],
])('the sample of %j', (schema, sample) => {
  // The schema is its own root here, which is what lets `#/items` lead to itself; its list stays
  // empty.
  expect(sampleFromSchema(schema, schema)).toEqual(sample)
})

// Each `next` goes one level down until depth 5 gives `{}`, so five nested keys remain.
test('the sample of an endless schema ends', () => {
  const root = { type: 'object', required: ['next'], properties: { next: { $ref: '#' } } }
  expect(JSON.stringify(sampleFromSchema(root, root)).length).toBeLessThan(200)
})
