import { connect, type Socket } from 'node:net'
import { type Connection, createConnection } from 'mysql2'
import type { LiveColumn } from '../../../datamodel/core/live/live-table'
import { sqlDialects } from '../../../datamodel/core/sql/dialects'
import {
  type Catalogue,
  connectMs,
  type Login,
  longestValue,
  type ReadOptions,
  type Rows,
  type Session,
  shortened,
  statementSeconds,
} from './driver'
import { withDefinitions } from './mysql-definition'

/** Of MySQL, MariaDB and TiDB. */
export async function openMySql(login: Login): Promise<Session> {
  const { host, port, user, password, database, isEncrypted, ca, trustServerCertificate } = login
  const connection = createConnection({
    host,
    port,
    user,
    password,
    database: database || undefined,
    charset: 'utf8mb4',
    connectTimeout: connectMs,
    dateStrings: true,
    jsonStrings: true,
    supportBigNumbers: true,
    ...(isEncrypted && {
      ssl: { ca, rejectUnauthorized: !trustServerCertificate, verifyIdentity: !trustServerCertificate },
      // Node.js remembers on the socket whom it called, but only a name. For an address it would accept "localhost".
      stream: () => Object.assign(connect(port, host).setNoDelay(), { _host: host }),
    }),
  })
  let isAlive = true
  connection.on('end', () => {
    isAlive = false
  })
  await new Promise<void>((connected, failed) => {
    connection.on('error', (error) => {
      isAlive = false
      failed(error)
    })
    connection.on('connect', () => connected())
  })
  try {
    const { rows } = await read(connection, 'SELECT VERSION()')
    const version = String(rows[0]?.[0])
    const isMariaDb = version.includes('MariaDB')
    const patience = isMariaDb
      ? `max_statement_time = ${statementSeconds}`
      : `max_execution_time = ${statementSeconds * 1000}`
    // A server may begin each connection in its own way. Letters and mode decide how texts and names are quoted, which
    // has to be as it was understood here; a transaction left open could write, and nobody could alter what it has read.
    await read(connection, `SET NAMES utf8mb4, sql_mode = '', autocommit = 1, ${patience}`)
    // TiDB refuses this, and has no functions that could write.
    if (!version.includes('TiDB')) await read(connection, 'SET SESSION TRANSACTION READ ONLY')
    return {
      version,
      get isAlive() {
        return isAlive
      },
      catalogue: catalogue(isMariaDb, database),
      read: (sql, options) => read(connection, sql, options),
      // With a farewell: a server notes in its log who leaves without.
      close: () => connection.end(),
    }
  } catch (error) {
    connection.destroy()
    throw error
  }
}

async function read(connection: Connection, sql: string, { names, limit }: ReadOptions = {}): Promise<Rows> {
  const found: Rows = { columns: [], rows: [] }
  let fail = (_: Error) => {}
  // The server keeps the time itself, unless it no longer answers.
  const patience = setTimeout(
    () => {
      cut(connection)
      fail(new Error('ER_QUERY_TIMEOUT'))
    },
    (statementSeconds + 5) * 1000,
  )
  try {
    await new Promise<void>((done, failed) => {
      fail = failed
      // The end of the connection is told to nobody else.
      connection.on('error', fail)
      connection
        .query({ sql, values: names, namedPlaceholders: names !== undefined, rowsAsArray: true })
        .on('error', fail)
        .on('fields', (fields?: { name: string }[]) => {
          found.columns = fields?.map(({ name }) => name) ?? []
        })
        .on('result', (row) => {
          if (!Array.isArray(row) || found.rows.length === limit) return
          found.rows.push(row.map(shortened))
          if (found.rows.length !== limit) return
          cut(connection)
          done()
        })
        .on('end', () => done())
    })
    return found
  } finally {
    clearTimeout(patience)
    connection.off('error', fail)
  }
}

/** The driver alone would go on reading what the server sends, be it millions of rows. */
function cut(connection: Connection): void {
  connection.destroy()
  ;(connection as unknown as { stream: Socket }).stream.destroy()
}

/** Without a chosen database its user sees the tables of all. */
function catalogue(isMariaDb: boolean, database: string): Catalogue {
  const isChosen = database
    ? '= DATABASE()'
    : "NOT IN ('information_schema', 'mysql', 'performance_schema', 'sys')"
  return {
    tables: `SELECT NULLIF(table_schema, DATABASE()), table_name,
        IF(DATABASE() IS NULL OR table_collation = @@collation_database, NULL,
          CONCAT('CHARACTER SET ', @@character_set_database, ' COLLATE ', @@collation_database))
      FROM information_schema.tables
      WHERE table_schema ${isChosen} AND table_type IN ('BASE TABLE', 'SYSTEM VERSIONED') ORDER BY 1, 2`,
    views: `SELECT NULLIF(table_schema, DATABASE()), table_name FROM information_schema.tables
      WHERE table_schema ${isChosen} AND table_type IN ('VIEW', 'SEQUENCE') ORDER BY 1, 2`,
    columns: `SELECT column_name, column_type, is_nullable, column_key, ${isMariaDb ? holdsJson : 'FALSE'},
        character_set_name, collation_name
      FROM information_schema.columns c WHERE table_schema = ${schema} AND table_name = :name
      ORDER BY ordinal_position`,
    toColumn: ([name, type, nullable, key, isJson, letters, collation]) => ({
      name: String(name),
      // MariaDB adds how it stores the column: varchar(10) /*M!100301 COMPRESSED*/
      dataType: isJson ? 'json' : String(type).replace(/ \/\*M?!.*\*\/$/, ''),
      nullable: nullable === 'YES',
      isPrimaryKey: key === 'PRI',
      ...(collation !== null && { collation: `CHARACTER SET ${letters} COLLATE ${collation}` }),
    }),
    definition: { of: (table) => `SHOW CREATE TABLE ${table}`, complete: withDefinitions },
    foreignKeys: `SELECT NULLIF(table_schema, DATABASE()), table_name, column_name,
        NULLIF(referenced_table_schema, DATABASE()), referenced_table_name, referenced_column_name
      FROM information_schema.key_column_usage
      WHERE table_schema ${isChosen} AND referenced_table_name IS NOT NULL`,
    indexes: `SELECT NULLIF(table_schema, DATABASE()), table_name, index_name, column_name, non_unique = 0
      FROM information_schema.statistics WHERE table_schema ${isChosen} ORDER BY 1, 2, 3, seq_in_index`,
    functions: `SELECT NULL, routine_name FROM information_schema.routines
      WHERE routine_schema = DATABASE() AND routine_type = 'FUNCTION'`,
    firstRows: (table, count, columns) =>
      `SELECT ${columns.map(beginningOf).join(', ')} FROM ${table} LIMIT ${count}`,
  }
}

/** Whole files would take their time on the way here. */
function beginningOf({ name, dataType = '' }: LiveColumn): string {
  const column = sqlDialects.mysql.quoteIdent(name)
  const isLong = /^(?:json|(?:medium|long)?(?:text|blob))\b/.test(dataType)
  return isLong ? `LEFT(${column}, ${longestValue + 1}) AS ${column}` : column
}

const schema = 'COALESCE(:schema, DATABASE())'

/** MariaDB calls such a column a text that passes a check of the same name. */
const holdsJson = `EXISTS (SELECT 1 FROM information_schema.check_constraints j
  WHERE j.constraint_schema = ${schema} AND j.table_name = :name AND j.constraint_name = c.column_name
    AND j.check_clause LIKE 'json_valid(%')`
