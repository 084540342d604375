import {
  type LiveForeignKey,
  type LiveIndex,
  type LiveTable,
  qualifiedTableName,
} from '../core/live/live-table'
import { getDatabaseApi } from './database-api'

/** All tables of a database as they were at one moment. */
export interface CatalogSnapshot {
  tables: LiveTable[]
  views?: string[]
  foreignKeys: LiveForeignKey[]
  /** None where the database does not tell. */
  indexes?: LiveIndex[]
  profileId: string
  capturedAt: string
}

const mostTables = 500

/** Reads the catalogue whole or not at all: half of it would show the other half as missing. */
export async function captureCatalogSnapshot(
  profileId: string,
  signal?: AbortSignal,
): Promise<CatalogSnapshot> {
  const api = getDatabaseApi()
  if (!api) throw new Error('Database connections require the desktop app.')
  const ask = async <Reply>(request: () => Promise<Reply>): Promise<Reply> => {
    throwIfCanceled(signal)
    const answer = await request()
    throwIfCanceled(signal)
    return answer
  }

  const { tables: names, views, error } = await ask(() => api.listTables(profileId))
  if (!names) throw new Error(error || 'Could not read database tables.')
  if (names.length > mostTables) {
    throw new Error(
      `The database has more than ${mostTables} tables. Use a scoped database profile for a complete comparison.`,
    )
  }
  const known = new Set<string>()
  for (const { name } of names) {
    if (known.has(name.toLowerCase())) {
      throw new Error(
        `Ambiguous table name ${name} across schemas. Use a database profile scoped to one schema.`,
      )
    }
    known.add(name.toLowerCase())
  }

  const tables: LiveTable[] = []
  for (const table of names) {
    const name = qualifiedTableName(table)
    const { columns = [], error } = await ask(() => api.tableColumns(profileId, name))
    if (columns.length === 0) {
      throw new Error(`Could not read ${name}: ${error || 'column metadata unavailable'}`)
    }
    tables.push({ ...table, columns })
  }
  const { foreignKeys, error: failure } = await ask(() => api.listForeignKeys(profileId))
  if (!foreignKeys) throw new Error(failure || 'Foreign key metadata unavailable.')
  const { indexes } = await ask(() => api.listIndexes(profileId))
  return { tables, views, foreignKeys, indexes, profileId, capturedAt: new Date().toISOString() }
}

function throwIfCanceled(signal?: AbortSignal) {
  if (signal?.aborted) throw new DOMException('Canceled', 'AbortError')
}
