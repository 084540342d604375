/*
 * Opens SQL Server sessions with tedious, and holds the catalogue queries and the conversion of
 * their results. A guarded connection is made, told whether it needs encryption, and connected;
 * the version is read through the same function as later statements. Each read wraps its SQL in a
 * transaction that is rolled back, gathers columns and rows from events and settles once the
 * request is over. Times lose their zone on the way, unless their type has one.
 */
import { Connection, Request, TYPES } from 'tedious'
import {
  type Catalogue,
  connectMs,
  type Login,
  longestValue,
  type ReadOptions,
  type Rows,
  type Session,
  statementSeconds,
} from './driver'

export async function openSqlServer(login: Login): Promise<Session> {
  const { host, port, user, password, database, isEncrypted, ca, trustServerCertificate } = login
  const connection = new GuardedConnection({
    server: host,
    authentication: { type: 'default', options: { userName: user, password } },
    options: {
      port,
      database: database || undefined,
      appName: 'Korrindal',
      // A server on this machine may insist on it, and shows a certificate that it made itself.
      encrypt: true,
      trustServerCertificate: trustServerCertificate || !isEncrypted,
      cryptoCredentialsDetails: { ca },
      connectTimeout: connectMs,
      // An unknown database would count as a passing trouble.
      maxRetriesOnTransientErrors: 0,
      requestTimeout: 0,
      readOnlyIntent: true,
      // The server cuts what is longer, and counts bytes.
      textsize: 2 * (longestValue + 1),
    },
  })
  // Has to be set before connect, as the login checks it. Encryption is asked for in any case;
  // this decides whether the login may go on without it.
  connection.needsEncryption = isEncrypted
  // Whoever waits for an answer hears of it, too.
  connection.on('error', () => {})
  await connect(connection)
  try {
    // CONCAT also turns the property, which has no fixed type, into plain text.
    const { rows } = await read(connection, "SELECT CONCAT('SQL Server ', SERVERPROPERTY('ProductVersion'))")
    return {
      version: String(rows[0]?.[0]),
      // Read at each access, so it also turns false when the server ends the connection.
      get isAlive() {
        return !connection.closed
      },
      catalogue,
      read: (sql, options) => read(connection, sql, options),
      close: () => connection.close(),
    }
  } catch (error) {
    // The caller gets no session that it could close, so the connection is closed here.
    connection.close()
    throw error
  }
}

/**
 * Steps into two internal methods of tedious, so a new version of the driver may need a look at
 * both.
 */
class GuardedConnection extends Connection {
  /**
   * Required unless somebody says otherwise: a connection that is never told refuses to log in
   * unencrypted.
   */
  needsEncryption = true

  /** The driver would log in unencrypted at a server, or whoever answers in its place, that has no encryption. */
  override sendLogin7Packet(): void {
    // The last moment before user and password leave. By now the greeting has settled whether
    // there is TLS.
    if (this.needsEncryption && !this.messageIo.tlsNegotiationComplete)
      throw new Error('The server offers no encryption.')
    super.sendLogin7Packet()
  }

  /** Nobody else hears of an answer that can't be read, and it would end the program. */
  override createTokenStreamParser(...args: Parameters<Connection['createTokenStreamParser']>) {
    const tokens = super.createTokenStreamParser(...args)
    tokens.parser.on('error', (error) => {
      // Node.js throws when "error" is emitted and nobody listens, so it is passed on only where
      // somebody does.
      if (tokens.listenerCount('error') > 0) tokens.emit('error', error)
      // With its socket the connection ends, and so whoever waits for an answer gets an error and
      // doesn't wait on.
      this.socket?.destroy(error)
    })
    return tokens
  }
}

/** Resolves once it can be asked. */
const connect = (connection: Connection) =>
  new Promise<void>((connected, failed) => {
    // 'Cannot open database "shoq" requested by the login.' is kept up to the closing quote. A
    // message without a quoted name, or with a full stop before it, gives the fixed text.
    let unknownDatabase: string | undefined
    connection.on('errorMessage', ({ number, message }) => {
      // What follows it, and becomes the error, says that the login failed.
      if (number === 4060) unknownDatabase = /^[^.]*"[^"]*"/.exec(message)?.[0] ?? 'Cannot open database'
    })
    connection.connect((error) => {
      if (!error) return connected()
      // A failed login leaves nothing open; the message of the unknown database then goes before
      // the driver's own error.
      connection.close()
      failed(unknownDatabase ? new Error(unknownDatabase) : error)
    })
  })

/** SQL Server knows no transaction that only reads, so nothing of this one stays. */
export const readingOnly = (sql: string, limit: number): string =>
  `SET XACT_ABORT ON; SET ROWCOUNT ${limit}; BEGIN TRANSACTION;\n${sql};\nROLLBACK TRANSACTION; SET ROWCOUNT 0;`

/**
 * Collects a whole result before it resolves, and a failure gives no rows at all. A limit of 0
 * becomes SET ROWCOUNT 0, which means no limit.
 */
const read = (connection: Connection, sql: string, { names = {}, limit = 0 }: ReadOptions = {}) =>
  new Promise<Rows>((resolve, reject) => {
    const found: Rows = { columns: [], rows: [] }
    // Called once, when the request has ended in whatever way, so the timer is cleared here for
    // success and failure alike. It runs only after patience below has its value.
    const request = new Request(readingOnly(sql, limit), (error) => {
      clearTimeout(patience)
      if (error) reject(error)
      else resolve(found)
    })
    // The driver's own limit ends with the first bytes of an answer.
    const patience = setTimeout(() => connection.cancel(), statementSeconds * 1000)
    // Names come without the @ that the SQL puts before them, and each value is sent as text.
    for (const [name, value] of Object.entries(names)) request.addParameter(name, TYPES.NVarChar, value)
    request.on('columnMetadata', (columns) => {
      // Object.values serves for a list of columns as well as for an object of them.
      found.columns = Object.values(columns).map(({ colName }) => colName)
    })
    request.on('row', (columns: { value: unknown; metadata: { type: { name: string } } }[]) => {
      found.rows.push(columns.map(({ value, metadata }) => withoutZone(value, metadata.type.name)))
    })
    // Columns and rows are reported by events, so the listeners have to be in place before this.
    connection.execSql(request)
  })

/** The driver takes every time for one in UTC, also of columns that know no zone. */
export function withoutZone(value: unknown, type: string): unknown {
  // Null and everything that isn't a time pass unchanged. A DateTimeOffset does mean a moment, so
  // it stays a Date.
  if (!(value instanceof Date) || type === 'DateTimeOffset') return value
  // The text has the date in its first 10 characters, then a T, then the time from position 11:
  // half past ten gives "10:30:00.000" for Time, and date and time with a space between them for
  // types such as DateTime2.
  const text = value.toISOString().slice(0, -1)
  if (type === 'Date') return text.slice(0, 10)
  return type === 'Time' ? text.slice(11) : text.replace('T', ' ')
}

export const catalogue: Catalogue = {
  tables: `SELECT SCHEMA_NAME(schema_id), name FROM sys.tables WHERE is_ms_shipped = 0 ORDER BY 1, 2`,
  views: `SELECT SCHEMA_NAME(schema_id), name FROM sys.objects
    WHERE is_ms_shipped = 0 AND type <> 'U' AND parent_object_id = 0 ORDER BY 1, 2`,
  columns: `SELECT c.name, COALESCE(TYPE_NAME(c.system_type_id), TYPE_NAME(c.user_type_id)), c.max_length, c.precision,
      c.scale, c.is_nullable, CASE WHEN EXISTS (
        SELECT 1 FROM sys.index_columns k
        JOIN sys.indexes i ON i.object_id = k.object_id AND i.index_id = k.index_id AND i.is_primary_key = 1
        WHERE k.object_id = c.object_id AND k.column_id = c.column_id) THEN 1 ELSE 0 END,
      c.collation_name, CASE WHEN EXISTS (
        SELECT 1 FROM sys.index_columns k
        JOIN sys.indexes i ON i.object_id = k.object_id AND i.index_id = k.index_id
          AND i.is_unique = 1 AND i.has_filter = 0 AND i.is_disabled = 0
        WHERE k.object_id = c.object_id AND k.column_id = c.column_id AND k.key_ordinal = 1 AND NOT EXISTS (
          SELECT 1 FROM sys.index_columns o
          WHERE o.object_id = k.object_id AND o.index_id = k.index_id AND o.key_ordinal = 2)) THEN 1 ELSE 0 END
    FROM sys.columns c WHERE c.object_id = OBJECT_ID(CONCAT(QUOTENAME(@schema), '.', QUOTENAME(@name)))
    ORDER BY c.column_id`,
  // Collation is null for columns that hold no text, and is then left out. The last value is 1
  // only where the column alone makes up a unique index that has no filter and isn't disabled; a
  // second key column rules an index out.
  toColumn: ([name, type, length, precision, scale, nullable, isKey, collation, isReferable]) => ({
    name: String(name),
    dataType: typeText(String(type), Number(length), Number(precision), Number(scale)),
    nullable: Boolean(nullable),
    isPrimaryKey: Boolean(isKey),
    ...(collation !== null && { collation: `COLLATE ${collation}` }),
    isReferable: Boolean(isReferable),
  }),
  foreignKeys: `SELECT OBJECT_SCHEMA_NAME(k.parent_object_id), OBJECT_NAME(k.parent_object_id),
      COL_NAME(k.parent_object_id, k.parent_column_id), OBJECT_SCHEMA_NAME(k.referenced_object_id),
      OBJECT_NAME(k.referenced_object_id), COL_NAME(k.referenced_object_id, k.referenced_column_id)
    FROM sys.foreign_key_columns k
    JOIN sys.foreign_keys f ON f.object_id = k.constraint_object_id WHERE f.is_disabled = 0`,
  indexes: `SELECT OBJECT_SCHEMA_NAME(i.object_id), OBJECT_NAME(i.object_id), i.name,
      COL_NAME(k.object_id, k.column_id), i.is_unique
    FROM sys.indexes i
    JOIN sys.index_columns k ON k.object_id = i.object_id AND k.index_id = i.index_id AND k.key_ordinal > 0
    JOIN sys.tables t ON t.object_id = i.object_id AND t.is_ms_shipped = 0
    WHERE i.is_disabled = 0 AND (i.has_filter = 0 OR (
        i.filter_definition NOT LIKE '%[=<>]%' AND i.filter_definition NOT LIKE '% IN (%'
        AND i.filter_definition NOT LIKE '% IS NULL%'))
    ORDER BY 1, 2, 3, k.key_ordinal`,
  // Long values need no shortening in the SQL, since the connection's textsize makes the server
  // cut them.
  firstRows: (table, count) => `SELECT TOP (${count}) * FROM ${table}`,
}

/**
 * Writes a type with its size. An nvarchar of 100 bytes becomes nvarchar(50), and a length of -1
 * stands for max.
 */
function typeText(type: string, length: number, precision: number, scale: number): string {
  // The catalogue counts bytes.
  if (/^n(?:var)?char$/.test(type)) return `${type}(${length < 0 ? 'max' : length / 2})`
  // One byte is one unit of the declared length here, so varchar with 50 stays varchar(50).
  if (/^(?:var)?(?:char|binary)$/.test(type)) return `${type}(${length < 0 ? 'max' : length})`
  if (/^(?:decimal|numeric)$/.test(type)) return `${type}(${precision},${scale})`
  // These have the digits of their seconds as scale, as in datetime2(3). Others, int or date,
  // stand without a size.
  return /^(?:datetime2|datetimeoffset|time)$/.test(type) ? `${type}(${scale})` : type
}
