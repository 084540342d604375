/*
 * Opens Oracle sessions whose reads each run in a read-only transaction of their own, and holds
 * the catalogue queries that describe tables, columns, keys and indexes. A login becomes a connect
 * string, then a connection with a time limit, then a session that passes its statements to read.
 * Values are converted while they are fetched, by a table that goes by the database type. The rows
 * of the column query pass through toColumn, which writes the type as it would stand in a table's
 * definition.
 */
import oracledb from 'oracledb'
import {
  type Catalogue,
  connectMs,
  type Login,
  type ReadOptions,
  type Rows,
  type Session,
  shortened,
  statementSeconds,
} from './driver'

export async function openOracle(login: Login): Promise<Session> {
  // The two timeouts of the login are given in seconds, hence the division, while callTimeout
  // below counts milliseconds.
  const connection = await oracledb.getConnection({
    user: login.user,
    password: login.password,
    connectString: connectString(login),
    walletLocation: login.walletLocation || undefined,
    connectTimeout: connectMs / 1000,
    transportConnectTimeout: connectMs / 1000,
  } as oracledb.ConnectionAttributes)
  // Holds for each round trip to the server, and for all later statements of this connection.
  connection.callTimeout = statementSeconds * 1000
  return {
    version: `Oracle ${connection.oracleServerVersionString}`,
    // Asked anew at each access, so a session that is kept notices when its connection has gone.
    get isAlive() {
      return connection.isHealthy()
    },
    catalogue,
    read: (sql, options) => read(connection, sql, options),
    // Nobody waits for the farewell, so a failure of it is swallowed here; it would else be an
    // unhandled rejection.
    close: () => void connection.close().catch(() => {}),
  }
}

/** Its parts must not bring further settings with them. */
export function connectString({ host, port, database, isEncrypted }: Login): string {
  // Brackets and equals signs are what gives the connect string its structure, so a host like
  // "db)(PORT=1" is refused. Colons are let through for IPv6. An empty host fails too, since at
  // least one character is needed.
  if (!/^[\w.:-]+$/.test(host)) throw new Error(`ENOTFOUND: “${host}” is no name of a host.`)
  // Names of services may hold $ and #, but a colon is refused here.
  if (!/^[\w.$#-]+$/.test(database))
    throw new Error(`Unknown database: “${database}” is no name of a service.`)
  // Host db1, port 1521 and no encryption give (ADDRESS=(PROTOCOL=tcp)(HOST=db1)(PORT=1521)).
  const address = `(ADDRESS=(PROTOCOL=${isEncrypted ? 'tcps' : 'tcp'})(HOST=${host})(PORT=${port}))`
  return `(DESCRIPTION=${address}(CONNECT_DATA=(SERVICE_NAME=${database})))`
}

/**
 * Runs one statement between the start of a read-only transaction and a rollback. Without a limit,
 * maxRows is 0, which the driver takes as no limit.
 */
async function read(
  connection: oracledb.Connection,
  sql: string,
  { names = {}, limit = 0 }: ReadOptions = {},
): Promise<Rows> {
  // Oracle accepts this only as the first statement of a transaction, so the one before must have
  // ended.
  await connection.execute('SET TRANSACTION READ ONLY')
  try {
    const { metaData, rows } = await connection.execute<unknown[]>(sql, names, {
      outFormat: oracledb.OUT_FORMAT_ARRAY,
      maxRows: limit,
      // A type that isn't in the table gives undefined, and the driver then fetches it in its
      // usual way.
      fetchTypeHandler: ({ dbType }) => fetched.get(dbType!),
    })
    return { columns: metaData?.map(({ name }) => name) ?? [], rows: rows ?? [] }
  } finally {
    // Nothing was written, but this ends the transaction also after a failure, so that the next
    // read can begin its own.
    await connection.rollback()
  }
}

const { DB_TYPE_NUMBER, DB_TYPE_CLOB, DB_TYPE_NCLOB, DB_TYPE_BLOB, DB_TYPE_DATE, DB_TYPE_TIMESTAMP } =
  oracledb

/** What the driver would else give as a stream, a rounded number or a time in this machine's zone. */
const fetched = new Map<oracledb.DbType, oracledb.FetchTypeResponse>([
  [DB_TYPE_NUMBER, { type: oracledb.STRING, converter: exactNumber }],
  [DB_TYPE_CLOB, { type: oracledb.STRING, converter: shortened }],
  [DB_TYPE_NCLOB, { type: oracledb.STRING, converter: shortened }],
  [DB_TYPE_BLOB, { type: oracledb.BUFFER, converter: shortened }],
  [DB_TYPE_DATE, { converter: localTime }],
  [DB_TYPE_TIMESTAMP, { converter: localTime }],
])

/** A number where it can hold all digits. */
export function exactNumber(text: unknown): unknown {
  // "12.5" survives the way to a number and back, so it becomes 12.5. "12345678901234567890" comes
  // back with other last digits and stays text, as does a spelling like "1.0". Null isn't equal to
  // "0" and is returned as it is.
  return String(Number(text)) === text ? Number(text) : text
}

function localTime(time: unknown): unknown {
  if (!(time instanceof Date)) return time
  // toISOString writes UTC, so the time is moved first to make it show the local clock. Two hours
  // east of UTC the offset is -120 minutes: 10:00 there is 08:00 in UTC, two hours are added, and
  // the text says 10:00 again. Null has already been returned above.
  const shifted = new Date(time.getTime() - time.getTimezoneOffset() * 60_000)
  return shifted.toISOString().slice(0, -1).replace('T', ' ')
}

/**
 * Compared by NULLIF in the queries, so that the user's current schema appears as NULL and others
 * by name.
 */
const own = "SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')"
/**
 * Leaves out the accounts that Oracle brings with it.
 */
const ofUsers = "IN (SELECT username FROM all_users WHERE oracle_maintained = 'N')"

/**
 * The queries expect their values as :schema and :name; without a schema, NVL takes the current
 * one. The order of the selected values is fixed, since toColumn tells them apart by position
 * alone.
 */
export const catalogue: Catalogue = {
  tables: `SELECT NULLIF(owner, ${own}), table_name FROM all_tables
    WHERE owner ${ofUsers} AND nested = 'NO' AND secondary = 'N' AND dropped = 'NO' ORDER BY 1, 2`,
  views: `SELECT NULLIF(owner, ${own}), object_name FROM all_objects WHERE owner ${ofUsers}
      AND object_type IN ('VIEW', 'SEQUENCE', 'SYNONYM', 'PROCEDURE', 'FUNCTION', 'PACKAGE', 'TYPE') ORDER BY 1, 2`,
  columns: `SELECT c.column_name, c.data_type, c.data_length, c.char_length, c.char_used, c.data_precision, c.data_scale,
      c.nullable, (
        SELECT COUNT(*) FROM all_constraints p
        JOIN all_cons_columns k ON k.owner = p.owner AND k.constraint_name = p.constraint_name
        WHERE p.constraint_type = 'P' AND p.owner = c.owner AND p.table_name = c.table_name
          AND k.column_name = c.column_name), (
        SELECT COUNT(*) FROM all_constraints p
        JOIN all_cons_columns k ON k.owner = p.owner AND k.constraint_name = p.constraint_name
        WHERE p.constraint_type IN ('P', 'U') AND p.status = 'ENABLED' AND p.owner = c.owner
          AND p.table_name = c.table_name AND k.column_name = c.column_name AND NOT EXISTS (
            SELECT 1 FROM all_cons_columns o
            WHERE o.owner = p.owner AND o.constraint_name = p.constraint_name AND o.position = 2))
    FROM all_tab_columns c WHERE c.owner = NVL(:schema, ${own}) AND c.table_name = :name ORDER BY c.column_id`,
  // The last two values are counts of constraints. A column in a primary key of two columns has
  // isKey 1, but that key adds nothing to uniqueKeys: only a key of a single column can be
  // referred to by that column alone.
  toColumn: ([name, type, bytes, characters, unit, precision, scale, nullable, isKey, uniqueKeys]) => ({
    name: String(name),
    dataType: typeText(String(type), { bytes, characters, unit, precision, scale }),
    nullable: nullable === 'Y',
    isPrimaryKey: Number(isKey) > 0,
    isReferable: Number(uniqueKeys) > 0,
  }),
  foreignKeys: `SELECT NULLIF(c.owner, ${own}), c.table_name, a.column_name,
      NULLIF(b.owner, ${own}), b.table_name, b.column_name
    FROM all_constraints c
    JOIN all_cons_columns a ON a.owner = c.owner AND a.constraint_name = c.constraint_name
    JOIN all_cons_columns b
      ON b.owner = c.r_owner AND b.constraint_name = c.r_constraint_name AND b.position = a.position
    WHERE c.constraint_type = 'R' AND c.status = 'ENABLED' AND c.owner ${ofUsers}`,
  indexes: `SELECT NULLIF(i.table_owner, ${own}), i.table_name, i.index_name, k.column_name,
      CASE i.uniqueness WHEN 'UNIQUE' THEN 1 ELSE 0 END
    FROM all_indexes i
    JOIN all_ind_columns k ON k.index_owner = i.owner AND k.index_name = i.index_name
    WHERE i.table_owner ${ofUsers} ORDER BY 1, 2, 3, k.column_position`,
  functions: `WITH written AS (
      SELECT owner, object_name AS name FROM all_objects
      WHERE object_type IN ('FUNCTION', 'PACKAGE') AND owner ${ofUsers}
    ), named AS (
      SELECT owner, name FROM written UNION ALL
      SELECT s.owner, s.synonym_name FROM all_synonyms s
      JOIN written w ON w.owner = s.table_owner AND w.name = s.table_name
    )
    SELECT owner, name FROM named UNION ALL
    SELECT NULL, name FROM named WHERE owner IN ('PUBLIC', ${own})`,
  // No list of columns is needed, as long values are shortened by the converters when they are
  // fetched.
  firstRows: (table, count) => `SELECT * FROM ${table} FETCH FIRST ${count} ROWS ONLY`,
}

/**
 * Writes a type with its size: VARCHAR2 with unit C and 20 characters becomes VARCHAR2(20 CHAR),
 * with another unit and 20 bytes VARCHAR2(20 BYTE). National types are measured in characters, so
 * they need no unit.
 */
function typeText(
  type: string,
  size: Record<'bytes' | 'characters' | 'unit' | 'precision' | 'scale', unknown>,
) {
  const { bytes, characters, unit, precision, scale } = size
  if (/^N(?:VAR)?CHAR/.test(type)) return `${type}(${characters})`
  if (/^(?:VAR)?CHAR/.test(type)) return `${type}(${unit === 'C' ? `${characters} CHAR` : `${bytes} BYTE`})`
  if (type === 'RAW') return `RAW(${bytes})`
  if (type !== 'NUMBER') return type
  // An INTEGER has a scale alone.
  const digits = precision ?? (scale === null ? null : 38)
  // Neither precision nor scale was declared, so the plain NUMBER is the whole type.
  if (digits === null) return type
  // Precision 10 and scale 2 give NUMBER(10,2). No precision and scale 0 give NUMBER(38).
  return Number(scale) === 0 ? `NUMBER(${digits})` : `NUMBER(${digits},${scale})`
}
