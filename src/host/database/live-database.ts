/*
 * Answers questions about one database, either from its catalogue or by running a single SELECT.
 * Catalogue reads and samples go through `#use`, which lends out an idle session or opens one and
 * keeps it for a minute afterwards; `query` opens its own and closes it. Raw rows are turned into
 * tables, keys, indexes or JSON-ready records here. The last table list is remembered, because it
 * decides which views and foreign keys are shown and which names may be put into a statement.
 */
import { isText } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import type { LiveRow } from '../../bridge/services/database'
import {
  type LiveColumn,
  type LiveForeignKey,
  type LiveIndex,
  type LiveTableName,
  qualifiedTableName,
} from '../../datamodel/core/live/live-table'
import { type DialectId, quoteLiveTable } from '../../datamodel/core/sql/dialects'
import type { Login, Rows, Session } from './drivers/driver'
import { openSession } from './drivers/open-session'
import { storedFunction } from './known-functions'
import { onlySelect } from './only-select'
import { plainValue } from './plain-value'
import { secretColumns } from './secret-columns'

/** The most rows that a query answers. */
export const rowCap = 200

/** How long a connection is kept for the next question. */
const idleMs = 60_000

/** What can be read of one database. Its connections open and close by themselves. */
export class LiveDatabase {
  readonly #dialect: DialectId
  readonly #login: Login
  /**
   * Only sessions that nobody is using, each with the timer that will end it. A session at work is
   * not in here.
   */
  readonly #idle = new Map<Session, NodeJS.Timeout>()
  /**
   * The last listing, undefined before the first one and after `columns` found nothing for a
   * listed table.
   */
  #tables: LiveTableName[] | undefined
  #isClosed = false

  constructor(dialect: DialectId, login: Login) {
    this.#dialect = dialect
    this.#login = login
  }

  /**
   * Ends the idle sessions; those still at work are ended by `#use` once they have answered. The
   * keys are copied because `#end` deletes from the map.
   */
  close(): void {
    this.#isClosed = true
    for (const session of [...this.#idle.keys()]) this.#end(session)
  }

  async listTables(): Promise<LiveTableName[]> {
    const { rows } = await this.#use((session) => session.read(session.catalogue.tables))
    const tables = rows.map(([schema, name, collation]) => ({
      ...tableName(schema, name),
      ...(isText(collation) && { otherCollation: collation }),
    }))
    // Who has tables of their own does not mean those that others let them see.
    const own = tables.filter(({ schema }) => schema === undefined)
    // An own table has no schema here. If there is at least one, tables of other schemas are left
    // out; if there is none, all are listed.
    this.#tables = own.length > 0 ? own : tables
    return this.#tables
  }

  /** Their qualified names: no new table can have one of them. */
  async views(): Promise<string[]> {
    const { rows } = await this.#use((session) => session.read(session.catalogue.views))
    const views = rows.map(([schema, name]) => tableName(schema, name))
    // Those of others stand in nobody's way, unless it is their tables that are listed.
    const schemas = new Set((this.#tables ?? (await this.listTables())).map(({ schema }) => schema))
    // With own tables the set holds just `undefined`, so only own views pass. An empty set means
    // that no table was listed, and then every view is returned.
    return views.filter(({ schema }) => schemas.size === 0 || schemas.has(schema)).map(qualifiedTableName)
  }

  /**
   * An empty answer can mean a dropped table or a missing right. Listing the tables again tells
   * them apart: `#find` throws for the first, and the line after it for the second.
   */
  async columns(qualifiedName: string): Promise<LiveColumn[]> {
    const table = await this.#find(qualifiedName)
    const { schema = null, name } = table
    const columns = await this.#use(async ({ read, catalogue }) => {
      // Schema and name are handed over beside the statement, not written into it; the schema is
      // null for an own table.
      const found = (await read(catalogue.columns, { names: { schema, name } })).rows.map(catalogue.toColumn)
      const { definition } = catalogue
      // Some catalogues need a second statement, run on the same session, to fill in what the
      // column rows lack.
      if (!definition || found.length === 0) return found
      const { rows } = await read(definition.of(quoteLiveTable(this.#dialect, table)))
      return definition.complete(found, String(rows[0]?.[1]))
    })
    if (columns.length > 0) return columns
    this.#tables = undefined
    // Fails when it has been dropped since the tables were listed.
    await this.#find(qualifiedName)
    throw new Error('This user may not see its columns.')
  }

  /** Of the listed tables. */
  async foreignKeys(): Promise<LiveForeignKey[]> {
    // Only the table that holds the key must be listed. The one it refers to may lie in another
    // schema, and then keeps that schema in its name.
    const listed = new Set((this.#tables ?? (await this.listTables())).map(qualifiedTableName))
    const { rows } = await this.#use((session) => session.read(session.catalogue.foreignKeys))
    return rows
      .map(([schema, table, column, refSchema, refTable, refColumn]) => ({
        table: qualifiedTableName(tableName(schema, table)),
        column: String(column),
        refTable: qualifiedTableName(tableName(refSchema, refTable)),
        refColumn: String(refColumn),
      }))
      .filter(({ table }) => listed.has(table))
  }

  /**
   * The catalogue gives one row per indexed column, and rows of the same table and index are
   * gathered into one entry. The columns keep the order of the rows: 'a' then 'b' under one index
   * name become `['a', 'b']`.
   */
  async indexes(): Promise<LiveIndex[]> {
    const { rows } = await this.#use((session) => session.read(session.catalogue.indexes))
    const indexes = new Map<string, LiveIndex>()
    for (const [schema, name, index, column, unique] of rows) {
      const table = qualifiedTableName(tableName(schema, name))
      // Index names can repeat between tables, so the table belongs to the key; as JSON the two
      // parts cannot run into each other.
      const key = JSON.stringify([table, index])
      const known = indexes.get(key) ?? { table, columns: [], unique: Boolean(unique) }
      indexes.set(key, known)
      known.columns.push(String(column))
    }
    return [...indexes.values()]
  }

  /**
   * `columns` comes first because it throws for a table that is gone or whose columns are hidden,
   * before any row is asked for.
   */
  async sample(qualifiedName: string, count: number): Promise<LiveRow[]> {
    const columns = await this.columns(qualifiedName)
    const table = quoteLiveTable(this.#dialect, await this.#find(qualifiedName))
    const found = await this.#use(({ read, catalogue }) => read(catalogue.firstRows(table, count, columns)))
    return records(found).rows
  }

  /** Runs one SELECT on a connection of its own, which leaves nothing behind. */
  async query(sql: string): Promise<{ columns: string[]; secretColumns: string[]; rows: LiveRow[] }> {
    // Throws before a connection is opened if the text is anything but one reading SELECT.
    const statement = onlySelect(sql, this.#dialect)
    const session = await openSession(this.#dialect, this.#login)
    try {
      const { functions } = session.catalogue
      // The text alone does not show which functions were written in this database, so their names
      // are read from its catalogue, where it has such a statement, before the SELECT runs.
      const call = functions && storedFunction(statement, this.#dialect, (await session.read(functions)).rows)
      if (call) {
        const advice = this.#dialect === 'oracle' ? ' A column needs its table before it.' : ''
        throw new Error(
          `“${call}” is a function that somebody wrote here, and may change something.${advice}`,
        )
      }
      const found = await session.read(statement, { limit: rowCap })
      // Secret columns are found under the names the server gave. `records` may rename a repeated
      // one, so the result is matched by position.
      const secret = new Set(secretColumns(statement, this.#dialect, found.columns))
      const { columns, rows } = records(found)
      return {
        columns,
        rows,
        secretColumns: columns.filter((_, index) => secret.has(found.columns[index]!)),
      }
    } finally {
      session.close()
    }
  }

  /** By its name in the catalogue: a text from outside never becomes a part of a statement. */
  async #find(qualifiedName: string): Promise<LiveTableName> {
    const isIt = (table: LiveTableName) => qualifiedTableName(table) === qualifiedName
    // A name that is not in the remembered list causes one new listing, which finds a table made
    // since then.
    const table = this.#tables?.find(isIt) ?? (await this.listTables()).find(isIt)
    if (!table) throw new Error(`Table '${qualifiedName}' doesn't exist`)
    return table
  }

  /**
   * Lends a session to `work`. Concurrent calls never share one: each takes it out of `#idle`
   * before its work begins, and it returns there only after success.
   */
  async #use<Result>(work: (session: Session) => Promise<Result>): Promise<Result> {
    const idle = [...this.#idle.keys()].find(({ isAlive }) => isAlive)
    const session = idle ?? (await openSession(this.#dialect, this.#login))
    // Stopping the timer first keeps it from closing the session in the middle of a slow answer.
    // For a new session both calls do nothing.
    clearTimeout(this.#idle.get(session))
    this.#idle.delete(session)
    try {
      const result = await work(session)
      // `unref` lets the process exit although a connection is still waiting for its minute to
      // pass.
      this.#idle.set(session, setTimeout(() => this.#end(session), idleMs).unref())
      // `close()` may have run during the work and could not see this session, so it is ended
      // here.
      if (this.#isClosed) this.#end(session)
      return result
    } catch (error) {
      // After a failure the state of the connection is unknown, so it is not kept. It has left
      // `#idle` already and has no timer.
      session.close()
      throw error
    }
  }

  #end(session: Session): void {
    clearTimeout(this.#idle.get(session))
    this.#idle.delete(session)
    session.close()
  }
}

/**
 * For a null schema the key is left out entirely, which is how the rest of the class recognises an
 * own table.
 */
const tableName = (schema: unknown, name: unknown): LiveTableName => ({
  ...(schema !== null && { schema: String(schema) }),
  name: String(name),
})

/** Two columns of one name both stay. */
function records({ columns, rows }: Rows): { columns: string[]; rows: LiveRow[] } {
  const names: string[] = []
  // Rows become objects, where a second `id` would overwrite the first. Each name is therefore
  // made unique among those before it.
  for (const column of columns) names.push(uniqueName(column, (name) => names.includes(name)))
  return {
    columns: names,
    rows: rows.map((row) => Object.fromEntries(names.map((name, index) => [name, plainValue(row[index])]))),
  }
}
