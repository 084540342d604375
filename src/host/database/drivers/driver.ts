import type { LiveColumn } from '../../../datamodel/core/live/live-table'

/** All that a driver needs to log in. */
export interface Login {
  host: string
  port: number
  user: string
  password: string
  database: string
  isEncrypted: boolean
  trustServerCertificate: boolean
  /** Of the authorities to trust, as PEM; else those that Node.js trusts. */
  ca?: string
  walletLocation?: string
}

export interface Rows {
  columns: string[]
  rows: unknown[][]
}

export interface ReadOptions {
  /** For the statements of the catalogue that ask about one table. */
  names?: { schema?: string | null; name?: string }
  /** Ends a SELECT of any length after so many rows. Nothing else may be asked of the session then. */
  limit?: number
}

/** One connection, which can only read and lets no statement run for ever. */
export interface Session {
  /** What the server says that it is. */
  version: string
  /** False once the connection is gone. */
  readonly isAlive: boolean
  catalogue: Catalogue
  read(sql: string, options?: ReadOptions): Promise<Rows>
  close(): void
}

/** How to ask for the tables of a database. A missing schema means the user's own. */
export interface Catalogue {
  /** Rows of schema and name, and of the collation that texts of new tables have, where those of this table differ. */
  tables: string
  /** The same of views, and of all else whose names no table can have. */
  views: string
  columns: string
  toColumn(row: unknown[]): LiveColumn
  /** What shows the definition of a table, where the columns' rows don't tell all. */
  definition?: {
    of(table: string): string
    complete(columns: LiveColumn[], definition: string): LiveColumn[]
  }
  /** Rows of schema, table and column, and of those that they refer to. */
  foreignKeys: string
  /** Rows of schema, table, index, column and whether its values are unique; the columns in their order. */
  indexes: string
  /** Rows of owner and name of functions that users have written, where a statement can call one without its owner. */
  functions?: string
  firstRows(table: string, count: number, columns: readonly LiveColumn[]): string
}

export const connectMs = 15_000
export const statementSeconds = 30

/** Of a value, what is shown: nobody reads further, and a table of files would fill the memory. */
export const longestValue = 10_000

/** One character or byte more than that tells that there is more. A copy: a part of a text or buffer keeps the whole. */
export function shortened(value: unknown): unknown {
  if (Buffer.isBuffer(value)) return Buffer.from(value.subarray(0, longestValue + 1))
  if (typeof value !== 'string' || value.length <= longestValue) return value
  return Buffer.from(value.slice(0, longestValue + 1), 'utf16le').toString('utf16le')
}
