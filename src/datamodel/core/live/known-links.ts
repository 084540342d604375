import { type DataModelEntity, isAuditColumn } from '../entities/entity'
import { physicalName, singularize } from '../entities/naming'
import type { LiveTable } from './live-table'
import type { FindReferences } from './reference-finder'

interface KnownLinks {
  /** The live table of each link table that has another name there. */
  tables: Map<string, LiveTable>
  /** The link tables for which the live database has a place already: a key in the child, or a table with more to say. */
  unneeded: Set<string>
}

/**
 * What the keys of a live database say of the link tables that the model would add, by the entity's id.
 *
 * @param matches the live table of each entity
 */
export function knownLinks(
  entities: readonly DataModelEntity[],
  matches: ReadonlyMap<string, LiveTable>,
  tables: readonly LiveTable[],
  referencesOf: FindReferences,
): KnownLinks {
  const known: KnownLinks = { tables: new Map(), unneeded: new Set() }
  const taken = new Set(matches.values())
  for (const { id, columns, junction } of entities) {
    const [left, right] = columns.map(({ refEntityId = '' }) => matches.get(refEntityId))
    if (!junction || matches.has(id) || !left || !right) continue
    // Where both list each other, one key is not enough.
    const isKept = junction.derivedFrom.every((tag) => {
      const [schema = '', property = ''] = tag.split(/#(?=[^#]*$)/)
      const parent = matches.get(schema)
      return (
        parent &&
        (hasColumn(parent, property) || referencesOf(parent === left ? right : left, parent).length > 0)
      )
    })
    if (isKept) {
      known.unneeded.add(id)
      continue
    }
    const [table] = tables
      .map((table) => [table, joint(table, left, right, tables, referencesOf)] as const)
      .filter(([, kind]) => kind > 0)
      .sort(([, one], [, other]) => other - one)
      .map(([table]) => table)
    if (table && !taken.has(table)) {
      known.tables.set(id, table)
      taken.add(table)
    } else if (table) known.unneeded.add(id)
  }
  return known
}

const hasColumn = ({ columns }: LiveTable, property: string): boolean =>
  columns.some(({ name }) => physicalName(name) === physicalName(property))

/** Of a table that says nothing but which of both belong together. */
export const surestJoint = 3

/**
 * How surely a table joins both, or 0. The surest one says nothing else, as "film_actor", or "follows" of two users;
 * "memberships" knows nobody but a user and a team, and nobody refers to it; "order_items" is called after one. An order
 * that has a customer and an address joins neither: its items refer to it.
 */
export function joint(
  table: LiveTable,
  left: LiveTable,
  right: LiveTable,
  tables: readonly LiveTable[],
  referencesOf: FindReferences,
): number {
  if (table === left || table === right) return 0
  const [own, other] = [referencesOf(table, left), referencesOf(table, right)]
  const references = new Set([...own, ...other])
  if (own.length === 0 || other.length === 0 || references.size < 2) return 0
  const isInKey = table.columns.some(({ name, isPrimaryKey }) => isPrimaryKey && references.has(name))
  const saysMore = table.columns.some(
    ({ name, isPrimaryKey }) => !isPrimaryKey && !references.has(name) && !isAuditColumn(physicalName(name)),
  )
  if (isInKey || !saysMore) return surestJoint
  const isAlone = tables.every(
    (third) =>
      referencesOf(third, table).length === 0 &&
      referencesOf(table, third).every((column) => references.has(column)),
  )
  if (isAlone) return 2
  const isNamedAfterOne = [left, right].some(({ name }) =>
    physicalName(table.name).startsWith(`${physicalName(singularize(name))}_`),
  )
  return isNamedAfterOne ? 1 : 0
}
