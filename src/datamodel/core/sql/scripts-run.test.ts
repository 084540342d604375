/*
 * Puts generated SQL to the test outside the generator. Scripts made from documents run on
 * MariaDB, the catalogue query reads back what then stands there, readCatalogue shapes the rows
 * into live tables and foreign keys, and reconcileDataModel compares those with the document. One
 * test goes the other way and makes a document from foreign tables. The tests that need a server
 * are skipped where hasMariaDb is false; for SQL Server and Oracle a parser reads the scripts and
 * nothing is run.
 */
import { expect, test } from 'vitest'
import { type TableOverrides, withTableNames } from '../entities/entity'
import { extractEntities } from '../entities/extract-entities'
import { componentNameForTable } from '../entities/naming'
import type { LiveColumn, LiveForeignKey } from '../live/live-table'
import { componentSchemaFromLive } from '../live/schema-from-live'
import { reconcileDataModel } from '../reconciliation/reconcile'
import { documents, largeDocument } from '../test/documents'
import { hardDocument, oddName } from '../test/hard-document'
import { hasMariaDb, runOnMariaDb } from '../test/maria-db'
import { syntaxErrors } from '../test/syntax-errors'
import { deploymentScript } from './deployment-script'

/**
 * Yields one JSON object per column, with keys named as in CatalogueRow. MariaDB stores JSON as
 * long text with a json_valid check named after the column, so the first join finds that check and
 * gives the type back as 'json'. The second join takes only usages with a referenced table: a
 * column that is both primary key and reference would otherwise come twice. Both are left joins,
 * so plain columns stay in.
 */
const catalogue = `SELECT JSON_OBJECT(
    'table', c.table_name, 'name', c.column_name, 'dataType', IF(j.constraint_name IS NULL, c.column_type, 'json'),
    'nullable', c.is_nullable = 'YES', 'isPrimaryKey', c.column_key = 'PRI',
    'refTable', k.referenced_table_name, 'refColumn', k.referenced_column_name)
  FROM information_schema.columns c
  LEFT JOIN information_schema.check_constraints j ON j.constraint_schema = c.table_schema
    AND j.table_name = c.table_name AND j.constraint_name = c.column_name AND j.check_clause LIKE 'json_valid%'
  LEFT JOIN information_schema.key_column_usage k ON k.constraint_schema = c.table_schema
    AND k.table_name = c.table_name AND k.column_name = c.column_name AND k.referenced_table_name IS NOT NULL
  WHERE c.table_schema = 'test'`

type CatalogueRow = LiveColumn & { table: string; refTable: string | null; refColumn: string }

/**
 * Goes through the rows twice: the Map first gets one empty table for each name, so repeated names
 * fold into one, and then each column is pushed into its table in the order of the rows.
 */
function readCatalogue(rows: CatalogueRow[]) {
  const tables = new Map(rows.map(({ table }) => [table, { name: table, columns: [] as LiveColumn[] }]))
  const liveForeignKeys: LiveForeignKey[] = []
  for (const { table, refTable, refColumn, ...column } of rows) {
    // A comparison in SQL comes out as 1 or 0, while the live column is to have a real boolean.
    tables.get(table)!.columns.push({ ...column, nullable: Boolean(column.nullable) })
    if (refTable !== null) liveForeignKeys.push({ table, column: column.name, refTable, refColumn })
  }
  return { liveTables: [...tables.values()], liveForeignKeys }
}

const real = ['train-travel.json', 'readme-legacy.json']
/**
 * Matches on the end of the name, so the folder that a document comes from does not matter.
 */
const published = () => documents().filter(([name]) => real.some((file) => name.endsWith(file)))

test.skipIf(!hasMariaDb)(
  `MariaDB runs scripts and sample rows, and then holds the model${hasMariaDb ? '' : ': needs mariadbd'}`,
  () => {
    for (const [name, doc] of [['hard', hardDocument], ['large', largeDocument()], ...published()] as const) {
      // Asking for sample rows puts inserts into the script, so the second run also tries keys
      // that are already taken.
      const script = deploymentScript('mysql', extractEntities(doc), { sampleRows: 12 })
      // Whoever runs it once more finds everything there.
      const live = readCatalogue(runOnMariaDb<CatalogueRow>(`${script.sql}\n${script.sql}`, catalogue))
      const { summary, relationships } = reconcileDataModel({ doc, ...live })
      // All four counts must be zero: the database has neither less nor more than the model, and
      // nothing in another form. The name tells which document failed.
      expect(summary, name).toMatchObject({ missing: 0, drift: 0, extra: 0, warningItems: 0 })
      const loose = relationships.filter(({ enforced }) => !enforced)
      // No column alone can point to a key of two.
      expect(
        loose.map(({ id }) => id),
        name,
      ).toEqual(name === 'hard' ? ['seats::neighbour->seats'] : [])
    }
  },
)

const key = { type: 'integer', format: 'int64' }
const customer = { $ref: '#/components/schemas/Customer' }
/**
 * The references form a chain: Stamp.card points to Card.id, which is Member.id, which is
 * Customer.id. The type of the live customer key therefore has to reach tables that do not name
 * Customer themselves.
 */
const shop = {
  components: {
    schemas: {
      Customer: { properties: { id: key } },
      Order: { properties: { id: key, customer } },
      Visit: { properties: { id: key, customer } },
      Note: { properties: { id: key, customer } },
      // Its number is the customer's, and so is that of the card.
      Member: { properties: { id: customer } },
      Card: { properties: { id: { $ref: '#/components/schemas/Member' } } },
      Stamp: { properties: { id: key, card: { $ref: '#/components/schemas/Card' } } },
    },
  },
}
/**
 * Covers three starting points for a reference to the INT UNSIGNED key: orders has the column in
 * another size, visits has the table but no column, and the tables for Note, Member, Card and
 * Stamp do not exist yet.
 */
const smallerKeys = `
CREATE TABLE customers (id INT UNSIGNED AUTO_INCREMENT PRIMARY KEY);
CREATE TABLE orders (id BIGINT PRIMARY KEY, customer BIGINT);
CREATE TABLE visits (id BIGINT PRIMARY KEY);
`

test.skipIf(!hasMariaDb)('MariaDB joins old and new tables to a live key that is smaller than ours', () => {
  const reconciled = (script: string) =>
    reconcileDataModel({ doc: shop, ...readCatalogue(runOnMariaDb<CatalogueRow>(script, catalogue)) })
  const { migrationPlan } = reconciled(smallerKeys)
  // Takes the comment mark off lines of the plan so that statements held back for a reader run as
  // well. "-- ALTER TABLE orders" becomes "ALTER TABLE orders", while a line starting with "--
  // REVIEW" stays a comment, as its words are no SQL.
  const reviewed = migrationPlan.flatMap(({ sql }) => sql.map((text) => text.replace(/^-- (?!REVIEW)/gm, '')))
  // The old tables are created again ahead of the plan. Their CREATE TABLE has no IF NOT EXISTS,
  // so this run must not find the tables of the first one.
  const { relationships } = reconciled(`${smallerKeys}${reviewed.join(';\n')};`)
  expect(relationships.map(({ id, enforced }) => [id, enforced])).toEqual([
    ['cards::id->members', true],
    ['members::id->customers', true],
    ['notes::customer->customers', true],
    ['orders::customer->customers', true],
    ['stamps::card->cards', true],
    ['visits::customer->customers', true],
  ])
})

/**
 * Names and types that a generated script would hardly choose: mixed case, a space in a column
 * name, a SET, a FLOAT, and a key spelled Id beside one spelled userId.
 */
const tablesOfOthers = `
CREATE TABLE UserAccounts (userId INT UNSIGNED PRIMARY KEY, firstName VARCHAR(40) NOT NULL, \`home address\` TEXT,
  balance DECIMAL(10,2), weight FLOAT, photo LONGBLOB, mood SET('glad','sad'), joinedAt TIMESTAMP NULL, isHTMLMail BOOL);
CREATE TABLE orders (Id BIGINT PRIMARY KEY, buyerId INT UNSIGNED, FOREIGN KEY (buyerId) REFERENCES UserAccounts (userId));
`

test.skipIf(!hasMariaDb)('a document made from the tables of others matches them', () => {
  const live = readCatalogue(runOnMariaDb<CatalogueRow>(tablesOfOthers, catalogue))
  const schemas = Object.fromEntries(
    live.liveTables.map((table) => {
      // Every column of the table goes into the schema, so a difference found below can't come
      // from one that was left out.
      const names = table.columns.map(({ name }) => name)
      return [componentNameForTable(table.name), componentSchemaFromLive(table, names)]
    }),
  )
  const { tables, migrationPlan } = reconcileDataModel({ doc: { components: { schemas } }, ...live })
  expect(tables.map(({ table, diffs }) => [table, diffs])).toEqual([
    ['orders', []],
    ['UserAccounts', []],
  ])
  // Equal columns are not enough: nothing may be planned for these tables either, such as an index
  // or a foreign key.
  expect(migrationPlan).toEqual([])
})

test.each(['sqlserver', 'oracle'] as const)('a parser of %s accepts the scripts', (dialect) => {
  for (const [name, doc] of [['hard', hardDocument], ...published()] as const) {
    const overrides: TableOverrides = dialect === 'oracle' ? { [`schema:${oddName}`]: 'odd table' } : {}
    const { sql } = deploymentScript(dialect, withTableNames(extractEntities(doc), overrides), {
      sampleRows: 2,
    })
    // This proves the grammar only. A reference to a table that does not exist would still pass
    // here.
    expect(syntaxErrors(sql, dialect), name).toEqual([])
  }
})
