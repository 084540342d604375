import { type DataModelEntity, type TableOverrides, tableNameOf } from '../entities/entity'
import { findLiveColumn, type LiveTable, namedAsLive } from '../live/live-table'
import { columnDefinition, createTableText } from './create-tables'
import { type DialectId, sqlDialects } from './dialects'
import { sqlComment } from './sql-comment'
import { integerSize } from './sql-types'
import { fitsLiveType, type StoredColumn, storedColumns } from './stored-columns'
import { planTables, type TablePlan } from './table-plan'

/** Brings a live table towards its entity without taking anything away. Without end marks. */
export function syncStatements(
  dialectId: DialectId,
  entity: DataModelEntity,
  liveTable: LiveTable | undefined,
  entities: readonly DataModelEntity[],
  overrides?: TableOverrides,
): string[] {
  const named = namedAsLive(entity, liveTable)
  const others = entities.some(({ id }) => id === entity.id) ? entities : [...entities, entity]
  const all = others.map((other) => (other.id === entity.id ? named : other))
  const table = tableNameOf(entity, overrides)
  const plan = planTables(dialectId, all, overrides, (name) => (name === table ? liveTable : undefined))
  return planSync(plan, named, liveTable)
}

export function planSync(plan: TablePlan, entity: DataModelEntity, liveTable?: LiveTable): string[] {
  if (!liveTable) return [createTableText(plan, entity)]
  const { dialectId } = plan
  return storedColumns(dialectId, entity).flatMap((stored) => {
    const live = findLiveColumn(liveTable, stored.column.columnName)
    if (!live) return [addColumn(plan, entity, stored)]
    if (!live.dataType || fitsLiveType(stored, live.dataType)) return []
    return [changeType(plan, entity, stored)]
  })
}

/** A new column that asks nothing of the rows that are there. */
export const isAddedFreely = ({ column, isNullable }: StoredColumn): boolean => isNullable && !column.unique

export function addColumn(plan: TablePlan, entity: DataModelEntity, stored: StoredColumn): string {
  const definition = columnDefinition(plan.dialectId, stored)
  const statement = `ALTER TABLE ${plan.quoteTable(entity)} ${addition[plan.dialectId](definition)}`
  if (isAddedFreely(stored)) return statement
  return forReview('existing rows require a backfill and constraint review.', statement)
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
    .map((stored) => changeType(plan, entity, stored))
}

export function changeType(plan: TablePlan, entity: DataModelEntity, stored: StoredColumn): string {
  const change = changeColumn[plan.dialectId](plan.quote(stored.column.columnName), stored)
  const statement = `ALTER TABLE ${plan.quoteTable(entity)} ${change}`
  return forReview('type change may truncate data or alter constraints.', statement)
}

/** A statement that a person has to look at before it can run. */
export const forReview = (reason: string, statement: string): string =>
  `-- REVIEW ONLY: ${reason}\n${sqlComment(statement)}`

const addition: Record<DialectId, (definition: string) => string> = {
  mysql: (definition) => `ADD COLUMN ${definition}`,
  sqlserver: (definition) => `ADD ${definition}`,
  oracle: (definition) => `ADD (${definition})`,
}

const nullability = ({ isNullable }: StoredColumn) => (isNullable ? 'NULL' : 'NOT NULL')

/** The column keeps its keys: no database takes them with a change, or it makes second ones. */
const changeColumn: Record<DialectId, (name: string, stored: StoredColumn) => string> = {
  mysql: (name, stored) =>
    `MODIFY COLUMN ${name} ${stored.isIdentity ? sqlDialects.mysql.identityType : stored.type} ${nullability(stored)}`,
  sqlserver: (name, stored) => `ALTER COLUMN ${name} ${stored.type} ${nullability(stored)}`,
  // It refuses to be told once more whether NULL may stand there.
  oracle: (name, { type }) => `MODIFY (${name} ${type})`,
}
