/*
 * Compares the stored columns of an entity with a live table and answers the SQL that brings the
 * table closer to it. Without a live table that is one CREATE TABLE, otherwise at most one ALTER
 * TABLE for each stored column. syncStatements makes a plan for a single entity and hands it to
 * planSync, which also takes a plan that is ready. What might fail on existing rows or change them
 * goes through forReview and comes back as a comment.
 */
import { columnDefinition, createTableText } from './create-tables'
import { type DialectId, quoteLiveTable } from './dialects'
import type { DataModelEntity, TableOverrides } from './entity'
import { findLiveColumn, type LiveTable } from './live-table'
import { sqlComment } from './sql-comment'
import { sqlTypesCompatible } from './sql-types'
import { storedColumns } from './stored-columns'
import { planTables, type TablePlan } from './table-plan'

/** Brings a live table towards its entity without taking anything away. Without end marks. */
export function syncStatements(
  dialectId: DialectId,
  entity: DataModelEntity,
  liveTable: LiveTable | undefined,
  entities: readonly DataModelEntity[],
  overrides?: TableOverrides,
): string[] {
  // The plan covers the entities it is given, so one whose id is not among them is put at the end.
  const all = entities.some(({ id }) => id === entity.id) ? entities : [...entities, entity]
  return planSync(planTables(dialectId, all, overrides), entity, liveTable)
}

export function planSync(plan: TablePlan, entity: DataModelEntity, liveTable?: LiveTable): string[] {
  if (!liveTable) return [createTableText(plan, entity)]
  const { dialectId } = plan
  const table = liveTable.schema ? quoteLiveTable(dialectId, liveTable) : plan.quoteTable(entity)
  return storedColumns(dialectId, entity).flatMap((stored) => {
    const { column, type, isNullable } = stored
    const live = findLiveColumn(liveTable, column.columnName)
    const definition = columnDefinition(dialectId, stored)
    if (!live) {
      const statement = `ALTER TABLE ${table} ${addColumn[dialectId](definition)}`
      if (isNullable && !column.unique) return [statement]
      return [forReview('existing rows require a backfill and constraint review.', statement)]
    }
    // A live column of unknown type is left as it is, since there is nothing to compare.
    if (!live.dataType || sqlTypesCompatible(type, live.dataType)) return []
    const statement = `ALTER TABLE ${table} ${changeColumn[dialectId](definition)}`
    return [forReview('type change may truncate data or alter constraints.', statement)]
  })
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

/**
 * Takes the whole column definition, not just the type.
 */
const changeColumn: ColumnChange = {
  mysql: (definition) => `MODIFY COLUMN ${definition}`,
  sqlserver: (definition) => `ALTER COLUMN ${definition}`,
  oracle: (definition) => `MODIFY (${definition})`,
}
