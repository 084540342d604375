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

/** A server far away answers slowly, but many questions at once. */
const mostQuestions = 8

const isDenied = (error = '') => /denied|may not see/i.test(error)

/**
 * Reads the catalogue whole or not at all: half of it would show the other half as missing. Tables that the user has no
 * right to read are hidden.
 */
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

  const tables: LiveTable[] = names.map((table) => ({ ...table, columns: [] }))
  const read = async (table: LiveTable) => {
    const { columns = [], error } = await ask(() => api.tableColumns(profileId, qualifiedTableName(table)))
    table.columns = columns
    return columns.length > 0 ? undefined : error || 'column metadata unavailable'
  }
  const waiting = [...tables]
  const refused: LiveTable[] = []
  const readOn = async () => {
    for (let table = waiting.shift(); table; table = waiting.shift()) {
      if (await read(table)) refused.push(table)
    }
  }
  await Promise.all(Array.from({ length: mostQuestions }, readOn))
  // A server may take fewer connections: alone each question gets its answer.
  for (const table of refused) {
    const error = await read(table)
    if (!error) continue
    if (!isDenied(error) || refused.length === tables.length) {
      throw new Error(`Could not read ${qualifiedTableName(table)}: ${error}`)
    }
    table.isHidden = true
  }
  const { foreignKeys, error: failure } = await ask(() => api.listForeignKeys(profileId))
  if (!foreignKeys) throw new Error(failure || 'Foreign key metadata unavailable.')
  const { indexes } = await ask(() => api.listIndexes(profileId))
  return { tables, views, foreignKeys, indexes, profileId, capturedAt: new Date().toISOString() }
}

function throwIfCanceled(signal?: AbortSignal) {
  if (signal?.aborted) throw new DOMException('Canceled', 'AbortError')
}
