/*
 * Compares API documents with real MariaDB databases that hold the same things under other names
 * and types. For each application it notes all values, runs the statements of the plan, then those
 * left for review, and checks that tables and values are as before. A second comparison must then
 * find nothing more to do. Without MariaDB the tests are skipped.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createConnection, type RowDataPacket } from 'mysql2/promise'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { compareDatabase, statementsOf } from './test/compare-database'
import { hasMariaDb, startMariaDb } from './test/maria-db-server'

let server: Awaited<ReturnType<typeof startMariaDb>>

beforeAll(async () => {
  if (!hasMariaDb) return
  server = await startMariaDb(readFileSync(join(import.meta.dirname, 'test/applications.sql'), 'utf8'))
})

// The server is undefined where no MariaDB was found, and this hook may run all the same.
afterAll(() => server?.stop())

/**
 * Also stands for plain whole numbers below, such as views, quantity or born.
 */
const id = { type: 'integer', format: 'int64' }
const text = { type: 'string' }
const number = { type: 'number' }
const flag = { type: 'boolean' }
const moment = { type: 'string', format: 'date-time' }
const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
const listOf = (name: string) => ({ type: 'array', items: ref(name) })
/**
 * A null among the values says that the choice may be missing.
 */
const choice = (...values: unknown[]) => ({ type: 'string', enum: values })

/** What the documents of the applications say: their own words for what the tables hold in another way. */
const documents: Record<string, Record<string, object>> = {
  forum: {
    User: {
      ...{ userId: id, username: text, email: text, isBanned: flag, joined: moment, zip: id },
      ...{ rankLevel: choice('guest', 'member', 'moderator'), topics: listOf('Topic') },
    },
    Topic: {
      ...{ id, title: text, user: ref('User'), views: id, tags: listOf('Tag'), posts: listOf('Post') },
      ...{ state: choice('open', 'closed', null), kind: choice('talk', 'question') },
    },
    Post: { id, topic: ref('Topic'), user: ref('User'), body: text, posted: { ...text, format: 'date' } },
    Tag: { id, name: text },
  },
  store: {
    Customer: {
      id,
      name: text,
      vip: flag,
      addresses: listOf('Address'),
      createdAt: moment,
      mood: choice('froh', '嬉しい'),
    },
    Address: { id, city: text, customers: listOf('Customer') },
    Product: {
      ...{
        id,
        name: text,
        price: { ...number, format: 'double' },
        weight: number,
        options: { type: 'object' },
      },
      ...{ status: choice('active', 'draft', '東京', null), released: { ...text, format: 'date' } },
      categories: listOf('Category'),
    },
    Category: { id, name: text },
    Order: { id, customer: ref('Customer'), state: choice('new', 'paid'), products: listOf('Product') },
    OrderItem: { id, order: ref('Order'), product: ref('Product'), quantity: id },
  },
  tracker: {
    User: { id: { ...text, format: 'uuid' }, login: text, locale: text, projects: listOf('Project') },
    Project: { id, name: text, due: { ...text, format: 'date' }, archived: flag, issues: listOf('Issue') },
    Issue: {
      ...{ id, subject: text, estimate: id, closedOn: moment, labels: listOf('Label') },
      priority: choice('low', 'normal', 'high'),
    },
    Label: { id, name: text, issues: listOf('Issue') },
  },
  club: {
    Member: {
      ...{ id, name: text, born: id, days: { type: 'array', items: choice('mon', 'wed', 'sat') } },
      ...{ hobbies: { type: 'array', items: text }, phones: { type: 'array', items: text } },
      ...{ teams: listOf('Team'), refereedMatches: listOf('Match') },
      ...{ card: ref('Card'), mentors: listOf('Member'), pupils: listOf('Member') },
    },
    Card: { id, code: text },
    Team: { id, name: text, homeMatches: listOf('Match'), players: listOf('Member') },
    Match: { id, host: ref('Team') },
  },
}

/**
 * The tables above list bare properties; this wraps them as the schemas of an OpenAPI document.
 */
const schemasOf = (name: string) =>
  Object.fromEntries(Object.entries(documents[name]!).map(([key, properties]) => [key, { properties }]))

test.skipIf(!hasMariaDb).each(Object.keys(documents))(
  'the database of a %s has what its document describes, and keeps each value',
  async (name) => {
    // With dateStrings the driver hands dates over as text, so no time zone of the test machine
    // can shift them.
    const connection = await createConnection({
      ...{ host: '127.0.0.1', port: server.port, user: 'root', database: name },
      dateStrings: true,
    })
    // Rows come as arrays, which lets the callers take columns by position, whatever the server
    // calls them.
    const ask = async (sql: string) =>
      (await connection.query<RowDataPacket[][]>({ sql, rowsAsArray: true }))[0]
    const names = async () => (await ask('SHOW TABLES')).map(([table]) => String(table))
    const tables = await names()
    // Filled once, before anything is changed: a column that the plan adds is not compared, but
    // one that it drops or renames makes the later SELECT fail.
    const columns = new Map<string, string>()
    for (const table of tables) {
      const rows = await ask(`SHOW COLUMNS FROM ${table}`)
      // CONCAT has the server turn each value into text, so a column may change its type as long
      // as the value reads the same. NULL stays NULL.
      columns.set(table, rows.map(([column]) => `CONCAT(${column})`).join(', '))
    }
    // The pattern needs a digit before and the closing quote after, so "300.0000" becomes "300"
    // and "2024-01-05 00:00:00" becomes "2024-01-05", while "3.50" stays.
    const values = async () => {
      const rows = await Promise.all([...columns].map(([table, list]) => ask(`SELECT ${list} FROM ${table}`)))
      // A whole number may stand there as 300.0000 and a day with its midnight.
      return JSON.parse(JSON.stringify(rows).replace(/(?<=\d)\.0+(?=")| 00:00:00(?:\.0+)?(?=")/g, ''))
    }
    const before = await values()

    const doc = { components: { schemas: schemasOf(name) } }
    const plan = await compareDatabase(server.port, name, doc)
    const statements = statementsOf(plan)
    // The only thing that one of them lacks.
    expect(statements.filter((sql) => !sql.includes('COLUMN `mood`'))).toEqual([])
    // One after the other, as a later statement may build on an earlier one.
    for (const statement of statements) await connection.query(statement)
    // No table may be added or lost: all that the document describes has to be found in the tables
    // that are there.
    expect(await names()).toEqual(tables)

    // Somebody runs what is left for review, too: the server may refuse it, but nothing becomes another value.
    const reviewed = plan.migrationPlan.flatMap(({ sql }) => sql).filter((sql) => sql.startsWith('--'))
    // What is left for review is commented out. Of each such entry this takes the first line that
    // holds an ALTER TABLE, without its leading dashes, so that it can run.
    const changes = reviewed.flatMap((sql) => /^-- (ALTER TABLE .*)/m.exec(sql)?.[1] ?? [])
    // A refusal is fine here; what counts is the comparison of values below.
    for (const statement of changes) await connection.query(statement).catch(() => {})
    expect(await values()).toEqual(before)

    // Once applied, the plan must be settled: a statement that came back here would come back with
    // every comparison.
    const next = await compareDatabase(server.port, name, doc)
    expect(statementsOf(next)).toEqual([])
    // Looks at the whole plan, so a change of type or a new table may not even be proposed for
    // review.
    expect(next.migrationPlan.flatMap(({ sql }) => sql).filter((sql) => /MODIFY|CREATE/.test(sql))).toEqual(
      [],
    )
    await connection.end()
  },
)
