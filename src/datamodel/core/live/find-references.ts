import type { EntityColumn } from '../entities/entity'
import { findLiveColumn, type LiveTable } from './live-table'
import { byPhysicalName, cluesOf, type FindReferences, findByClues, holds, keysOf } from './reference-finder'

/**
 * The columns of a live table that hold these references under names of their own, by ours.
 *
 * @param matches the live table of each entity
 * @param modeled the columns that have one of the same name in the model
 */
export function findReferences(
  columns: readonly EntityColumn[],
  table: LiveTable,
  referencesOf: FindReferences,
  matches: ReadonlyMap<string, LiveTable>,
  modeled: Iterable<string>,
): Map<string, string> {
  const found = new Map<string, string>()
  const liveColumns = byPhysicalName(table.columns)
  for (const { columnName, refEntityId } of columns) {
    const column = findByClues(cluesOf(columnName, keysOf(matches.get(refEntityId!))), liveColumns)
    if (column) found.set(columnName, column.name)
  }
  // Whatever it is called: the only key that points there is the one that is meant, or else what is called like the key
  // that stands there.
  const open = columns.filter(({ columnName }) => !found.has(columnName))
  const others = new Set(found.values())
  const taken = new Set([...others, ...modeled])
  for (const { columnName, refEntityId } of open) {
    const target = matches.get(refEntityId!)
    if (!target || open.filter((other) => other.refEntityId === refEntityId).length > 1) continue
    const [key, ...more] = referencesOf(table, target).filter((name) => !taken.has(name))
    const name = key ?? namesake(table, target)
    if (name && !others.has(name) && more.length === 0) found.set(columnName, name)
  }
  return found
}

/** What is called like the only key of the other table, if that says more than "code" or "name". */
function namesake(table: LiveTable, other: LiveTable): string | undefined {
  const [key, ...others] = keysOf(other)
  if (!key?.name.includes('_') || others.length > 0) return
  const column = findLiveColumn(table, key.name)
  return column && !column.isPrimaryKey && holds(column, key) ? column.name : undefined
}
