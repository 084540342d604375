/*
 * Writes the SQL script that takes a database from one design to another, working from the two
 * designs alone without reading a database. Both are planned for the same dialect, and Built looks
 * up what the old one has by table and column name. Statements for tables and columns come first,
 * then foreign keys, then indexes, and at the end comments on whatever the old design had and the
 * new one lacks or changes. Each step decides for itself whether its statement can run at once or
 * has to wait as a comment.
 */
import type { DataModelEntity, EntityColumn } from '../entities/entity'
import { keyColumnName } from '../entities/entity'
import { tableKey } from '../entities/naming'
import { addForeignKey, createTableText } from '../sql/create-tables'
import { type DialectId, scriptStart } from '../sql/dialects'
import { referencingColumns } from '../sql/foreign-keys'
import { furtherIndexes } from '../sql/secondary-indexes'
import { sqlComment } from '../sql/sql-comment'
import { type StoredColumn, storedColumns } from '../sql/stored-columns'
import { addColumn, changeType, forReview, isAddedFreely } from '../sql/sync-statements'
import { planTables, type TablePlan } from '../sql/table-plan'
import { type DatabaseDesign, designToEntities } from './database-design'

/**
 * The way from a database built after one design to another design. What the script makes itself holds no data yet, so
 * it gets its keys and indexes at once; whatever touches existing rows, or takes anything away, is left to a person.
 */
export function designUpgradeSql(dialectId: DialectId, base: DatabaseDesign, target: DatabaseDesign): string {
  const old = planTables(dialectId, designToEntities(base))
  const next = planTables(dialectId, designToEntities(target))
  const before = new Built(old)
  // The order matters: a foreign key needs both tables, and an index needs its columns, so all
  // tables and columns are brought before either.
  const statements = [
    ...next.order.flatMap((entity) => bringTable(next, entity, before)),
    ...next.order.flatMap((entity) => joinTable(next, entity, before)),
    ...newIndexes(next, old, before),
  ].map((statement) => `${statement};`)
  const items = [...statements, ...keptIndexes(next, old), ...keptParts(next, old)]
  // Equal designs give an empty text instead of a script with nothing but a header.
  if (items.length === 0) return ''
  const header = [
    'Upgrade from the saved baseline; not a live database comparison.',
    'Review commented changes before execution.',
  ]
  return `${sqlComment(header.join('\n'))}\n${scriptStart[dialectId]}\n${items.join('\n\n')}\n`
}

/** What the old design has built. */
class Built {
  /**
   * First by table key, then by column name in lower case, so a column name that differs only in
   * case counts as the same column.
   */
  readonly #tables: Map<string, Map<string, StoredColumn>>

  constructor({ dialectId, entities }: TablePlan) {
    this.#tables = new Map(
      entities.map((entity) => [
        tableKey(entity.tableName),
        new Map(storedColumns(dialectId, entity).map((stored) => [keyOf(stored.column), stored])),
      ]),
    )
  }

  hasTable = ({ tableName }: DataModelEntity): boolean => this.#tables.has(tableKey(tableName))

  column = ({ tableName }: DataModelEntity, column: EntityColumn): StoredColumn | undefined =>
    this.#tables.get(tableKey(tableName))?.get(keyOf(column))
}

const keyOf = ({ columnName }: EntityColumn): string => columnName.toLowerCase()

/**
 * A table that isn't there is created whole. In one that is, a missing column is added, a column
 * with another stored type gets a type change, and the rest is left alone. Other rules, such as
 * nullability, are not handled here but noted by keptParts.
 */
function bringTable(plan: TablePlan, entity: DataModelEntity, before: Built): string[] {
  // Its references follow when all tables are there.
  if (!before.hasTable(entity)) return [createTableText({ ...plan, foreignKey: () => undefined }, entity)]
  return storedColumns(plan.dialectId, entity).flatMap((stored) => {
    const was = before.column(entity, stored.column)
    if (!was) return [addColumn(plan, entity, stored)]
    return was.type === stored.type ? [] : [changeType(plan, entity, stored, { dataType: was.type })]
  })
}

/** The script makes the column itself, so nothing stands in it. */
function isEmpty(plan: TablePlan, entity: DataModelEntity, columnName: string, before: Built): boolean {
  if (!before.hasTable(entity)) return true
  const stored = storedColumns(plan.dialectId, entity).find(({ column }) => column.columnName === columnName)
  // In an existing table only a new column counts, and only if it is added freely. One that was
  // there before may hold data.
  return stored !== undefined && !before.column(entity, stored.column) && isAddedFreely(stored)
}

function joinTable(plan: TablePlan, entity: DataModelEntity, before: Built): string[] {
  return referencingColumns(entity).flatMap((column) => {
    // The old design already had this reference, so there is nothing to add. A new table or column
    // finds no old column here and goes on. The ids come from two separate conversions, so this
    // relies on a table getting the same id in both.
    if (before.column(entity, column)?.column.refEntityId === column.refEntityId) return []
    const statement = addForeignKey(plan, entity, column)
    // Both ends must be fine: no values in the referencing column that could lack a parent, and a
    // key of the same type to point to. A new table profiles that points to customers still waits
    // if the key of customers goes from integer to string.
    if (isEmpty(plan, entity, column.columnName, before) && isKeyReady(plan, column, before))
      return [statement]
    return [forReview('validate existing rows before enforcing the relationship.', statement)]
  })
}

/** The key that the column points to is, or will be, of the type that the new design wants. */
function isKeyReady({ dialectId, entities }: TablePlan, { refEntityId }: EntityColumn, before: Built) {
  const parent = entities.find(({ id }) => id === refEntityId)!
  // A new parent is created with the key of the new design, so there is nothing to compare.
  if (!before.hasTable(parent)) return true
  const key = storedColumns(dialectId, parent).find(
    ({ column }) => column.columnName === keyColumnName(parent),
  )!
  const was = before.column(parent, key.column)
  // An existing parent must have had this column as its key already, with the same stored type,
  // because a change of either is left to a person and may not have happened when this statement
  // runs.
  return was?.column.primaryKey === true && was.type === key.type
}

function newIndexes(next: TablePlan, old: TablePlan, before: Built): string[] {
  // Indexes are compared by their whole statement. One that has changed in any way is therefore
  // new here, and its old form turns up in keptIndexes.
  const known = new Set(furtherIndexes(old).map(({ statement }) => statement))
  const byTable = new Map(next.entities.map((entity) => [entity.tableName, entity]))
  return furtherIndexes(next).flatMap(({ statement, table, columns, unique }) => {
    if (known.has(statement)) return []
    const entity = byTable.get(table)!
    // On an existing table a unique index waits even if its columns are new: the rows already
    // there would usually share one value, and SQL Server, for one, counts two NULLs as
    // duplicates. An index that isn't unique can't fail on values, but still runs at once only if
    // all its columns are empty.
    const isFree =
      !before.hasTable(entity) ||
      (!unique && columns.every((column) => isEmpty(next, entity, column, before)))
    if (isFree) return [statement]
    return [sqlComment(`REVIEW: check existing data and indexes before running.\n${statement}`)]
  })
}

/**
 * No DROP is written. The old definition goes into the comment so that a person can find the index
 * and decide.
 */
function keptIndexes(next: TablePlan, old: TablePlan): string[] {
  const wanted = new Set(furtherIndexes(next).map(({ statement }) => statement))
  return furtherIndexes(old)
    .filter(({ statement }) => !wanted.has(statement))
    .map(({ statement }) =>
      sqlComment(
        `REVIEW: index removed or changed in the new design; existing index is preserved.\nPrevious definition: ${statement}`,
      ),
    )
}

/** What the new design no longer has, or has with other rules. */
function keptParts(next: TablePlan, old: TablePlan): string[] {
  const tables = new Map(next.entities.map((entity) => [tableKey(entity.tableName), entity]))
  const notes = old.entities.flatMap((entity) => {
    const { tableName } = entity
    const now = tables.get(tableKey(tableName))
    // A missing table gets one note, not a further one for each of its columns.
    if (!now) return [`${tableName} is absent from the new design. Existing table is preserved.`]
    const columns = new Map(now.columns.map((column) => [keyOf(column), column]))
    return entity.columns.flatMap((column) => {
      const place = `${tableName}.${column.columnName}`
      const other = columns.get(keyOf(column))
      if (!other) return [`${place} was removed or renamed. Existing data is preserved.`]
      // The type isn't among these rules because bringTable already deals with it.
      const isSame = (['primaryKey', 'nullable', 'unique', 'refEntityId'] as const).every(
        (rule) => column[rule] === other[rule],
      )
      if (isSame) return []
      return [`constraints changed for ${place}; verify keys, nullability, uniqueness and existing rows.`]
    })
  })
  return notes.map((note) => sqlComment(`REVIEW: ${note}`))
}
