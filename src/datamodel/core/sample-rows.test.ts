/*
 * Checks the made-up rows in both of their uses: as a grid to look at and as INSERT statements in
 * a deployment script. The grid is tested one column at a time against exact values, which works
 * because the same column gives the same values on each run. The script test starts from a small
 * document instead, so it also covers the extraction of entities, the order of tables and the
 * references between rows.
 */
import { expect, test } from 'vitest'
import type { EntityColumn } from './entities/entity'
import { extractEntities } from './entities/extract-entities'
import { sampleRows } from './sample-rows'
import { deploymentScript } from './sql/deployment-script'

/**
 * A nullable text column without any hints, so each case names only what matters to it.
 */
const column = (columnName: string, more: Partial<EntityColumn> = {}): EntityColumn => ({
  name: columnName,
  columnName,
  jsonType: 'string',
  primaryKey: false,
  nullable: true,
  unique: false,
  ...more,
})

// Each case asks for two rows, which shows whether a value is repeated or varied: a plain example
// and an enum of one value repeat, while generated values differ. In the case of a default, the
// example is an object and hides the default next to it, so the values are generated.
test.each<[string, EntityColumn, unknown[]]>([
  ['an example', column('state', { example: 'active' }), ['active', 'active']],
  ['a default', column('state', { example: { no: 1 }, defaultValue: false }), ['active', 'active2']],
  ['a whole key', column('id', { jsonType: 'integer', primaryKey: true }), [1, 2]],
  ['a text key', column('code', { primaryKey: true }), ['item-1', 'item-2']],
  ['a reference', column('user', { refEntityId: 'schema:User' }), [3, 4]],
  ['a flag', column('on', { jsonType: 'boolean' }), [true, false]],
  ['a number', column('price', { jsonType: 'number' }), [10, 11]],
  ['an enum', column('size', { enumValues: ['S'] }), ['S', 'S']],
  ['a date', column('day', { format: 'date' }), ['2025-01-01', '2025-01-02']],
  ['an instant', column('at', { format: 'date-time' }), ['2025-01-01T00:00:00Z', '2025-01-02T00:00:00Z']],
  ['an address', column('work_mail', { format: 'email' }), ['user@example.com', 'user2@example.com']],
  ['a short text', column('code', { maxLength: 2 }), ['A1', 'A2']],
  ['a pattern', column('plate', { limits: { pattern: '^[A-Z]{2}-\\d{3}$' } }), ['AB-456', 'AB-457']],
  ['a limit', column('seats', { jsonType: 'integer', limits: { minimum: 2, multipleOf: 2 } }), [2, 4]],
  ['a secret', column('password', { example: 'hunter2-4711' }), ['Example password', 'Example password 2']],
  ['a list', column('tags', { jsonType: 'array' }), [null, null]],
])('sample values of %s', (_, column, expected) => {
  // With a single column, flattening the rows gives that column's values from top to bottom.
  expect(sampleRows({ columns: [column] }, 2).rows.flat()).toEqual(expected)
})

test('no more and no fewer rows than fit a screen', () => {
  // 0 is raised to 1, 50 is lowered to 20, and NaN gives the default of 5.
  expect([0, 8, 50, Number.NaN].map((count) => sampleRows({ columns: [] }, count).rows.length)).toEqual([
    1, 8, 20, 5,
  ])
})

test('inserted rows fit the columns and point to rows that stand already', () => {
  const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const entities = extractEntities({
    components: {
      schemas: {
        User: {
          properties: {
            id: { type: 'string', format: 'uuid' },
            created_at: { type: 'string' },
            since: { type: 'string', format: 'date' },
            initial: { type: 'string', maxLength: 1, unique: true },
          },
        },
        Post: { properties: { id: { type: 'integer' }, author: ref('User'), answers: ref('Post') } },
      },
    },
  })
  const script = deploymentScript('sqlserver', entities, { sampleRows: 3 })
  // Three users and three posts.
  expect(script.insertRowCount).toBe(6)
  // Only the part after the heading is compared, and the heading holds the row total, so another
  // count makes the split find nothing. The first post answers none because no post stands yet;
  // the second and third point to posts 1 and 2.
  expect(
    script.sql.split('(6 rows)\n\n')[1],
  ).toBe(`INSERT INTO [users] ([id], [created_at], [since], [initial]) VALUES
  (N'3fa85f64-5717-4562-b3fc-2c963f66afa6', N'2025-01-01T00:00:00Z', N'2025-01-01', N'E'),
  (N'3fa85f64-5717-4562-b3fc-2c963f66afa7', N'2025-01-02T00:00:00Z', N'2025-01-02', N'1'),
  (N'3fa85f64-5717-4562-b3fc-2c963f66afa8', N'2025-01-03T00:00:00Z', N'2025-01-03', N'2');
SET IDENTITY_INSERT [posts] ON;
INSERT INTO [posts] ([id], [author], [answers]) VALUES
  (1, N'3fa85f64-5717-4562-b3fc-2c963f66afa8', NULL),
  (2, N'3fa85f64-5717-4562-b3fc-2c963f66afa6', 1),
  (3, N'3fa85f64-5717-4562-b3fc-2c963f66afa7', 2);
SET IDENTITY_INSERT [posts] OFF;`)
  // Oracle gets an INSERT for each row, so six rows make six statements.
  expect(deploymentScript('oracle', entities, { sampleRows: 3 }).sql.match(/INSERT INTO/g)).toHaveLength(6)
})
