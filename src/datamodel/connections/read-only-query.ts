import type { LiveRow } from '../../bridge/services/database'
import { getDatabaseApi } from './database-api'
import { databaseErrorMessage } from './database-error-message'

interface QueryResult {
  columns: string[]
  /** Those that show secrets, whatever they are called here. */
  secretColumns: string[]
  rows: LiveRow[]
  rowCount: number
  /** The most rows that an answer holds. */
  capped: number
}

/** Runs one SELECT; the host refuses everything else. */
export async function runReadOnlyQuery(profileId: string, sql: string): Promise<QueryResult> {
  const api = getDatabaseApi()
  if (!api) throw new Error('Database connections are available in the desktop app only.')
  const answer = await api.query(profileId, sql)
  if (!answer.success) throw new Error(databaseErrorMessage(answer.error || 'Query failed.'))
  const { columnsOut: columns, secretColumns, rows, rowCount, capped } = answer
  return { columns, secretColumns, rows, rowCount, capped }
}
