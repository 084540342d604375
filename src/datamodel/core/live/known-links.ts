import { type DataModelEntity, isAuditColumn } from '../entities/entity'
import { physicalName, singularize, tableKey } from '../entities/naming'
import { namedAfter } from './find-references'
import { type LiveForeignKey, type LiveTable, qualifiedTableName } from './live-table'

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
  foreignKeys: readonly LiveForeignKey[],
): KnownLinks {
  const known: KnownLinks = { tables: new Map(), unneeded: new Set() }
  const taken = new Set(matches.values())
  const names = new Map(entities.map(({ id, tableName }) => [matches.get(id), tableName]))
  const referencesOf = referenceFinder(foreignKeys, names)
  for (const { id, columns, junction } of entities) {
    const [left, right] = columns.map(({ refEntityId = '' }) => matches.get(refEntityId))
    if (!junction || matches.has(id) || !left || !right) continue
    const listing = new Set(junction.derivedFrom.map((tag) => matches.get(tag.slice(0, tag.indexOf('#')))))
    // Where both list each other, one key is not enough.
    const isKeptByKeys = [...listing].every(
      (parent) => parent && referencesOf(parent === left ? right : left, parent).length > 0,
    )
    if (isKeptByKeys) {
      known.unneeded.add(id)
      continue
    }
    const table = tables.find((table) => joins(table, left, right, referencesOf))
    if (table && !taken.has(table)) {
      known.tables.set(id, table)
      taken.add(table)
    } else if (table) known.unneeded.add(id)
  }
  return known
}

type FindReferences = (child: LiveTable, parent: LiveTable) => string[]

/** The columns of one table that point to another one. Old engines know no foreign keys, only names. */
function referenceFinder(
  foreignKeys: readonly LiveForeignKey[],
  names: ReadonlyMap<LiveTable | undefined, string>,
): FindReferences {
  const enforced = new Set(foreignKeys.map(({ table }) => tableKey(table)))
  return (child, parent) => {
    const [from, to] = [child, parent].map((table) => tableKey(qualifiedTableName(table)))
    if (enforced.has(from!)) {
      return foreignKeys
        .filter(({ table, refTable }) => tableKey(table) === from && tableKey(refTable) === to)
        .map(({ column }) => column)
    }
    const keys = parent.columns.filter(({ isPrimaryKey }) => isPrimaryKey)
    const name = namedAfter(physicalName(singularize(names.get(parent) ?? parent.name)), child, keys)
    return name === undefined ? [] : [name]
  }
}

/**
 * "order_items" joins orders and products, whatever else it says of them; an order that has a customer and an address
 * joins neither.
 */
function joins(table: LiveTable, left: LiveTable, right: LiveTable, referencesOf: FindReferences): boolean {
  if (table === left || table === right) return false
  const [own, other] = [referencesOf(table, left), referencesOf(table, right)]
  if (own.length === 0 || other.length === 0) return false
  const references = new Set([...own, ...other])
  const isInKey = table.columns.some(({ name, isPrimaryKey }) => isPrimaryKey && references.has(name))
  const saysMore = table.columns.some(
    ({ name, isPrimaryKey }) => !isPrimaryKey && !references.has(name) && !isAuditColumn(physicalName(name)),
  )
  const isNamedAfterOne = [left, right].some(({ name }) =>
    physicalName(table.name).startsWith(`${physicalName(singularize(name))}_`),
  )
  return isInKey || !saysMore || isNamedAfterOne
}
