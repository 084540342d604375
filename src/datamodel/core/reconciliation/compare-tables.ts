import { type DataModelEntity, keyColumnName, type TableOverrides, tableNameOf } from '../entities/entity'
import { tableKey } from '../entities/naming'
import { alignWithLiveKeys } from '../entities/reference-keys'
import { compareWithLive, type LiveComparison } from '../live/compare-with-live'
import { type LiveForeignKey, type LiveTable, namedAsLive, qualifiedTableName } from '../live/live-table'
import type { DialectId } from '../sql/dialects'
import { referencingColumns } from '../sql/foreign-keys'
import { planTables, type TablePlan } from '../sql/table-plan'
import type { Relationship } from './reconciliation'

/** The planned tables beside those of a live database. */
export interface ComparedTables {
  plan: TablePlan
  isConnected: boolean
  relationships: readonly Relationship[]
  liveTable(name: string): LiveTable | undefined
  compare(entity: DataModelEntity): LiveComparison
  /** Live tables that no entity stands for. */
  orphans: readonly LiveTable[]
}

export function compareTables(
  dialectId: DialectId,
  entities: readonly DataModelEntity[],
  overrides?: TableOverrides,
  liveTables?: readonly LiveTable[],
  liveForeignKeys: readonly LiveForeignKey[] = [],
): ComparedTables {
  const live = new Map<string, LiveTable>()
  for (const table of liveTables ?? []) {
    const key = tableKey(qualifiedTableName(table))
    if (!live.has(key)) live.set(key, table)
  }
  const liveTable = (name: string) => live.get(tableKey(name))
  const liveTableOf = (entity: DataModelEntity) => liveTable(tableNameOf(entity, overrides))
  const named = entities.map((entity) => namedAsLive(entity, liveTableOf(entity)))
  const plan = planTables(dialectId, alignWithLiveKeys(named, liveTableOf), overrides, liveTable)
  const compared = new Map(
    plan.entities.map((entity) => {
      const owner = plan.twinOf(entity) ?? entity
      return [entity, compareWithLive(dialectId, owner, liveTableOf(owner), overrides)]
    }),
  )
  const modeled = new Set(plan.entities.map((entity) => tableKey(tableNameOf(entity, overrides))))
  return {
    plan,
    isConnected: liveTables !== undefined,
    relationships: relationshipsOf(plan, liveTables ? liveForeignKeys : []),
    liveTable,
    compare: (entity) => compared.get(entity)!,
    orphans: [...live].filter(([key]) => !modeled.has(key)).map(([, table]) => table),
  }
}

const relationshipId = (child: string, column: string, parent: string): string =>
  `${tableKey(child)}::${column.trim().toLowerCase()}->${tableKey(parent)}`

function relationshipsOf(
  { entities, overrides }: TablePlan,
  liveForeignKeys: readonly LiveForeignKey[],
): Relationship[] {
  const relationships = new Map<string, Relationship>()
  const byId = new Map(entities.map((entity) => [entity.id, entity]))
  for (const entity of entities) {
    for (const { columnName, refEntityId } of referencingColumns(entity)) {
      const target = byId.get(refEntityId!)
      if (!target) continue
      const fromTable = tableNameOf(entity, overrides)
      const toTable = tableNameOf(target, overrides)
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
    relationships.set(id, {
      ...(modeled ?? { id, fromTable: table, fromColumn: column, toTable: refTable, toColumn: refColumn }),
      origin: modeled?.childEntityId ? 'both' : 'live',
      confidence: 'high',
      enforced: true,
    })
  }
  return [...relationships.values()]
}
