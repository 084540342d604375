import type { JsonObject } from '../../base/record'
import { getDatabaseApi } from './database-api'
import { databaseErrorMessage } from './database-error-message'

interface QueryResult {
  columns: string[]
  rows: JsonObject[]
  rowCount: number
  /** The most rows that an answer holds. */
  capped: number
}

/** Runs one SELECT; the host refuses everything else. */
export async function runReadOnlyQuery(profileId: string, sql: string): Promise<QueryResult> {
  const api = getDatabaseApi()
  if (!api) throw new Error('Database connections are available in the desktop app only.')
  const { rows, columnsOut, rowCount, capped = 200, error } = await api.query(profileId, sql)
  if (!rows) throw new Error(databaseErrorMessage(error || 'Query failed.'))
  return {
    columns: columnsOut ?? Object.keys(rows[0] ?? {}),
    rows,
    rowCount: rowCount ?? rows.length,
    capped,
  }
}
