/*
 * Tests the way from a live table to a component schema and on into a document. One schema, built
 * from a sample table, is merged into documents that hold nothing, a part or all of it. The
 * operations are compared by path, then applied to the text and planned again.
 */
import { expect, test } from 'vitest'
import { parseYaml } from '../../../openapi/parse-spec'
import { patchText } from '../../../openapi/patch-text'
import { componentSchemaFromLive, mergeIntoComponents } from './schema-from-live'

/**
 * The last two columns lack facts on purpose: "note" doesn't say whether it may be null, and
 * "hash" has no type either.
 */
const users = {
  schema: 'dbo',
  name: 'Users',
  columns: [
    { name: 'Id', dataType: 'bigint', nullable: false, isPrimaryKey: true },
    { name: 'Email', dataType: 'varchar(80)', nullable: false, isPrimaryKey: false },
    { name: 'note', dataType: 'text', isPrimaryKey: false },
    { name: 'hash', isPrimaryKey: false },
  ],
}
const schema = componentSchemaFromLive(users, ['id', 'email', 'NOTE'])

// "Id" is not nullable but stays out of the required list as a primary key, and "note" because its
// nullability is unknown.
test('chosen live columns become a schema that leads back to their table', () => {
  expect(schema).toEqual({
    type: 'object',
    properties: {
      Id: { type: 'integer', format: 'int64', 'x-primary-key': true },
      Email: { type: 'string', maxLength: 80 },
      note: { type: 'string' },
    },
    required: ['Email'],
    'x-table-name': 'dbo.Users',
  })
  expect(componentSchemaFromLive(users, ['note'])).not.toHaveProperty('required')
})

// Each row holds the document's text, the paths of the expected operations in order, and the
// properties left as they are. In the last row the properties are mere numbers, yet they count as
// present.
test.each([
  ['openapi: 3.1.0\n', ['components', 'components/schemas', 'components/schemas/User'], []],
  ["swagger: '2.0'\n", ['definitions', 'definitions/User'], []],
  ['components:\n  schemas: {}\n', ['components/schemas/User'], []],
  [
    'components:\n  schemas:\n    User:\n      required: [id]\n      properties:\n        Id: {} # ours\n',
    [
      'components/schemas/User/properties/Email',
      'components/schemas/User/properties/note',
      'components/schemas/User/required',
    ],
    ['Id'],
  ],
  [
    'components: { schemas: { User: { properties: { Id: 1, Email: 1, note: 1 }, required: [Email] } } }\n',
    [],
    ['Id', 'Email', 'note'],
  ],
])('merged into %j', (text, paths, skipped) => {
  const plan = mergeIntoComponents(parseYaml(text), 'User', schema)
  expect(plan.ops.map(({ path }) => path.join('/'))).toEqual(paths)
  expect(plan.skippedProperties).toEqual(skipped)
  expect(plan.empty).toBe(paths.length === 0)
  // A merge must settle in one go: once the patch is applied, a second plan has nothing left to
  // do.
  const after = parseYaml(patchText(text, plan.ops, 'yaml'))
  expect(mergeIntoComponents(after, 'User', schema).empty).toBe(true)
})

test('what a schema wants already it goes on to want', () => {
  const document = { components: { schemas: { User: { required: ['id'] } } } }
  // The operation for the required list comes last, after those for properties, and it keeps the
  // old entries in front.
  expect(mergeIntoComponents(document, 'User', schema).ops.at(-1)).toMatchObject({ value: ['id', 'Email'] })
})
