import type { DataModelEntity } from '../entities/entity'
import { findLiveColumn, type LiveColumn, type LiveTable } from '../live/live-table'
import { columnDefinition, createTableText } from './create-tables'
import { type DialectId, sqlDialects } from './dialects'
import { changedType, fitsLiveType, keepsValues } from './live-types'
import { onOneLine, sqlComment } from './sql-comment'
import { integerSize } from './sql-types'
import { isText, longestRow, rowBytes, type StoredColumn, storedColumns } from './stored-columns'
import type { TablePlan } from './table-plan'

/** Brings a live table towards its entity without taking anything away. Without end marks. */
export function planSync(plan: TablePlan, entity: DataModelEntity, liveTable?: LiveTable): string[] {
  if (!liveTable) return [createTableText(plan, entity)]
  const { dialectId } = plan
  let bytes = liveTable.columns.reduce(
    (sum, { dataType = '', collation }) => sum + rowBytes(dataType, collation),
    0,
  )
  const isVersioned = liveTable.columns.some((column) => column.isVersioned)
  return storedColumns(dialectId, entity).flatMap((stored) => {
    const live = findLiveColumn(liveTable, stored.column.columnName)
    if (!live) {
      bytes += rowBytes(stored.type, stored.collation)
      const isFull = dialectId === 'mysql' && bytes > longestRow
      return [addColumn(plan, entity, stored, isVersioned ? versioned : isFull ? full : undefined)]
    }
    if (!live.dataType || fitsLiveType(stored, live.dataType)) return []
    return [changeType(plan, entity, stored, live)]
  })
}

const full = 'the rows of this table may have no room left; TEXT takes less of it.'
const versioned =
  'this table keeps its history; SET @@system_versioning_alter_history = KEEP first, and the history gets the column, too.'

/** A new column that asks nothing of the rows that are there. */
export const isAddedFreely = ({ column, isNullable }: StoredColumn): boolean => isNullable && !column.unique

export function addColumn(
  plan: TablePlan,
  entity: DataModelEntity,
  stored: StoredColumn,
  obstacle?: string,
): string {
  const definition = columnDefinition(plan.dialectId, stored)
  const statement = `ALTER TABLE ${plan.quoteTable(entity)} ${addition[plan.dialectId](definition)}`
  if (obstacle) return forReview(obstacle, statement)
  if (isAddedFreely(stored)) return statement
  return forReview('existing rows require a backfill and constraint review.', statement)
}

/** Whole numbers of any size and texts of any order do for the model, but not for a foreign key. */
export function fitReference(
  plan: TablePlan,
  entity: DataModelEntity,
  liveTable: LiveTable,
  columnName: string,
): string[] {
  const live = findLiveColumn(liveTable, columnName)
  const size = integerSize(live?.dataType ?? '')
  const fits = ({ type, collation }: StoredColumn) =>
    size ? integerSize(type) === size : !collation || !live?.collation || collation === live.collation
  return storedColumns(plan.dialectId, entity)
    .filter((stored) => stored.column.columnName === columnName && !fits(stored))
    .map((stored) => changeType(plan, entity, stored, live))
}

export function changeType(
  plan: TablePlan,
  entity: DataModelEntity,
  wanted: StoredColumn,
  live?: Partial<LiveColumn>,
): string {
  const type = changedType(plan.dialectId, wanted, live?.dataType)
  const name = plan.quote(wanted.column.columnName)
  if (live?.dataType && !keepsValues(live.dataType, type)) {
    const place = `${plan.quoteTable(entity)}.${name}`
    const reason = `${place} is ${live.dataType}, the model wants ${type}. Its values would become others: decide what each is to be, and copy them into a new column.`
    return sqlComment(`REVIEW ONLY: ${onOneLine(reason)}`)
  }
  const change = changeColumn[plan.dialectId](name, { ...wanted, type }, live)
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

/** Whether NULL may stand there is another matter than the type. */
const nullability = ({ isNullable }: StoredColumn, live?: Partial<LiveColumn>) =>
  (live?.nullable ?? isNullable) ? 'NULL' : 'NOT NULL'

const collationOf = ({ type, collation }: StoredColumn, live?: Partial<LiveColumn>) =>
  isText(type) ? (collation ?? live?.collation) : undefined

const kinds = [/^ENUM/i, /CHAR|TEXT/i, /DATE|TIME/i, /INT|DECIMAL|FLOAT|DOUBLE/i]
const kindOf = (type: string) => kinds.findIndex((kind) => kind.test(type))

/** A text can begin as any value did, but no number as an empty text, and only times follow each change of their row. */
function attributesFor(type: string, { dataType = '', attributes }: Partial<LiveColumn> = {}) {
  const [from, to] = [kindOf(dataType), kindOf(type)]
  if (from === to || (to === 1 && from !== 2)) return attributes
  return attributes?.replace(/^DEFAULT (?:b?'(?:[^']|'')*'|[^\s']+)(?: ON UPDATE \S+)? ?/, '')
}

/** The column keeps its keys: no database takes them with a change, or it makes second ones. */
const changeColumn: Record<
  DialectId,
  (name: string, stored: StoredColumn, live?: Partial<LiveColumn>) => string
> = {
  mysql: (name, stored, live) => {
    const type = stored.isIdentity ? sqlDialects.mysql.identityType : stored.type
    // A value that is generated says itself whether it can be NULL.
    const rule = live?.attributes?.startsWith('GENERATED') ? undefined : nullability(stored, live)
    return ['MODIFY COLUMN', name, type, collationOf(stored, live), rule, attributesFor(type, live)]
      .filter(Boolean)
      .join(' ')
  },
  sqlserver: (name, stored, live) =>
    ['ALTER COLUMN', name, stored.type, collationOf(stored, live), nullability(stored, live)]
      .filter(Boolean)
      .join(' '),
  // It refuses to be told once more whether NULL may stand there.
  oracle: (name, { type }) => `MODIFY (${name} ${type})`,
}
