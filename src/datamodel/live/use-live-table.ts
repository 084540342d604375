import { useEffect, useMemo } from 'react'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import type { DataModelEntity } from '../core/entities/entity'
import { tableKey } from '../core/entities/naming'
import {
  findLiveTable,
  type LiveTable,
  type LiveTableName,
  qualifiedTableName,
} from '../core/live/live-table'

/** Where no name fits, the last part of one does, as in the diagram. */
const matchingTable = (tables: readonly LiveTableName[], name: string): LiveTableName | undefined =>
  findLiveTable(tables, name) ??
  tables.find((table) => tableKey(qualifiedTableName(table)) === tableKey(name))

/** The table of the connected database that an entity stands for, and what has been read of it so far. */
export function useLiveTable({ tableName }: DataModelEntity) {
  const tables = useDatabaseConnectionStore((state) => state.remoteTables)
  const match = useMemo(() => {
    const table = matchingTable(tables, tableName)
    return table && { table, name: qualifiedTableName(table) }
  }, [tables, tableName])
  useEffect(() => {
    if (!match) return
    const { ensureColumns, loadSample } = useDatabaseConnectionStore.getState()
    void ensureColumns(match.table)
    void loadSample(match.table)
  }, [match])

  const key = match?.name ?? ''
  const columns = useDatabaseConnectionStore((state) => state.columnsByTable.get(key))
  const columnError = useDatabaseConnectionStore((state) => state.columnErrors.get(key))
  const rows = useDatabaseConnectionStore((state) => state.samplesByTable.get(key))
  const sampleError = useDatabaseConnectionStore((state) => state.sampleErrors.get(key))
  const table = useMemo<LiveTable | undefined>(
    () => match && columns && { ...match.table, columns },
    [match, columns],
  )
  return { match, table, columnError, rows, sampleError }
}
