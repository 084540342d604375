import { groupBy } from '../../../openapi/import/group-by'
import type { DataModelEntity, NamedTable } from '../entities/entity'
import { defaultTableName, singularize, snakeCase, tableKey, withoutJoints } from '../entities/naming'
import { type LiveTableName, qualifiedTableName } from './live-table'

/** The live table that each entity stands for, by the entity's id. */
export function matchTables<Table extends LiveTableName>(
  entities: readonly (NamedTable & Pick<DataModelEntity, 'junction'>)[],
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

  // "UserAccount" or "USER_ACCOUNT" is what others call our "user_accounts". A name that somebody chose is meant.
  const taken = new Set(matches.values())
  const withoutPrefix = prefixRemover(tables)
  const left = groupBy(
    tables.filter((table) => !taken.has(table)),
    // Servers on Windows write all names in small letters, without a joint.
    ({ name }) => withoutJoints(defaultTableName(snakeCase(withoutPrefix(name)))),
  )
  for (const { id, name, tableName, junction } of entities) {
    const isDerived = junction !== undefined || tableName === defaultTableName(name)
    if (!isDerived || matches.has(id)) continue
    const names = junction ? linkNames(junction) : [tableName]
    const [table, ...others] = names.flatMap((name) => left.get(withoutJoints(name)) ?? [])
    if (!table || others.length > 0 || taken.has(table)) continue
    matches.set(id, table)
    taken.add(table)
  }
  return matches
}

/**
 * "wiki_pages" is "pages" where all tables begin with "wiki_", or with one of a few such words: several applications
 * share one database in this way, and the areas of a large one.
 */
export function prefixRemover(tables: readonly LiveTableName[]): (name: string) => string {
  const prefixOf = (name: string) => /^[^_]+_(?=.)/.exec(name)?.[0] ?? ''
  const areas = groupBy(tables, ({ name }) => prefixOf(name))
  const arePrefixed = !areas.has('') && [...areas.values()].every(({ length }) => length >= 5)
  return (name) => (arePrefixed ? name.slice(prefixOf(name).length) : name)
}

/** "training_nurse" joins the same two as our "nurses_trainings". */
const linkNames = ({ leftTable, rightTable }: NonNullable<DataModelEntity['junction']>): string[] => {
  const pairs = [
    [leftTable, rightTable],
    [rightTable, leftTable],
  ] as const
  return pairs.flatMap(([one, other]) =>
    [...new Set([one, singularize(one)])].map((first) => defaultTableName(`${first}_${other}`)),
  )
}
