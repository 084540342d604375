import { groupBy } from '../../../openapi/import/group-by'
import { type DataModelEntity, type EntityColumn, keyColumnName, keyColumns } from '../entities/entity'
import { defaultTableName, physicalName, singularize, tableKey, withoutJoints } from '../entities/naming'
import { referencingColumns } from '../sql/foreign-keys'
import { findReferences } from './find-references'
import { joint, knownLinks, surestJoint } from './known-links'
import { withLiveKey } from './live-key'
import { findLiveColumn, type LiveColumn, type LiveForeignKey, type LiveTable } from './live-table'
import { matchTables, prefixRemover } from './match-tables'
import { type FindReferences, referenceFinder } from './reference-finder'

/**
 * The model in the words of the live database: its names of tables and columns, and in each reference the key that
 * stands there. Link tables for which it has a place already are left out.
 */
export function asLive(
  entities: readonly DataModelEntity[],
  tables: readonly LiveTable[],
  foreignKeys: readonly LiveForeignKey[],
  isNamedLikeView: (entity: DataModelEntity) => boolean,
): DataModelEntity[] {
  const matches = matchTables(entities, tables)
  const referencesOf = referenceFinder(entities, matches, foreignKeys)
  const links = knownLinks(entities, matches, tables, referencesOf)
  for (const [id, table] of links.tables) matches.set(id, table)
  const named = entities.map((entity) => {
    const table = matches.get(entity.id)
    if (!table) return entity
    const tableName = tableKey(entity.tableName) === tableKey(table.name) ? entity.tableName : table.name
    return { ...withLiveColumns(entity, table, referencesOf, matches), tableName }
  })
  const isKeptByKeys = columnsKeptByKeys(named, matches, tables, referencesOf)
  const liveKey = liveKeys(named, matches, isNamedLikeView)
  const needed = named.filter(({ id }) => !links.unneeded.has(id))
  return needed.map((entity) => {
    const keyOfNewTable = keyBeside(matches.get(entity.id))
    return {
      ...entity,
      columns: entity.columns
        .filter((column) => !isKeptByKeys(entity, column))
        .map((column) => {
          const key = column.refEntityId && (liveKey(column.refEntityId) ?? keyOfNewTable)
          return key ? { ...column, liveKey: key } : column
        }),
    }
  })
}

/** Finds what stands in references to an entity, where that comes from a live table. */
function liveKeys(
  entities: readonly DataModelEntity[],
  matches: ReadonlyMap<string, LiveTable>,
  isNamedLikeView: (entity: DataModelEntity) => boolean,
) {
  const byId = new Map(entities.map((entity) => [entity.id, entity]))
  return function liveKey(id = '', met: readonly string[] = []): LiveColumn | undefined {
    const entity = byId.get(id)
    if (!entity || met.includes(id)) return
    const table = matches.get(id)
    const name = keyColumnName(entity)
    const column = table && findLiveColumn(table, name)
    if (column) return column
    // The key of a new table may itself be a reference.
    const held = liveKey(keyColumns(entity)[0]?.refEntityId, [...met, id])
    if (!table && !isNamedLikeView(entity)) return held && { ...held, isReferable: true }
    // To a key that is still to come nothing can point yet.
    return { ...held, name, isPrimaryKey: false, isReferable: false }
  }
}

/** What is known of the key of a new table where columns of an old one are to point to it. */
function keyBeside(table: LiveTable | undefined): LiveColumn | undefined {
  const { otherCollation: collation } = table ?? {}
  return collation ? { name: 'id', isPrimaryKey: true, collation } : undefined
}

/**
 * Tells of a list in a table that exists whether keys say already what is in it: in the listed table, in one between
 * both, or in one that is called like the list. "customer.orders" and "order.items" of OrderItem are such lists;
 * "customer.savedOrders" beside "customer.orders" is another matter, unless there is a second key or table for it.
 *
 * The same for a single thing whose table points here: "user.profile" where profiles have a "user_id".
 */
function columnsKeptByKeys(
  entities: readonly DataModelEntity[],
  matches: ReadonlyMap<string, LiveTable>,
  tables: readonly LiveTable[],
  referencesOf: FindReferences,
) {
  const byId = new Map(entities.map((entity) => [entity.id, entity]))
  const parents = new Map(
    entities.map((entity) => [entity.id, new Set(referencingColumns(entity).map((one) => one.refEntityId))]),
  )
  const withoutPrefix = prefixRemover(tables)
  const byName = groupBy(tables, ({ name }) => defaultTableName(withoutPrefix(name)))
  const namesOf = ({ name }: DataModelEntity, { columnName }: EntityColumn) =>
    [columnName, `${name}_${columnName}`].map((text) => defaultTableName(singularize(text)))

  return (entity: DataModelEntity, column: EntityColumn): boolean => {
    const table = matches.get(entity.id)
    if (!table || findLiveColumn(table, column.columnName)) return false
    const pointsHere = (child: LiveTable) => referencesOf(child, table).length > 0
    const isCalledLike = (isMeant: (child: LiveTable) => boolean) =>
      namesOf(entity, column).some((name) => byName.get(name)?.some(isMeant))
    if (column.refEntityId || column.jsonType === 'object') {
      // A team that lists its users has many of them: each needs a key, whomever else the team points to.
      const isOneOfMany = byId
        .get(column.refEntityId ?? '')
        ?.columns.some(({ listedEntityId }) => listedEntityId === entity.id)
      return !isOneOfMany && isCalledLike((child) => child !== table && pointsHere(child))
    }
    if (column.jsonType !== 'array') return false
    if (isCalledLike(pointsHere)) return true
    const listed = byId.get(column.listedEntityId ?? '')
    if (!listed) return false
    const isNamesake = (list: EntityColumn) => namesOf(entity, list).includes(defaultTableName(listed.name))
    const listedTable = matches.get(listed.id)
    if (isNamesake(column)) {
      const isBetween = (child: LiveTable) =>
        child !== table && pointsHere(child) && referencesOf(child, listedTable!).length > 0
      return (
        parents.get(listed.id)!.has(entity.id) ||
        [...parents.values()].some((ids) => ids.has(entity.id) && ids.has(listed.id)) ||
        (listedTable !== undefined && (pointsHere(listedTable) || tables.some(isBetween)))
      )
    }
    if (!listedTable) return false
    const lists = entity.columns.filter(({ listedEntityId }) => listedEntityId === listed.id)
    const place = [...lists.filter(isNamesake), ...lists.filter((list) => !isNamesake(list))].indexOf(column)
    // "team.players" and "player.teams" are the two ends of one table, whatever else that says.
    const isOtherEnd =
      listed !== entity && listed.columns.some(({ listedEntityId }) => listedEntityId === entity.id)
    const least = isOtherEnd ? 1 : surestJoint
    const joints = tables.filter((child) => joint(child, table, listedTable, tables, referencesOf) >= least)
    // One table of "follows" holds both whom a user follows and who follows them.
    const places = joints.length * (listedTable === table ? 2 : 1)
    return place < referencesOf(listedTable, table).length + places
  }
}

/** They may have "userId" for our "user_id", and "customer_id" for our "customer". */
function withLiveColumns(
  given: DataModelEntity,
  table: LiveTable,
  referencesOf: FindReferences,
  matches: ReadonlyMap<string, LiveTable>,
): DataModelEntity {
  const entity = withLiveKey(given, table)
  const spelled = new Map(
    [physicalName, (name: string) => name.toLowerCase()].flatMap((keyOf) =>
      table.columns.map(({ name }) => [keyOf(name), name]),
    ),
  )
  const names = new Map(
    entity.columns.flatMap(({ columnName }) => {
      const name = spelled.get(columnName.toLowerCase())
      return name === undefined ? [] : [[columnName, name]]
    }),
  )
  // And "userName" for "username", "address1" for "address_1".
  const joined = new Map(table.columns.map(({ name }) => [withoutJoints(name), name]))
  const taken = new Set(names.values())
  for (const { columnName } of entity.columns) {
    const name = joined.get(withoutJoints(columnName))
    if (names.has(columnName) || name === undefined || taken.has(name)) continue
    names.set(columnName, name)
    taken.add(name)
  }
  const open = referencingColumns(entity).filter(({ columnName }) => !names.has(columnName))
  const references = findReferences(open, table, referencesOf, matches, names.values())
  for (const [name, liveName] of references) names.set(name, liveName)

  const liveName = (name: string) => names.get(name) ?? name
  const { compositePrimaryKey, compositeIndexes } = entity
  return {
    ...entity,
    columns: withoutRepeats(
      entity.columns.map((column) => ({ ...column, columnName: liveName(column.columnName) })),
    ),
    ...(compositePrimaryKey && { compositePrimaryKey: compositePrimaryKey.map(liveName) }),
    ...(compositeIndexes && {
      compositeIndexes: compositeIndexes.map((index) => ({ ...index, columns: index.columns.map(liveName) })),
    }),
  }
}

/** "customerId" and "customer" beside it are one column. */
function withoutRepeats(columns: readonly EntityColumn[]): EntityColumn[] {
  const byName = new Map<string, EntityColumn>()
  for (const column of columns) {
    const key = column.columnName.toLowerCase()
    const first = byName.get(key)
    const { nullable, primaryKey, unique } = first ?? column
    if (!first) byName.set(key, column)
    else if (!first.refEntityId) byName.set(key, { ...column, nullable, primaryKey, unique })
  }
  return [...byName.values()]
}
