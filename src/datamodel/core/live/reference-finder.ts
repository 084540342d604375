import { groupBy } from '../../../openapi/import/group-by'
import type { DataModelEntity } from '../entities/entity'
import { physicalName, singularize, tableKey } from '../entities/naming'
import { sqlTypesCompatible } from '../sql/sql-types'
import { type LiveColumn, type LiveForeignKey, type LiveTable, qualifiedTableName } from './live-table'

/** The columns of one table that point to another one. */
export type FindReferences = (child: LiveTable, parent: LiveTable) => string[]

/**
 * Foreign keys tell, and names where a column has none, as in old engines: those of tables, and those that the model has
 * for references to them.
 */
export function referenceFinder(
  entities: readonly DataModelEntity[],
  matches: ReadonlyMap<string, LiveTable>,
  foreignKeys: readonly LiveForeignKey[],
): FindReferences {
  const called = namesOfTables(entities, matches)
  const byTable = groupBy(foreignKeys, ({ table }) => tableKey(table))
  // Each table is asked about each other one.
  const about = remembered((table: LiveTable) => {
    const key = tableKey(qualifiedTableName(table))
    const enforced = byTable.get(key) ?? []
    const known = new Set(enforced.map(({ column }) => column))
    const open = table.columns.filter(({ name }) => !known.has(name))
    const names = called.get(table) ?? [physicalName(singularize(table.name))]
    const clues = [...names].map((name) => cluesOf(name, keysOf(table)))
    return {
      key,
      clues,
      columns: byPhysicalName(open),
      parents: groupBy(enforced, (one) => tableKey(one.refTable)),
    }
  })
  return (child, parent) => {
    const [{ columns, parents }, { key, clues }] = [about(child), about(parent)]
    const enforced = parents.get(key)?.map(({ column }) => column) ?? []
    return [...enforced, ...new Set(clues.flatMap((some) => findByClues(some, columns)?.name ?? []))]
  }
}

function namesOfTables(
  entities: readonly DataModelEntity[],
  matches: ReadonlyMap<string, LiveTable>,
): Map<LiveTable, Set<string>> {
  const names = new Map<LiveTable, Set<string>>()
  const taken = new Set<string>()
  for (const { id, tableName } of entities) {
    const [table, name] = [matches.get(id), physicalName(singularize(tableName))]
    taken.add(name)
    if (table) names.set(table, new Set([name]))
  }
  for (const { refEntityId, listedEntityId, columnName } of entities.flatMap(({ columns }) => columns)) {
    const table = matches.get(refEntityId ?? listedEntityId ?? '')
    const name = refEntityId ? columnName : physicalName(singularize(columnName))
    // The item of an order is no item where those have a table of their own.
    if (table && !taken.has(name)) names.get(table)?.add(name)
  }
  return names
}

function remembered<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const made = new Map<Key, Value>()
  return (key) => {
    const value = made.get(key) ?? make(key)
    made.set(key, value)
    return value
  }
}

export const keysOf = (table: LiveTable | undefined): LiveColumn[] =>
  table?.columns.filter(({ isPrimaryKey }) => isPrimaryKey) ?? []

export const byPhysicalName = (columns: readonly LiveColumn[]): Map<string, LiveColumn> =>
  new Map(columns.toReversed().map((column) => [physicalName(column.name), column]))

export const holds = (column: LiveColumn, { dataType = '' }: LiveColumn): boolean =>
  sqlTypesCompatible(column.dataType ?? '', dataType)

/** What a column may be called that points to a table. */
interface Clue {
  name: string
  /** Counts only where the column can hold this one. */
  key?: LiveColumn
}

/** "customer_id" or "customer_number" for "customer"; "patient_nr" as well, where it can hold a key "pat_nr". */
export function cluesOf(name: string, keys: readonly LiveColumn[]): Clue[] {
  const keyNames = ['id', ...keys.map((key) => physicalName(key.name))]
  const exact = keyNames.flatMap((key) => [`${name}_${key}`, ...(key.startsWith(`${name}_`) ? [key] : [])])
  return [
    ...exact.map((name) => ({ name })),
    ...keys.map((key) => ({ name: `${name}_${physicalName(key.name).split('_').at(-1)}`, key })),
  ]
}

export function findByClues(
  clues: readonly Clue[],
  columns: ReadonlyMap<string, LiveColumn>,
): LiveColumn | undefined {
  for (const { name, key } of clues) {
    const column = columns.get(name)
    if (column && (!key || holds(column, key))) return column
  }
  return undefined
}
