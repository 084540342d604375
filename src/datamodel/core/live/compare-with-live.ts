/*
 * Lists how a modeled entity differs from its live table and sums that up in one status. Modeled
 * columns are looked up in the live table first, then the live columns are checked for those that
 * the model doesn't have, so items come in that order. The severity of each item decides whether
 * it counts towards drift. Columns are paired by name in any case, so names have to be translated
 * before.
 */
import type { DataModelEntity, JsonType } from '../entities/entity'
import type { DialectId } from '../sql/dialects'
import { fitsLiveType } from '../sql/live-types'
import { storedColumns } from '../sql/stored-columns'
import { findLiveColumn, type LiveTable } from './live-table'

/** A difference, with a sentence for reports. Screens word it themselves from `kind` and the fields. */
export type ComparisonItem = { message: string } & (
  | { kind: 'missing_table'; severity: 'actionable' }
  | { kind: 'type_mismatch'; severity: 'actionable'; column: string; modelType: JsonType; liveType: string }
  | { kind: 'nullability'; severity: 'warning'; column: string; liveType?: string }
  | { kind: 'missing_column'; severity: 'actionable'; column: string; modelType: JsonType }
  | { kind: 'extra_column'; severity: 'info'; liveColumn: string; liveType?: string }
)

/**
 * `status` follows from `actionableCount` where a table was given: "matched" may still come with
 * warnings and extra columns in `items`.
 */
export interface LiveComparison {
  entityId: string
  entityName: string
  table: string
  status: 'missing' | 'drift' | 'matched'
  items: ComparisonItem[]
  actionableCount: number
}

/** The entity has to speak the words of the live database already, as `asLive` teaches it. */
export function compareWithLive(
  dialectId: DialectId,
  entity: DataModelEntity,
  liveTable?: LiveTable,
): LiveComparison {
  const table = entity.tableName
  // A hidden table shows no columns to compare, so it yields no items and ends as "matched"; no
  // table at all yields the single item for a missing one.
  const items = liveTable?.isHidden
    ? []
    : liveTable
      ? [...modeledColumns(dialectId, entity, liveTable), ...extraColumns(entity, liveTable)]
      : [missingTable(table)]
  const actionableCount = items.filter(({ severity }) => severity === 'actionable').length
  const drift = actionableCount > 0 ? 'drift' : 'matched'
  return {
    entityId: entity.id,
    entityName: entity.name,
    table,
    status: liveTable ? drift : 'missing',
    items,
    actionableCount,
  }
}

const missingTable = (table: string): ComparisonItem => ({
  kind: 'missing_table',
  severity: 'actionable',
  message: `Table ${table} does not exist in the connected database yet.`,
})

/**
 * Gives at most one item for each stored column, as the checks return early: a column that has the
 * wrong type and is nullable too is reported for its type alone.
 */
const modeledColumns = (dialectId: DialectId, entity: DataModelEntity, liveTable: LiveTable) =>
  storedColumns(dialectId, entity).flatMap((stored): ComparisonItem[] => {
    const { columnName: name, jsonType: modelType } = stored.column
    const live = findLiveColumn(liveTable, name)
    if (!live) {
      const message = `Column ${name} is modeled but missing from the live table.`
      return [{ kind: 'missing_column', severity: 'actionable', column: name, modelType, message }]
    }
    const liveType = live.dataType
    // A live column whose type the catalogue doesn't tell is not held against the model.
    if (liveType && !fitsLiveType(stored, liveType)) {
      const message = `Column ${name} type differs: model expects a ${modelType} value, live column is ${liveType}.`
      return [{ kind: 'type_mismatch', severity: 'actionable', column: name, modelType, liveType, message }]
    }
    // Only a definite `true` counts, so unknown nullability passes. A live column that is stricter
    // than the model isn't reported either.
    if (stored.isNullable || live.nullable !== true) return []
    const message = `Column ${name} is modeled NOT NULL but the live column is nullable.`
    return [{ kind: 'nullability', severity: 'warning', column: name, liveType, message }]
  })

function extraColumns(entity: DataModelEntity, liveTable: LiveTable): ComparisonItem[] {
  // Built from all columns of the entity, not from `storedColumns`, so that a live column counts
  // as extra only if the model has no column of that name.
  const modeled = new Set(entity.columns.map(({ columnName }) => columnName.toLowerCase()))
  return liveTable.columns
    .filter(({ name }) => !modeled.has(name.toLowerCase()))
    .map(({ name, dataType }) => ({
      kind: 'extra_column',
      severity: 'info',
      liveColumn: name,
      liveType: dataType,
      message: `Live column ${name} (${dataType ?? 'unknown'}) is not represented in the API model — kept as-is.`,
    }))
}
