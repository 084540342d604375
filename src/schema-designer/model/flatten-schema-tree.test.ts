/*
 * Checks the row order, reference handling and row limit of flattenSchemaTree, and the inlining
 * done by dereferenceSchema. The rows helper turns each node into one line of text, so a whole
 * tree compares as a list of strings. The shared fixtures supply a type that refers to itself, an
 * alias of it, and a reference that only points at itself.
 */
import { expect, test } from 'vitest'
import { dereferenceSchema } from './dereference-schema'
import { type FlattenOptions, flattenSchemaTree } from './flatten-schema-tree'

/** Each row as its name, indented, with what else there is to see. */
const rows = (root: unknown, options: Partial<FlattenOptions> = {}) =>
  flattenSchemaTree({ root, expanded: new Set(), ...options }).nodes.map(
    (node) =>
      '  '.repeat(node.depth) +
      [
        node.key || node.id,
        node.required && '!',
        node.refName && `-> ${node.refName}`,
        node.recursive && 'recursive',
        node.refSegment !== 'none' && node.refSegment,
        node.readOnly && 'read-only',
      ]
        .filter(Boolean)
        .join(' '),
  )

const user = { $ref: '#/components/schemas/User' }
const document = {
  components: {
    schemas: {
      User: { type: 'object', properties: { name: {}, friend: user }, required: ['name'] },
      Alias: user,
      Loop: { $ref: '#/components/schemas/Loop' },
    },
  },
}

test('fields, items and alternatives in their order', () => {
  const root = {
    properties: { id: {}, tags: { type: 'array', items: { oneOf: [true, { type: 'null' }] } } },
    required: ['id'],
    allOf: [{}, 'no schema'],
  }
  // With properties present the root gets no row of its own, and its allOf entries follow the
  // fields at the same depth. The text in allOf is no schema and leaves no row.
  expect(rows(root)).toEqual(['id !', 'tags', 'allOf[0]'])
  expect(rows(root, { expandAll: true })).toEqual([
    'id !',
    'tags',
    '  items',
    '    oneOf[0]',
    '    oneOf[1]',
    'allOf[0]',
  ])
  // A root without properties is shown as a row itself and opens by the fixed id '$root'.
  expect(rows({ type: 'array', items: {} }, { expanded: new Set(['$root']) })).toEqual(['$root', '  items'])
  expect(rows({ description: 'x' })).toEqual([])
})

test('a recursive reference opens one level and stops', () => {
  const root = { properties: { author: user, gone: { $ref: '#/components/schemas/Missing' } } }
  expect(rows(root, { document })).toEqual(['author -> User single', 'gone -> Missing single'])
  // While author is open, friend meets the same reference again, so it is marked recursive and
  // gets no children. As the last row inside the frame it also turns from single into tail.
  expect(rows(root, { document, expandAll: true })).toEqual([
    'author -> User head',
    '  name ! body read-only',
    '  friend -> User recursive tail read-only',
    'gone -> Missing single',
  ])
  const named = {
    properties: { a: { $ref: '#/components/schemas/Alias' }, b: document.components.schemas.Loop },
  }
  // An alias is followed to its end and shows the final name, User. Loop resolves to nothing, so
  // its name comes from the last part of the reference.
  expect(rows(named, { document })).toEqual(['a -> User single', 'b -> Loop single'])
})

test('a reference stays in sight beside fields that are added to it', () => {
  const root = { ...user, properties: { name: {} } }
  // The root's own name field has the path that the target's name would have, so the root row
  // cannot be unfolded even with expandAll.
  expect(rows(root, { document, expandAll: true })).toEqual(['$root -> User single', 'name'])
})

// Overflow is set only when a further row is turned away, so exactly 5000 fit. A limit is floored
// and raised to at least 1; NaN falls back to the default of 5000.
test.each([
  [6000, undefined, 5000, true],
  [5000, undefined, 5000, false],
  [3, 2.9, 2, true],
  [3, -3, 1, true],
  [3, Number.NaN, 3, false],
])('of %i properties with the limit %s, %i show', (count, maxRows, shown, overflow) => {
  const properties = Object.fromEntries(Array.from({ length: count }, (_, at) => [`p${at}`, {}]))
  const result = flattenSchemaTree({ root: { properties }, expanded: new Set(), maxRows })
  expect([result.nodes.length, result.overflow]).toEqual([shown, overflow])
})

test('references are replaced by what they point at, but not in examples', () => {
  const $defs = { A: { type: 'string' }, Self: { items: { $ref: '#/$defs/Self' } } }
  const inline = (schema: object, maxDepth?: number) => dereferenceSchema({ ...schema }, { $defs }, maxDepth)
  const a = { $ref: '#/$defs/A' }
  expect(inline({ ...a, description: 'd' })).toEqual({ allOf: [$defs.A, { description: 'd' }] })
  // Using A twice side by side is not recursion, and the reference in examples stays as data.
  expect(inline({ properties: { x: a, y: a }, examples: [a] })).toEqual({
    properties: { x: $defs.A, y: $defs.A },
    examples: [a],
  })
  // The root sits at depth 0 and its type is not visited, so a limit of 0 is enough; a property
  // would already be at depth 1.
  expect(inline({ type: 'string' }, 0)).toEqual({ type: 'string' })
  expect(() => inline({ properties: { x: {} } }, 0)).toThrow('depth exceeded')
  expect(() => inline({ $ref: '#/$defs/Self' })).toThrow(
    'Recursive reference cannot be generated: #/$defs/Self',
  )
  expect(() => inline({ $ref: 'other.yaml' })).toThrow('Unresolved local reference: other.yaml')
  // The root and the allOf list take one visit each, which leaves 19,998 of the 20,000 for
  // entries; the next one throws.
  expect(() => inline({ allOf: Array.from({ length: 20_001 }, () => ({})) })).toThrow('budget exceeded')
})
