/*
 * Works out which indexes a model needs beside its primary keys and writes a CREATE INDEX
 * statement for each. planIndexes walks the tables in the order of the plan, collects single
 * columns and composite lists through wantedIndexes, and then names and quotes them.
 * secondaryIndexes makes the plan first, for callers that have none; furtherIndexes starts from a
 * finished plan and drops what MySQL creates by itself.
 */
import type { CompositeIndex, DataModelEntity } from '../entities/entity'
import type { DialectId } from './dialects'
import { primaryKeyNames, storedColumns } from './stored-columns'
import { constraintNames, planTables, type SqlStatements, type TablePlan } from './table-plan'

export interface IndexDefinition {
  /**
   * The plain name, not the quoted one: furtherIndexes finds the entity by it.
   */
  table: string
  name: string
  columns: string[]
  unique: boolean
  /**
   * More than a note for readers: furtherIndexes decides by 'unique' and 'foreign-key' what to
   * drop for MySQL.
   */
  reason: string
  /** Without its end mark. */
  statement: string
}

interface SecondaryIndexes extends SqlStatements {
  indexes: IndexDefinition[]
}

export const secondaryIndexes = (
  dialectId: DialectId,
  entities: readonly DataModelEntity[],
): SecondaryIndexes => planIndexes(planTables(dialectId, entities))

export function planIndexes(plan: TablePlan): SecondaryIndexes {
  const nameFor = constraintNames()
  const indexes: IndexDefinition[] = []
  for (const entity of plan.order) {
    if (plan.twinOf(entity)) continue
    const table = entity.tableName
    for (const { columns, unique, reason, name: given } of wantedIndexes(plan.dialectId, entity)) {
      // A unique column email of pets gives "uq_pets_email", a reference owner gives
      // "idx_pets_owner". A name that comes with a composite index is used as it is and does not
      // pass through nameFor.
      const name = given ?? nameFor(`${unique ? 'uq' : 'idx'}_${table}_${columns.join('_')}`)
      const place = `${plan.quoteTable(entity)} (${columns.map(plan.quote).join(', ')})`
      const filter = unique && plan.dialectId === 'sqlserver' ? withoutNulls(plan, entity, columns) : ''
      const statement = `CREATE ${unique ? 'UNIQUE ' : ''}INDEX ${plan.quote(name)} ON ${place}${filter}`
      indexes.push({ table, name, columns, unique, reason, statement })
    }
  }
  const statements = indexes.map(({ statement }) => statement)
  return { indexes, statements, sql: statements.map((statement) => `${statement};`).join('\n') }
}

/** For SQL Server one NULL equals another, unless the index leaves them out. */
function withoutNulls(plan: TablePlan, entity: DataModelEntity, columns: readonly string[]): string {
  // Nullability is that of the stored column, which can differ from the model: a key column is not
  // nullable there. With two nullable columns the tests are joined by AND, so a row with a NULL in
  // just one of them is outside the index and may repeat.
  const tests = storedColumns(plan.dialectId, entity)
    .filter(({ column, isNullable }) => isNullable && columns.includes(column.columnName))
    .map(({ column }) => `${plan.quote(column.columnName)} IS NOT NULL`)
  return tests.length > 0 ? ` WHERE ${tests.join(' AND ')}` : ''
}

/** Those that have to be made beside the tables: in MySQL unique columns and foreign keys have one by themselves. */
export function furtherIndexes(plan: TablePlan): IndexDefinition[] {
  const { indexes } = planIndexes(plan)
  if (plan.dialectId !== 'mysql') return indexes
  const byTable = new Map(plan.order.map((entity) => [entity.tableName, entity]))
  return indexes.filter(({ table, reason, columns: [name] }) => {
    const entity = byTable.get(table)!
    const column = entity.columns.find(({ columnName }) => columnName === name)
    // Without an enforced foreign key MySQL makes no index for the reference, so that one stays in
    // the list.
    return reason !== 'unique' && !(reason === 'foreign-key' && column && plan.foreignKey(entity, column))
  })
}

function wantedIndexes(dialectId: DialectId, entity: DataModelEntity): CompositeIndex[] {
  const wanted = new Map<string, CompositeIndex>()
  for (const { columnName, primaryKey, unique, refEntityId } of entity.columns) {
    // Primary key columns have their index through the key. For a column that is both unique and a
    // reference, one unique index serves both.
    if (primaryKey || wanted.has(columnName) || (!unique && refEntityId === undefined)) continue
    wanted.set(columnName, { columns: [columnName], unique, reason: unique ? 'unique' : 'foreign-key' })
  }
  const all = [...wanted.values(), ...(entity.compositeIndexes ?? [])]
  return dialectId === 'oracle' ? withoutRepeats(entity, all) : all
}

/** Oracle refuses a second index on the same columns, and each key and unique column has one. */
function withoutRepeats(entity: DataModelEntity, indexes: CompositeIndex[]): CompositeIndex[] {
  // As JSON, ["a,b"] and ["a","b"] stay apart, which a plain join would mix up. The order counts
  // too: (a, b) and (b, a) are different indexes.
  const listOf = (columns: string[]) => JSON.stringify(columns)
  const taken = new Set([listOf(primaryKeyNames(entity))])
  for (const { columnName, unique } of entity.columns) if (unique) taken.add(listOf([columnName]))
  const kept = new Set<CompositeIndex>()
  // Unique ones go first, so where a plain and a unique index share their columns, the unique one
  // is kept and the rule is not lost. The sort is stable: among equals the earlier one wins.
  for (const index of indexes.toSorted((a, b) => Number(b.unique) - Number(a.unique))) {
    const list = listOf(index.columns)
    if (!taken.has(list)) kept.add(index)
    taken.add(list)
  }
  // Filtering the original list brings back its order, which the sort had changed.
  return indexes.filter((index) => kept.has(index))
}
