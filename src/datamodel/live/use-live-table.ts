import { useEffect, useMemo } from 'react'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import type { DataModelEntity } from '../core/entities/entity'
import {
  type LiveForeignKey,
  type LiveTable,
  type LiveTableName,
  qualifiedTableName,
} from '../core/live/live-table'
import { matchTables } from '../core/live/match-tables'
import { referencingColumns } from '../core/sql/foreign-keys'

/** The keys of the table lead to all the others: it may be what the model would make a link table for. */
const joins = (
  table: LiveTableName,
  others: readonly LiveTableName[],
  foreignKeys: readonly LiveForeignKey[],
): boolean =>
  others.every((other) =>
    foreignKeys.some(
      (key) => key.table === qualifiedTableName(table) && key.refTable === qualifiedTableName(other),
    ),
  )

/** The table of the connected database that an entity stands for, and what has been read of it so far. */
export function useLiveTable(entity: DataModelEntity, entities: readonly DataModelEntity[]) {
  const tables = useDatabaseConnectionStore((state) => state.remoteTables)
  const foreignKeys = useDatabaseConnectionStore((state) => state.remoteForeignKeys)
  const columnsByTable = useDatabaseConnectionStore((state) => state.columnsByTable)
  const matches = useMemo(() => matchTables(entities, tables), [entities, tables])
  const table = matches.get(entity.id)
  const match = useMemo(() => table && { table, name: qualifiedTableName(table) }, [table])
  // What it refers to decides the types of its own columns.
  const needed = useMemo(() => {
    const ids = [entity.id, ...referencingColumns(entity).map(({ refEntityId }) => refEntityId!)]
    const known = ids.flatMap((id) => matches.get(id) ?? [])
    const between = entity.junction ? tables.filter((table) => joins(table, known, foreignKeys)) : []
    return [...new Set([...known, ...between])]
  }, [entity, matches, tables, foreignKeys])
  const neededNames = needed.map(qualifiedTableName).join('\n')
  // Read anew whenever somebody comes to look: the table may have changed since, by whoever ran a script.
  useEffect(() => {
    const { remoteTables, ensureColumns, ensureForeignKeys } = useDatabaseConnectionStore.getState()
    const names = new Set(neededNames.split('\n'))
    const tables = remoteTables.filter((table) => names.has(qualifiedTableName(table)))
    for (const table of tables) void ensureColumns(table, true)
    if (tables.length > 0) void ensureForeignKeys()
  }, [neededNames])
  useEffect(() => {
    if (match) void useDatabaseConnectionStore.getState().loadSample(match.table)
  }, [match])

  const key = match?.name ?? ''
  const columnError = useDatabaseConnectionStore((state) =>
    needed.map((table) => state.columnErrors.get(qualifiedTableName(table))).find(Boolean),
  )
  const rows = useDatabaseConnectionStore((state) => state.samplesByTable.get(key))
  const sampleError = useDatabaseConnectionStore((state) => state.sampleErrors.get(key))
  /** None before all that is needed has been read. */
  const liveTables = useMemo<LiveTable[] | undefined>(() => {
    const read = needed.flatMap((table) => {
      const columns = columnsByTable.get(qualifiedTableName(table))
      return columns ? { ...table, columns } : []
    })
    return read.length === needed.length ? read : undefined
  }, [needed, columnsByTable])
  return { match, liveTables, foreignKeys, columnError, rows, sampleError }
}
