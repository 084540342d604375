/*
 * Plans the tables for a data model and holds the plan against a live database, if one is
 * connected. Live tables are indexed by key first; the entities are then put in the live
 * database's words, planned, and compared one by one. What is left over on the live side becomes
 * orphans, unless entities left out of the model account for it. Relationships from the model and
 * from live foreign keys are merged into one list. Callers get lookups that share these maps, so
 * the result is a snapshot of the arguments.
 */
import { type DataModelEntity, keyColumnName, type NamedTable } from '../entities/entity'
import { tableKey } from '../entities/naming'
import { asLive } from '../live/as-live'
import { compareWithLive, type LiveComparison } from '../live/compare-with-live'
import { type LiveForeignKey, type LiveTable, qualifiedTableName } from '../live/live-table'
import { matchTables } from '../live/match-tables'
import type { DialectId } from '../sql/dialects'
import { referencingColumns } from '../sql/foreign-keys'
import { forReview, planSync } from '../sql/sync-statements'
import { planTables, type TablePlan } from '../sql/table-plan'
import type { Relationship } from './reconciliation'

/** The planned tables beside those of a live database. */
export interface ComparedTables {
  plan: TablePlan
  /**
   * True for a connected database without tables too: an empty list is not the same as no list.
   */
  isConnected: boolean
  relationships: readonly Relationship[]
  liveTable(name: string): LiveTable | undefined
  /** No table can be created for it: a view has its name. */
  isNamedLikeView(entity: DataModelEntity): boolean
  /**
   * An entity that the plan has no table for counts as matched, with no differences.
   */
  compare(entity: DataModelEntity): LiveComparison
  /** What brings the live table towards its entity, or creates it. Without end marks. */
  sync(entity: DataModelEntity): string[]
  /** Live tables that this user can't read. */
  hidden: readonly LiveTable[]
  /** Live tables that nothing in the document stands for. */
  orphans: readonly LiveTable[]
}

export function compareTables(
  dialectId: DialectId,
  entities: readonly DataModelEntity[],
  liveTables?: readonly LiveTable[],
  liveForeignKeys: readonly LiveForeignKey[] = [],
  liveViews: readonly string[] = [],
  leftOut: readonly NamedTable[] = [],
): ComparedTables {
  const live = new Map<string, LiveTable>()
  for (const table of liveTables ?? []) {
    const key = tableKey(qualifiedTableName(table))
    // Where two live tables share a key, the first one stays and the later one is dropped from
    // everything below, the orphans included.
    if (!live.has(key)) live.set(key, table)
  }
  const liveTable = (name: string) => live.get(tableKey(name))
  const views = new Set(liveViews.map(tableKey))
  // A live table of the same name goes first: the name counts as a view's only where no table
  // answers to it.
  const isNamedLikeView = ({ tableName }: DataModelEntity) =>
    views.has(tableKey(tableName)) && !liveTable(tableName)
  // The plan is made from these entities and not from those passed in, so a table name may differ
  // between the two. That is why the lookups below go by entity id.
  const inLiveWords = asLive(entities, [...live.values()], liveForeignKeys, isNamedLikeView)
  const plan = planTables(dialectId, inLiveWords, liveTable)
  const byId = new Map(plan.entities.map((entity) => [entity.id, entity]))
  const compared = new Map(
    plan.entities.map((entity): [string, LiveComparison] => {
      // An entity with a twin in the plan is compared through that twin and its live table, but
      // the outcome is filed under the entity's own id.
      const owner = plan.twinOf(entity) ?? entity
      return [entity.id, compareWithLive(dialectId, owner, liveTable(owner.tableName))]
    }),
  )
  const modeled = new Set(plan.entities.map(({ tableName }) => tableKey(tableName)))
  const unmodeled = [...live].filter(([key]) => !modeled.has(key)).map(([, table]) => table)
  // Entities left out of the plan are matched only against tables that no planned entity uses.
  // What they match is accounted for and so is no orphan.
  const described = new Set(matchTables(leftOut, unmodeled).values())
  // Without a connection, foreign keys that were passed anyway are ignored. Relationships with a
  // hidden table at either end are dropped, whether they come from the model or the database.
  return {
    plan,
    isConnected: liveTables !== undefined,
    relationships: relationshipsOf(plan, liveTables ? liveForeignKeys : []).filter(
      ({ fromTable, toTable }) => ![fromTable, toTable].some((name) => liveTable(name)?.isHidden),
    ),
    hidden: [...live.values()].filter(({ isHidden }) => isHidden),
    liveTable,
    isNamedLikeView,
    compare: (entity) => compared.get(entity.id) ?? coveredByOthers(entity),
    sync: ({ id }) => {
      const entity = byId.get(id)
      // An entity that didn't make it into the plan needs no statements.
      if (!entity) return []
      const statements = planSync(plan, entity, liveTable(entity.tableName))
      if (!isNamedLikeView(entity)) return statements
      return statements.map((statement) => forReview('a view or the like has this name.', statement))
    },
    orphans: unmodeled.filter((table) => !table.isHidden && !described.has(table)),
  }
}

/** A link table for which the database needs no table of its own. */
const coveredByOthers = ({ id, name, tableName }: DataModelEntity): LiveComparison => ({
  entityId: id,
  entityName: name,
  table: tableName,
  status: 'matched',
  items: [],
  actionableCount: 0,
})

/**
 * Model and database meet in this id, so case and outer spaces of the column don't count: "
 * User_ID " and "user_id" are the same. The referenced column is no part of it.
 */
const relationshipId = (child: string, column: string, parent: string): string =>
  `${tableKey(child)}::${column.trim().toLowerCase()}->${tableKey(parent)}`

function relationshipsOf(
  { entities }: TablePlan,
  liveForeignKeys: readonly LiveForeignKey[],
): Relationship[] {
  // The model's relationships go in first, so that the live foreign keys can find and complete
  // them. A Map keeps the place of an entry that is set again, so the model's order stays.
  const relationships = new Map<string, Relationship>()
  const byId = new Map(entities.map((entity) => [entity.id, entity]))
  for (const entity of entities) {
    for (const { columnName, refEntityId } of referencingColumns(entity)) {
      const target = byId.get(refEntityId!)
      // The referenced entity may have no table in the plan; then there is nothing to point to.
      if (!target) continue
      const fromTable = entity.tableName
      const toTable = target.tableName
      const id = relationshipId(fromTable, columnName, toTable)
      relationships.set(id, {
        id,
        fromTable,
        fromColumn: columnName,
        toTable,
        toColumn: keyColumnName(target),
        origin: 'model',
        confidence: entity.source === 'junction' ? 'medium' : 'high',
        enforced: false,
        childEntityId: entity.id,
      })
    }
  }
  for (const { table, column, refTable, refColumn } of liveForeignKeys) {
    const id = relationshipId(table, column, refTable)
    const modeled = relationships.get(id)
    // A modeled relationship keeps its own spelling of tables and columns and is raised to high
    // confidence. Only the model's pass sets childEntityId, which tells "both" from "live": a
    // second live key with the same id finds an entry, but without that field, and stays "live".
    relationships.set(id, {
      ...(modeled ?? { id, fromTable: table, fromColumn: column, toTable: refTable, toColumn: refColumn }),
      origin: modeled?.childEntityId ? 'both' : 'live',
      confidence: 'high',
      enforced: true,
    })
  }
  return [...relationships.values()]
}
