import type { EntityColumn } from '../entities/entity'
import { physicalName, tableKey } from '../entities/naming'
import { sqlTypesCompatible } from '../sql/sql-types'
import {
  findLiveColumn,
  type LiveColumn,
  type LiveForeignKey,
  type LiveTable,
  qualifiedTableName,
} from './live-table'

/**
 * The columns of a live table that hold these references under names of their own, by ours.
 *
 * @param foreignKeys those of the table
 * @param matches the live table of each entity
 * @param modeled the columns that have one of the same name in the model
 */
export function findReferences(
  columns: readonly EntityColumn[],
  table: LiveTable,
  foreignKeys: readonly LiveForeignKey[],
  matches: ReadonlyMap<string, LiveTable>,
  modeled: Iterable<string>,
): Map<string, string> {
  const found = new Map<string, string>()
  for (const { columnName, refEntityId } of columns) {
    const name = namedAfter(columnName, table, keysOf(matches.get(refEntityId!)))
    if (name) found.set(columnName, name)
  }
  // Whatever it is called: the only key that points there is the one that is meant, or else what is called like the key
  // that stands there.
  const open = columns.filter(({ columnName }) => !found.has(columnName))
  const others = new Set(found.values())
  const taken = new Set([...others, ...modeled])
  for (const { columnName, refEntityId } of open) {
    const target = matches.get(refEntityId!)
    if (!target || open.filter((other) => other.refEntityId === refEntityId).length > 1) continue
    const [key, ...more] = foreignKeys.filter(
      ({ column, refTable }) =>
        !taken.has(column) && tableKey(refTable) === tableKey(qualifiedTableName(target)),
    )
    const name = key ? key.column : namesake(table, target)
    if (name && !others.has(name) && more.length === 0) found.set(columnName, name)
  }
  return found
}

const keysOf = (table: LiveTable | undefined): LiveColumn[] =>
  table?.columns.filter(({ isPrimaryKey }) => isPrimaryKey) ?? []

const holds = (column: LiveColumn, { dataType = '' }: LiveColumn): boolean =>
  sqlTypesCompatible(column.dataType ?? '', dataType)

/** "customer_id" or "customer_number" for "customer"; "patient_nr" as well, where it can hold a key "pat_nr". */
export function namedAfter(name: string, table: LiveTable, keys: readonly LiveColumn[]): string | undefined {
  const find = (wanted: string) => table.columns.find((column) => physicalName(column.name) === wanted)
  const keyNames = ['id', ...keys.map((key) => physicalName(key.name))]
  const wanted = keyNames.flatMap((key) => [`${name}_${key}`, ...(key.startsWith(`${name}_`) ? [key] : [])])
  const exact = wanted.flatMap((one) => find(one) ?? [])[0]
  const alike = keys.flatMap((key) => {
    const column = find(`${name}_${physicalName(key.name).split('_').at(-1)}`)
    return column && holds(column, key) ? [column] : []
  })[0]
  return (exact ?? alike)?.name
}

/** What is called like the only key of the other table, if that says more than "code" or "name". */
function namesake(table: LiveTable, other: LiveTable): string | undefined {
  const [key, ...others] = keysOf(other)
  if (!key?.name.includes('_') || others.length > 0) return
  const column = findLiveColumn(table, key.name)
  return column && !column.isPrimaryKey && holds(column, key) ? column.name : undefined
}
