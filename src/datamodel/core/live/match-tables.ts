import { groupBy } from '../../../openapi/import/group-by'
import type { NamedTable } from '../entities/entity'
import { defaultTableName, tableKey } from '../entities/naming'
import { type LiveTableName, qualifiedTableName } from './live-table'

/** The live table that each entity stands for, by the entity's id. */
export function matchTables<Table extends LiveTableName>(
  entities: readonly NamedTable[],
  tables: readonly Table[],
): Map<string, Table> {
  const byName = new Map<string, Table>()
  for (const nameOf of [(name: string) => name.toLowerCase(), tableKey]) {
    for (const table of tables) {
      const name = nameOf(qualifiedTableName(table))
      if (!byName.has(name)) byName.set(name, table)
    }
  }
  const matches = new Map<string, Table>()
  for (const { id, tableName } of entities) {
    const table = byName.get(tableName.toLowerCase()) ?? byName.get(tableKey(tableName))
    if (table) matches.set(id, table)
  }

  // "UserAccount" or "user_accounts" is what others call our "user_accounts". A name that somebody chose is meant.
  const taken = new Set(matches.values())
  const left = groupBy(
    tables.filter((table) => !taken.has(table)),
    ({ name }) => defaultTableName(name),
  )
  for (const { id, name, tableName } of entities) {
    const [table, ...others] = left.get(tableName) ?? []
    const isDerived = tableName === defaultTableName(name)
    if (table && others.length === 0 && isDerived && !matches.has(id)) matches.set(id, table)
  }
  return matches
}
