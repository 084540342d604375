/*
 * Holds the schema model to its promises on small literal schemas: edits, copies, type changes,
 * value parsing, summaries, reference lists and line diffs. Two kinds of equality carry the
 * meaning: `toEqual` compares content, while `toBe` demands the very same object, which is how
 * sharing and "nothing changed" are proved. Neither looks at the order of keys, so order is
 * compared as a joined string of names. Tests don't depend on one another, but within some of them
 * each step works on the result of the step before.
 */
import { expect, test } from 'vitest'
import { memberNames } from '../../base/members'
import type { JsonObject } from '../../base/record'
import texts from '../../locales/en/debug.json'
import { changeSchemaType } from './change-schema-type'
import { cloneSchema } from './clone-schema'
import { inferSchemaType } from './designer-type'
import { pruneExpandedIds, renameExpandedIds } from './expanded-ids'
import { checkSchemaProp } from './guard'
import { insertAfter, moveKey, renameKey } from './keys'
import { schemaLineDiff } from './line-diff'
import { getAt, mergeAt, removeAt, setAt } from './paths'
import { removePart, renameMember, setProperty } from './properties'
import { refTargets } from './ref-targets'
import { setRequiredAt } from './required'
import { schemaSummary } from './schema-summary'
import { isValidValueText, parseValueText } from './value-text'

const order = (object: unknown) => memberNames(object as JsonObject).join(' ')
/**
 * The table below computes its results from this object while the file loads, so an operation that
 * changed it in place would spoil the rows after it.
 */
const abc = { a: 1, b: 2, c: 3 }

test('an edit shares what it does not touch, and one that changes nothing gives the old root', () => {
  const root = { properties: { a: { type: 'string' }, b: { items: [{}, { x: 1 }] } }, required: ['a'] }
  // List places are strings in a path: '1' picks the second item. Only the objects along this path
  // may be new; the siblings checked below must be the same ones.
  const edited = setAt(root, ['properties', 'b', 'items', '1', 'x'], 2) as typeof root
  expect(edited).toEqual({ ...root, properties: { ...root.properties, b: { items: [{}, { x: 2 }] } } })
  expect(edited.properties.a).toBe(root.properties.a)
  expect(edited.required).toBe(root.required)

  // Each call is idle for its own reason: the value is there already, a null at the empty path
  // falls back to the root, place '2' is past a list of two, an absent key is taken away, '01' is
  // no plain decimal number, the property is missing, the new name is taken, or the entry is
  // already listed.
  const unchanged: unknown[] = [
    setAt(root, ['properties', 'b', 'items', '1', 'x'], 1),
    setAt(root, [], null),
    setAt(root, ['properties', 'b', 'items', '2'], {}),
    mergeAt(root, ['properties', 'a'], { type: 'string', description: undefined }),
    removeAt(root, ['properties', 'b', 'items', '01']),
    removeAt(root, ['properties', 'missing']),
    renameMember(root, ['properties'], 'a', 'b'),
    setRequiredAt(root, [], 'a', true),
  ]
  for (const result of unchanged) expect(result).toBe(root)
  // Objects missing along the way are created, and always as objects, never as lists.
  expect(setAt({}, ['new', 'way'], 1)).toEqual({ new: { way: 1 } })
})

// Targets beyond the ends are clamped: -5 becomes 0 and 1000 becomes 2, the last place of three. A
// new `required` is first added at the end, then moved to the place where `properties` stood, here
// 1.
test.each([
  ['moves', moveKey(abc, 'a', 2), 'b c a'],
  ['moves beyond the start', moveKey(abc, 'c', -5), 'c a b'],
  ['moves beyond the end', moveKey(abc, 'a', 1000), 'b c a'],
  ['renames', renameKey(abc, 'b', 'x'), 'a x c'],
  ['inserts', insertAfter(abc, 'a', 'x', 0), 'a x b c'],
  [
    'says above the properties which are required',
    setRequiredAt({ type: 'object', properties: {}, x: 0 }, [], 'a', true),
    'type required properties x',
  ],
  ['inserts without an anchor', insertAfter(abc, 'gone', 'x', 0), 'a b c x'],
])('a key %s', (_, result, expected) => {
  expect(order(result)).toBe(expected)
})

// Ordinary objects list integer-like keys such as "10" first, and a plain assignment to
// "__proto__" sets the prototype instead of a member. The root is threaded through every step, so
// one careless operation shows in the order checked next.
test('names like "10" and "__proto__" stay in their place through every operation', () => {
  let root: unknown = { type: 'object' }
  for (const name of ['code', '10', '__proto__', 'b']) {
    root = setProperty(root as JsonObject, name, { title: name })
  }
  const properties = () => order(getAt(root, ['properties']))
  expect(properties()).toBe('code 10 __proto__ b')
  root = renameMember(root, ['properties'], 'code', '404')
  // Makes this name the sole entry of `required`, so that removing the property further down must
  // take the whole keyword away.
  root = setRequiredAt(root, [], '__proto__', true)
  root = setAt(root, ['properties', '__proto__', 'title'], 'changed')
  root = cloneSchema(root)
  expect(properties()).toBe('404 10 __proto__ b')
  // The place counts in the new order: without '10' three names are left, and place 3 puts it
  // behind them.
  root = setAt(root, ['properties'], moveKey(getAt(root, ['properties']), '10', 3))
  expect(properties()).toBe('404 __proto__ b 10')
  expect(getAt(root, ['properties', '__proto__'])).toEqual({ title: 'changed' })
  root = removePart(root, ['properties', '__proto__'])
  expect(properties()).toBe('404 b 10')
  expect(root).not.toHaveProperty('required')
  // A write that went through "__proto__" to the shared prototype would have left a title on it.
  expect(Object.prototype).not.toHaveProperty('title')
})

// The type is left out only because the schema has `allOf` and no type of its own; `{}` would get
// type 'object'.
test('what is made of others gets no type beside them with its first property', () => {
  const allOf = [{ $ref: '#/x' }]
  expect(setProperty({ allOf }, 'a', true)).toEqual({ allOf, properties: { a: true } })
})

test('a property that may be null stays so when it gets properties', () => {
  const type = ['object', 'null']
  expect(setProperty({ type }, 'a', true)).toEqual({ type, properties: { a: true } })
})

test('expanded rows follow their field, and go with it', () => {
  // 'properties/ab' begins with the same text as 'properties/a' but is no part of it, so comparing
  // bare string prefixes would wrongly catch it. A slash within a name is written as ~1 in an id.
  const ids = new Set(['properties/a', 'properties/a/items', 'properties/ab'])
  expect([...pruneExpandedIds(ids, ['properties', 'a'])]).toEqual(['properties/ab'])
  const renamed = renameExpandedIds(ids, ['properties', 'a'], ['properties', 'x/y'])
  expect([...renamed]).toEqual(['properties/x~1y', 'properties/x~1y/items', 'properties/ab'])
  expect(pruneExpandedIds(ids, ['properties', 'b'])).toBe(ids)
})

test('a copy keeps cycles, and ends where a schema is nested too deep', () => {
  const cycle: JsonObject = { name: 'x' }
  cycle.self = cycle
  const copy = cloneSchema(cycle)
  expect(copy).not.toBe(cycle)
  // The copy must point at itself; pointing at the original would tie later edits to the source.
  expect(copy.self).toBe(copy)

  const nested = (levels: number) => {
    let schema: JsonObject = {}
    for (let level = 0; level < levels; level++) schema = { not: schema }
    return schema
  }
  // The limit is inclusive: 512 levels of `not` are copied, one more throws.
  expect(cloneSchema(nested(512))).toEqual(nested(512))
  expect(() => cloneSchema(nested(513))).toThrow('maximum clone depth of 512')
})

test('an owner that changes its schema in place is found out', () => {
  const schema: JsonObject = { type: 'object', properties: { a: {}, b: {} }, required: ['a'] }
  const first = checkSchemaProp(schema, {})
  // The signature reads: three keys, their names, the property names, and the number of required
  // entries.
  expect(first).toMatchObject({ mutated: false, signature: '3|type,properties,required|a,b|1' })
  // A different object may differ freely: only the same object with another signature counts as
  // changed in place. `first` serves as the last state because it carries both the schema and its
  // signature.
  expect(checkSchemaProp({ ...schema, title: 'new' }, first).mutated).toBe(false)
  schema.title = 'changed in place'
  expect(checkSchemaProp(schema, first).mutated).toBe(true)
})

// The rows fix what survives a change of type. Descriptions and extensions stay, and keywords of
// the old type go. Enum entries are kept where they fit: 'a' stays and 3 goes for a string, while
// a list with no fitting entry vanishes. A null in a list of types stays, except when the type
// becomes 'any'.
test.each([
  ['string', { type: 'string', minLength: 1 }, { type: 'string', minLength: 1 }],
  [
    'integer',
    { type: 'string', format: 'x', minLength: 1, description: 'd' },
    { type: 'integer', description: 'd' },
  ],
  ['any', { type: ['string', 'null'] }, {}],
  ['string', { type: ['string', 'null'] }, { type: ['string', 'null'] }],
  ['object', undefined, { type: 'object', properties: {} }],
  ['null', { enum: [1], 'x-a': 1 }, { 'x-a': 1, type: 'null' }],
  ['integer', { type: 'string', enum: ['free', 'sold'], default: 'free' }, { type: 'integer' }],
  ['integer', { type: ['string', 'null'], enum: ['free', null] }, { type: ['integer', 'null'] }],
  ['number', { type: 'integer', enum: [1, 2], example: 1 }, { type: 'number', enum: [1, 2], example: 1 }],
  ['string', { allOf: [{ $ref: '#/x' }], title: 't' }, { title: 't', type: 'string' }],
  ['string', { enum: ['a', 3] }, { type: 'string', enum: ['a'] }],
  ['object', { properties: { a: {} } }, { type: 'object', properties: { a: {} } }],
  [
    'string',
    { oneOf: [{ type: 'string', maxLength: 1 }, { type: 'object' }] },
    { oneOf: [{ type: 'string', maxLength: 1 }], type: 'string' },
  ],
] as const)('the type becomes %s', (type, schema, expected) => {
  expect(changeSchemaType(type, schema)).toEqual(expected)
})

// Null beside one other type is ignored, but two other types give 'any'. Without a type, the
// values decide, or a keyword such as `required`.
test.each([
  [{ enum: [1.5] }, 'number'],
  [{ const: 2 }, 'integer'],
  [{ const: 'a', enum: ['a'] }, 'string'],
  [{ type: ['array'] }, 'array'],
  [{ type: ['null', 'array'] }, 'array'],
  [{ type: ['null'] }, 'null'],
  [{ type: ['string', 'integer'] }, 'any'],
  [{ required: [] }, 'object'],
  [true, 'any'],
])('%j is about the type %s', (schema, type) => {
  expect(inferSchemaType(schema)).toBe(type)
})

// Undefined means that the text is no value of that type; even a leading space spoils a boolean.
// For 'any', text that doesn't parse as JSON is taken as a string, as '[1,2' shows.
test.each([
  ['', 'string', ''],
  ['', 'number', undefined],
  ['1.5', 'integer', undefined],
  [' true', 'boolean', undefined],
  ['false', 'boolean', false],
  ['[1]', 'object', undefined],
  ['null', 'any', null],
  ['[1,2', 'any', '[1,2'],
] as const)('%j as %s', (text, type, value) => {
  expect(parseValueText(text, type)).toEqual(value)
  // Empty text is valid for every type here, even where it parses to undefined, as it does for a
  // number.
  expect(isValidValueText(text, type)).toBe(text === '' || value !== undefined)
})

// A reference wins over the type, and an object shows its count instead of its description. The
// expected lines depend on the wording in the imported locale file.
test.each([
  [{ properties: { a: {} }, description: 'd' }, 'object · 1 property'],
  [{ type: 'object' }, 'object · 0 properties'],
  [{ type: 'string', enum: ['a', 'b'] }, 'string · enum (2)'],
  [{ type: 'string', description: ' d ' }, 'string · d'],
  [{ $ref: '#/x', type: 'string' }, 'Reference: #/x'],
  [false, 'No values allowed'],
])('%j in one line', (schema, line) => {
  expect(schemaSummary(schema, texts.schemaEditor)).toBe(line)
})

// Within a pointer "/" is written as ~1 and "~" as ~0. The absent `definitions` simply adds
// nothing.
test('the schemas of a document can be referred to, whatever their names', () => {
  const document = { components: { schemas: { 'a/b': {}, 'c~d': {} } }, $defs: { e: {} } }
  expect(refTargets(document)).toEqual([
    '#/components/schemas/a~1b',
    '#/components/schemas/c~0d',
    '#/$defs/e',
  ])
})

test('changed lines stand where they changed; in very long texts between the ends', () => {
  const marks = { same: ' ', added: '+', removed: '-' }
  const diff = (before: string[], after: string[]) =>
    schemaLineDiff(before.join('\n'), after.join('\n')).map(({ kind, value }) => marks[kind] + value)
  expect(diff(['{', 'a', 'b', 'c', '}'], ['{', 'b', 'x', 'c', '}'])).toEqual([
    ' {',
    '-a',
    ' b',
    '+x',
    ' c',
    ' }',
  ])
  const lines = Array.from({ length: 501 }, (_, line) => String(line))
  const changed = lines.with(1, 'x').with(3, 'y')
  expect(diff(lines, changed).filter((line) => !line.startsWith(' '))).toHaveLength(6)
  const shorter = [lines.slice(0, 500), changed.slice(0, 500)] as const
  expect(diff(...shorter).filter((line) => !line.startsWith(' '))).toHaveLength(4)
})
