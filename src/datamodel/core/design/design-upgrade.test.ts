/*
 * Tests the upgrade script between two shop designs in three ways: by running it on MariaDB, by
 * parsing it for SQL Server and Oracle, and by looking for expected text. The text tests mostly
 * split the script into comment lines, which wait for a person, and lines that would run. The list
 * of changes from designChanges is checked at the end with the same designs.
 */
import { expect, test } from 'vitest'
import { deploymentScript } from '../sql/deployment-script'
import type { DialectId } from '../sql/dialects'
import { hasMariaDb, runOnMariaDb } from '../test/maria-db'
import { firstShop, grownShop } from '../test/shop-designs'
import { syntaxErrors } from '../test/syntax-errors'
import { type DatabaseDesign, designToEntities, validateDatabaseDesign } from './database-design'
import { designChanges } from './design-changes'
import { designUpgradeSql } from './design-upgrade'

const createSql = (design: DatabaseDesign, dialect: DialectId = 'mysql', sampleRows = 0) =>
  deploymentScript(dialect, designToEntities(design), { sampleRows }).sql

/**
 * Gives one JSON row for each column, index part and key use of the database. The fixed order at
 * the end lets the rows of two databases be compared as plain lists.
 */
const schema = `SELECT JSON_ARRAY(table_name, column_name, detail) FROM (
  SELECT table_name, column_name, CONCAT_WS(' ', column_type, is_nullable, column_key, extra) AS detail
    FROM information_schema.columns WHERE table_schema = 'test'
  UNION SELECT table_name, column_name, CONCAT(index_name, seq_in_index, non_unique)
    FROM information_schema.statistics WHERE table_schema = 'test'
  UNION SELECT table_name, column_name, CONCAT_WS(' ', constraint_name, referenced_table_name, referenced_column_name)
    FROM information_schema.key_column_usage WHERE table_schema = 'test') AS everything
  ORDER BY table_name, column_name, detail`

// Without a MariaDB server the test is skipped, and its title then says what it needs.
test.skipIf(!hasMariaDb)(
  `an upgraded database has the tables of a new one, and all its rows${hasMariaDb ? '' : ': needs mariadbd'}`,
  () => {
    // Sample rows go in before the upgrade, so that lost rows would show in the counts. The new
    // database to compare with needs none, as the schema query reads only definitions.
    const upgraded = `${createSql(firstShop, 'mysql', 5)}\n${designUpgradeSql('mysql', firstShop, grownShop)}`
    expect(runOnMariaDb(upgraded, schema)).toEqual(runOnMariaDb(createSql(grownShop), schema))
    const rows = 'SELECT JSON_ARRAY((SELECT COUNT(*) FROM customers), (SELECT COUNT(*) FROM orders))'
    expect(runOnMariaDb(upgraded, rows)).toEqual([[5, 5]])
    // The way back takes nothing away.
    expect(runOnMariaDb(`${upgraded}\n${designUpgradeSql('mysql', grownShop, firstShop)}`, rows)).toEqual([
      [5, 5],
    ])
  },
)

test.each(['sqlserver', 'oracle'] as const)('a parser of %s accepts the upgrade', (dialect) => {
  expect(syntaxErrors(designUpgradeSql(dialect, firstShop, grownShop), dialect)).toEqual([])
})

/** The first shop with other columns of its customers. */
function withCustomers(change: object): DatabaseDesign {
  // Takes the first two tables, and of customers the first two columns; the change is laid over
  // the second. Validation makes sure that the changed design is still one that can be used.
  const [customers, orders] = firstShop.tables
  const [id, email] = customers!.columns
  const tables = [{ ...customers, columns: [id, { ...email, ...change }] }, orders]
  return validateDatabaseDesign(JSON.stringify({ ...firstShop, tables }))
}

test.each([
  [
    'another type',
    { maxLength: 200 },
    'ALTER TABLE `customers` MODIFY COLUMN `email` VARCHAR(200) NOT NULL;',
  ],
  ['another name', { name: 'mail' }, 'customers.email was removed or renamed. Existing data is preserved.'],
  ['other rules', { nullable: true }, 'constraints changed for customers.email'],
])('%s is left to a person', (_, change, expected) => {
  // A new name is seen as one column gone and another one added, so the note speaks of "removed or
  // renamed".
  const sql = designUpgradeSql('mysql', firstShop, withCustomers(change))
  expect(sql).toContain(expected)
  // Each line that isn't empty must be a comment, so running the script as it is changes nothing.
  expect(sql.split('\n').filter((line) => line && !line.startsWith('--'))).toEqual([])
})

test('what the rows that are there could break waits for a person, on new columns, too', () => {
  const [customers, orders, ...others] = grownShop.tables
  const [, ...columns] = customers!.columns
  // The key of customers becomes a string while the built one is an integer. The foreign key of
  // profiles must therefore wait, although profiles itself is new and empty.
  const id = { ...customers!.columns[0]!, type: 'string' as const, format: undefined }
  // The column note is new as well, but orders is an existing table, so a unique index on it must
  // wait.
  const indexes = [{ columns: ['note'], unique: true }]
  const tables = [{ ...customers!, columns: [id, ...columns] }, { ...orders!, indexes }, ...others]
  const lines = designUpgradeSql('mysql', firstShop, { ...grownShop, tables }).split('\n')
  const waiting = lines.filter((line) => line.startsWith('-- ')).join('\n')
  for (const part of ['`fk_profiles_id`', 'UNIQUE INDEX `uq_orders_note`']) {
    expect(waiting).toContain(part)
    // Found once in all lines and also among the comments: the statement isn't there a second time
    // as one that runs.
    expect(lines.filter((line) => line.includes(part))).toHaveLength(1)
  }
})

test('no change needs no script, and each change is told with what was before', () => {
  expect(designUpgradeSql('mysql', firstShop, firstShop)).toBe('')
  expect(designChanges(firstShop, firstShop)).toEqual([])
  expect(designChanges(firstShop, withCustomers({ nullable: true }))).toEqual([
    {
      kind: 'changed',
      target: 'customers.email',
      before: 'string (120) NOT NULL UNIQUE',
      after: 'string (120) NULL UNIQUE',
    },
  ])
  // Going back, the columns and indexes of tables that stay come first, in the order of the new
  // design; tables that are gone follow in their old order.
  expect(designChanges(grownShop, firstShop).map(({ kind, target }) => `${kind} ${target}`)).toEqual([
    'removed customers.nickname',
    'removed orders.coupon_id',
    'removed orders.note',
    'changed orders · indexes',
    'removed coupons',
    'removed products',
    'removed order_products',
    'removed profiles',
  ])
})
