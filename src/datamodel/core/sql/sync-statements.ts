import type { DataModelEntity, TableOverrides } from '../entities/entity'
import { findLiveColumn, type LiveTable } from '../live/live-table'
import { columnDefinition, createTableText } from './create-tables'
import { type DialectId, quoteLiveTable } from './dialects'
import { sqlComment } from './sql-comment'
import { integerSize, sqlTypesCompatible } from './sql-types'
import { type StoredColumn, storedColumns } from './stored-columns'
import { planTables, type TablePlan } from './table-plan'

/** Brings a live table towards its entity without taking anything away. Without end marks. */
export function syncStatements(
  dialectId: DialectId,
  entity: DataModelEntity,
  liveTable: LiveTable | undefined,
  entities: readonly DataModelEntity[],
  overrides?: TableOverrides,
): string[] {
  const all = entities.some(({ id }) => id === entity.id) ? entities : [...entities, entity]
  return planSync(planTables(dialectId, all, overrides), entity, liveTable)
}

export function planSync(plan: TablePlan, entity: DataModelEntity, liveTable?: LiveTable): string[] {
  if (!liveTable) return [createTableText(plan, entity)]
  const { dialectId } = plan
  return storedColumns(dialectId, entity).flatMap((stored) => {
    const { column, type, isNullable } = stored
    const live = findLiveColumn(liveTable, column.columnName)
    if (!live) {
      const definition = columnDefinition(dialectId, stored)
      const statement = `ALTER TABLE ${quoteTable(plan, entity, liveTable)} ${addColumn[dialectId](definition)}`
      if (isNullable && !column.unique) return [statement]
      return [forReview('existing rows require a backfill and constraint review.', statement)]
    }
    if (!live.dataType || sqlTypesCompatible(type, live.dataType)) return []
    return [changeType(plan, entity, liveTable, stored)]
  })
}

/** Whole numbers of any size do for the model, but not for a foreign key. */
export function fitReference(
  plan: TablePlan,
  entity: DataModelEntity,
  liveTable: LiveTable,
  columnName: string,
): string[] {
  const size = integerSize(findLiveColumn(liveTable, columnName)?.dataType ?? '')
  return storedColumns(plan.dialectId, entity)
    .filter(({ column, type }) => column.columnName === columnName && size && integerSize(type) !== size)
    .map((stored) => changeType(plan, entity, liveTable, stored))
}

const quoteTable = (plan: TablePlan, entity: DataModelEntity, liveTable: LiveTable): string =>
  liveTable.schema ? quoteLiveTable(plan.dialectId, liveTable) : plan.quoteTable(entity)

function changeType(
  plan: TablePlan,
  entity: DataModelEntity,
  liveTable: LiveTable,
  stored: StoredColumn,
): string {
  const change = changeColumn[plan.dialectId](columnDefinition(plan.dialectId, stored))
  const statement = `ALTER TABLE ${quoteTable(plan, entity, liveTable)} ${change}`
  return forReview('type change may truncate data or alter constraints.', statement)
}

/** A statement that a person has to look at before it can run. */
export const forReview = (reason: string, statement: string): string =>
  `-- REVIEW ONLY: ${reason}\n${sqlComment(statement)}`

type ColumnChange = Record<DialectId, (definition: string) => string>

const addColumn: ColumnChange = {
  mysql: (definition) => `ADD COLUMN ${definition}`,
  sqlserver: (definition) => `ADD ${definition}`,
  oracle: (definition) => `ADD (${definition})`,
}

const changeColumn: ColumnChange = {
  mysql: (definition) => `MODIFY COLUMN ${definition}`,
  sqlserver: (definition) => `ALTER COLUMN ${definition}`,
  oracle: (definition) => `MODIFY (${definition})`,
}
