/*
 * Tests edits of single fields the way a table of rows would ask for them: the tree is flattened,
 * the row is looked up by its id, and the edit is applied to that row. An edit yields a new root
 * together with the set of unfolded ids, so both are checked. Since `toEqual` ignores the order of
 * keys, places are compared through joined names.
 */
import { expect, test } from 'vitest'
import { memberNames } from '../../base/members'
import type { JsonObject } from '../../base/record'
import { flattenSchemaTree } from './flatten-schema-tree'
import { addField, editRow, type RowEdit } from './tree-edits'

const names = (properties: unknown) => memberNames(properties as JsonObject).join(' ')

/** Edits the row that the table shows for the field. */
function edit(
  root: JsonObject,
  id: string,
  change: RowEdit,
  expanded: ReadonlySet<string> = new Set(),
  document?: JsonObject,
) {
  // The id must belong to a row in the flattened tree; otherwise `find` gives undefined in spite
  // of the `!`, and the edit gets no node.
  const node = flattenSchemaTree({ root, expanded, document }).nodes.find((row) => row.id === id)!
  return editRow({ root, expanded }, node, change)
}
/**
 * Shared by several tests and compared by identity, so no edit may change it in place.
 */
const abcd = { type: 'object', properties: { a: {}, b: {}, c: {}, d: {} }, required: ['a', 'c'] }

test('a renamed field keeps its place, its entry in required, and stays unfolded', () => {
  const root = { properties: { a: { properties: { x: {} } }, c: {} }, required: ['a', 'c'] }
  const ids = new Set(['properties/a'])
  const renamed = edit(root, 'properties/a', { kind: 'rename', name: 'b' }, ids)
  expect(renamed.root).toEqual({ properties: { b: { properties: { x: {} } }, c: {} }, required: ['b', 'c'] })
  expect(names(renamed.root.properties)).toBe('b c')
  expect([...renamed.expanded]).toEqual(['properties/b'])
})

// Each change asks for what holds already or can't be had: 'b' is taken, 'a' stands first, has no
// description and is required. The root must come back as the same object.
test.each([
  ['renaming to a sibling', { kind: 'rename', name: 'b' }],
  ['moving the first one up', { kind: 'move', target: -1 }],
  ['an empty description', { kind: 'describe', text: ' ' }],
  ['the same requirement', { kind: 'required', required: true }],
] as const)('%s changes nothing', (_, change) => {
  expect(edit(abcd, 'properties/a', change).root).toBe(abcd)
})

test('new fields get free names, where they are asked for', () => {
  const root = { properties: { newField: {}, newField2: {}, z: { type: ['object', 'null'] } } }
  // Both newField and newField2 are taken, so 3 is the first free number. The edits below start
  // from the same untouched root, which is why the number is free again for them.
  const below = edit(root, 'properties/newField', { kind: 'add-below' })
  expect(names(below.root.properties)).toBe('newField newField3 newField2 z')
  expect(below.added).toBe('properties/newField3')
  // Names need to be free only among siblings: `z` has no fields yet, so plain newField will do.
  // Its row is unfolded to show the new field.
  const nested = edit(root, 'properties/z', { kind: 'add-nested' })
  expect(nested.root.properties).toHaveProperty('z', {
    type: ['object', 'null'],
    properties: { newField: { type: 'string' } },
  })
  expect([...nested.expanded]).toEqual(['properties/z'])
  expect(names(addField({ root, expanded: new Set() }).root.properties)).toBe(
    'newField newField2 z newField3',
  )
})

test('a deleted field is no longer required, and the last one takes the keyword along', () => {
  const { root } = edit(abcd, 'properties/a', { kind: 'delete' })
  expect(root.required).toEqual(['c'])
  // Starts from the root left by the first deletion, where 'c' is the only required name.
  expect(edit(root, 'properties/c', { kind: 'delete' }).root).not.toHaveProperty('required')
})

test('another type replaces a reference, and tells what a list holds', () => {
  const root = { properties: { a: { $ref: '#/x', description: 'd' } } }
  const { root: next, expanded } = edit(root, 'properties/a', { kind: 'type', type: 'array' })
  expect(next.properties).toEqual({ a: { description: 'd', type: 'array', items: { type: 'string' } } })
  expect([...expanded]).toEqual(['properties/a'])
})

test('a field that becomes another schema keeps its description, and nothing that narrows it', () => {
  const root = { properties: { a: { type: 'string', enum: ['x'], description: 'd' } } }
  const referring = edit(root, 'properties/a', { kind: 'refer', target: '#/components/schemas/B' })
  expect(referring.root).toEqual({
    properties: { a: { $ref: '#/components/schemas/B', description: 'd' } },
  })
})

// In these versions keywords beside a `$ref` are ignored, so a description needs an `allOf` around
// the reference to have any effect.
test.each(['2.0', '3.0.3'])(
  'in a document of %s, what is said of a reference stands around it',
  (version) => {
    const document = version === '2.0' ? { swagger: version } : { openapi: version }
    const row = (root: JsonObject, change: RowEdit) =>
      edit(root, 'properties/a', change, new Set(), document).root as { properties: { a: JsonObject } }
    const described = row({ properties: { a: { $ref: '#/x' } } }, { kind: 'describe', text: 'd' })
    expect(described.properties.a).toEqual({ allOf: [{ $ref: '#/x' }], description: 'd' })
    // These steps build on one another: the same text again gives the same root, a new target is
    // exchanged inside the wrapper, and clearing the description leaves the bare reference.
    expect(row(described, { kind: 'describe', text: 'd' })).toBe(described)
    const other = row(described, { kind: 'refer', target: '#/y' })
    expect(other.properties.a).toEqual({ allOf: [{ $ref: '#/y' }], description: 'd' })
    expect(row(other, { kind: 'describe', text: '' }).properties.a).toEqual({ $ref: '#/y' })
  },
)

test('what a schema says of a field elsewhere follows its new name', () => {
  // Builds the same schema for either name, so the renamed one can be compared as a whole. The 'a'
  // required within `b` is fixed: it speaks of a field of `b`, not of the renamed one.
  const schema = (name: string) => ({
    properties: { [name]: {}, b: { required: ['a'] } },
    discriminator: { propertyName: name },
    if: { properties: { [name]: { const: 1 } }, required: [name] },
    else: { required: ['b'] },
    dependentRequired: { b: [name] },
    dependentSchemas: { [name]: { required: ['b'] } },
    allOf: [{ oneOf: [{ required: [name] }, { $ref: '#/x' }] }],
  })
  expect(edit(schema('a'), 'properties/a', { kind: 'rename', name: 'c' }).root).toEqual(schema('c'))
})
