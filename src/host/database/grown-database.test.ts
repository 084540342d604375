/*
 * Checks the whole migration path on a real MariaDB server: a shop database is loaded from an SQL
 * file, compared with its OpenAPI document, and the resulting statements are executed. A second
 * comparison must then leave nothing to run, and the rows read beforehand must come back
 * unchanged. One server and one root connection are shared by the helpers; they are opened before
 * the test and closed after it. Without MariaDB both the setup and the test are skipped.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Connection, createConnection, type RowDataPacket } from 'mysql2/promise'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { parseSpec } from '../../openapi/parse-spec'
import { compareDatabase, statementsOf } from './test/compare-database'
import { hasMariaDb, startMariaDb } from './test/maria-db-server'

const read = (name: string) => readFileSync(join(import.meta.dirname, 'test', name), 'utf8')

let server: Awaited<ReturnType<typeof startMariaDb>>
let shop: Connection

beforeAll(async () => {
  if (!hasMariaDb) return
  server = await startMariaDb(read('grown-shop.sql'))
  shop = await createConnection({ host: '127.0.0.1', port: server.port, user: 'root', database: 'shop' })
})

// Both variables are still unset when MariaDB is absent or the start failed, hence the optional
// calls.
afterAll(async () => {
  await shop?.end()
  await server?.stop()
})

const compared = () => compareDatabase(server.port, 'shop', parseSpec(read('grown-shop.yaml')).document)

const tableNames = async () =>
  (await ask("SHOW FULL TABLES WHERE table_type <> 'VIEW'")).map(([name]) => String(name))

/**
 * With `rowsAsArray` a row is an array by position, which lets the helpers above take `[name]`
 * from it. The `[0]` leaves out the column descriptions that mysql2 returns beside the rows.
 */
const ask = async (sql: string) => (await shop.query<RowDataPacket[][]>({ sql, rowsAsArray: true }))[0]

const columnsOf = async (table: string) =>
  (await ask(`SHOW COLUMNS FROM \`${table}\``)).map(([name]) => `\`${name}\``).join(', ')

test.skipIf(!hasMariaDb)(
  'a database that grew for years follows its document and loses nothing',
  async () => {
    const tables = await tableNames()
    expect(tables).toHaveLength(60)
    // The columns are named as they stand before the migration. A `SELECT *` would also return
    // columns that the plan adds, and the comparison of rows at the end would fail for a harmless
    // reason.
    const everything = await Promise.all(
      tables.map(async (table) => `SELECT ${await columnsOf(table)} FROM \`${table}\``),
    )
    const rows = await Promise.all(everything.map(ask))

    const plan = statementsOf(await compared())
    expect(plan.length).toBeGreaterThan(30)
    for (const statement of plan) await shop.query(statement)

    // What it had under another name is not made again.
    const made = (await tableNames()).filter((name) => !tables.includes(name))
    expect(made).toEqual([
      'device_readings',
      'event_photos',
      'gift_card_uses',
      'invoice_reminders',
      'loyalty_accounts',
      'metric_alarms',
      'open_order_calls',
      'pause_requests',
      'shifts',
      'stock_alerts',
      'supplier_ratings',
      'ticket_ratings',
      'update_customer_id_requests',
      'update_order_id_requests',
      'users',
    ])

    const next = await compared()
    expect(statementsOf(next)).toEqual([])
    // A view has this name.
    const missing = next.tables.filter(({ status }) => status === 'missing')
    expect(missing.map(({ table }) => table)).toEqual(['open_orders'])
    expect(next.migrationPlan).toContainEqual(
      expect.objectContaining({ kind: 'create_table', target: 'open_orders', requiresReview: true }),
    )
    // The same texts run again, so a dropped or renamed table or column fails here as well as a
    // changed value.
    expect(await Promise.all(everything.map(ask))).toEqual(rows)
  },
)
