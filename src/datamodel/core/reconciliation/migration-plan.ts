/*
 * Turns the comparison of the model with the live tables into one numbered list of migration
 * steps. The passes run in a fixed order: missing tables, tables whose name a view has taken,
 * drifted tables, orphans, foreign keys, and last a single step for indexes. Create steps record
 * their number by entity, and the passes after them look these numbers up to say which steps they
 * wait for, so the creating pass has to come first. What was created there also decides which
 * indexes are left for the end.
 */
import type { DataModelEntity } from '../entities/entity'
import { tableKey } from '../entities/naming'
import { type LiveIndex, qualifiedTableName } from '../live/live-table'
import { createTableText, lateForeignKeys, twinNote } from '../sql/create-tables'
import { quoteLiveTable } from '../sql/dialects'
import { referenceEdge, referencingColumns } from '../sql/foreign-keys'
import { furtherIndexes, type IndexDefinition, planIndexes } from '../sql/secondary-indexes'
import { onOneLine } from '../sql/sql-comment'
import { fitReference, forReview } from '../sql/sync-statements'
import type { ComparedTables } from './compare-tables'
import type { MigrationStep } from './reconciliation'

export const nameIsTaken =
  'The database has something else of this name, such as a view or a sequence. Give the table another name, or leave it out.'

/** The additive way from the live database to the model, in the order in which it can be gone. */
export function migrationPlan(tables: ComparedTables, liveIndexes?: readonly LiveIndex[]): MigrationStep[] {
  const { plan, compare, sync, liveTable, isNamedLikeView, relationships } = tables
  const steps: MigrationStep[] = []
  // The number is read before the push, so the first step is 1. What a caller passes wins over the
  // defaults, as it is spread last. The default arrays are new on every call, so adding SQL to one
  // step later does not touch another.
  const add = (step: Pick<MigrationStep, 'kind' | 'target' | 'description'> & Partial<MigrationStep>) =>
    steps.push({ order: steps.length + 1, sql: [], blockedBy: [], requiresReview: false, ...step })

  const orders = new Map<string, number>()
  // Finds the create steps of the tables that an entity refers to. A parent has a number only once
  // its create step is in the list, so one that is already live, or that comes later in a cycle,
  // adds nothing here.
  const parentSteps = (entity: DataModelEntity) =>
    referencingColumns(entity).flatMap(({ refEntityId }) => orders.get(refEntityId!) ?? [])

  const further = furtherIndexes(plan)
  const missing = plan.order.filter(
    (entity) => compare(entity).status === 'missing' && !isNamedLikeView(entity),
  )
  // The create steps carry the further indexes of their tables. The index step at the end passes
  // these tables over, or it would propose the same indexes a second time.
  const created = new Set(missing.map((entity) => tableKey(compare(entity).table)))
  for (const entity of missing) {
    // An entity that shares the table of a twin gets a step with a note in place of a second
    // CREATE TABLE. The step still has its number, so that tables which refer to this entity can
    // wait for it.
    add({
      kind: 'create_table',
      target: compare(entity).table,
      description: creation(entity, compare(entity).table),
      sql: plan.twinOf(entity)
        ? [twinNote(plan, entity)!]
        : [
            createTableText(plan, entity),
            ...further.filter(({ table }) => table === entity.tableName).map(({ statement }) => statement),
          ],
      blockedBy: parentSteps(entity),
    })
    // This has to follow the add: the length of the list is then the number of the step just
    // added.
    orders.set(entity.id, steps.length)
  }
  // The list holds nothing but create steps so far, so the SQL of the last one runs when the new
  // tables exist. If no table is missing there is no last step, and nothing is added.
  steps.at(-1)?.sql.push(...lateForeignKeys(plan, missing))

  // These steps are not entered in the map of orders, so no other step is reported as blocked by
  // them.
  for (const entity of plan.order) {
    if (!isNamedLikeView(entity) || plan.twinOf(entity)) continue
    add({
      kind: 'create_table',
      target: compare(entity).table,
      description: nameIsTaken,
      sql: sync(entity),
      blockedBy: parentSteps(entity),
      requiresReview: true,
    })
  }

  // All create steps are numbered by now, so a new column that points to a new table waits for the
  // step that makes it.
  for (const entity of plan.order) {
    if (compare(entity).status !== 'drift' || plan.twinOf(entity)) continue
    const target = compare(entity).table
    add({
      kind: 'alter_table',
      target,
      description: `Bring live table ${target} in line with the ${entity.name} model using additive changes.`,
      sql: sync(entity),
      blockedBy: parentSteps(entity),
      requiresReview: true,
    })
  }

  for (const orphan of tables.orphans) {
    const target = qualifiedTableName(orphan)
    add({
      kind: 'review_orphan_table',
      target,
      description: `Table ${target} exists in the database but is not represented by the API model. It is kept as-is; decide whether to surface it as a component schema or leave it internal.`,
      requiresReview: true,
    })
  }

  // A live table is written as the database has it, with its schema if need be, as in
  // `sales`.`orders`; a new one gets the plan's quoting.
  const quoteTable = (name: string) => {
    const live = liveTable(name)
    return live ? quoteLiveTable(plan.dialectId, live) : plan.quote(name)
  }
  const byId = new Map(plan.entities.map((entity) => [entity.id, entity]))
  for (const { fromTable, fromColumn, toTable, toColumn, origin, childEntityId } of relationships) {
    const entity = byId.get(childEntityId ?? '')
    const live = liveTable(fromTable)
    const column = entity?.columns.find(({ columnName }) => columnName === fromColumn)
    // Only an explicit false bars the key. If nothing is known about the live key, the
    // relationship is treated as possible.
    const isBarred = column?.liveKey?.isReferable === false
    // A new table has all the keys that it can have.
    if (!entity || !column || origin !== 'model' || !(live || isBarred)) continue
    // No review would help: there is no key of one column.
    if (plan.unenforceable.has(referenceEdge(entity, column))) continue
    const child = `ALTER TABLE ${quoteTable(fromTable)} ADD FOREIGN KEY (${plan.quote(fromColumn)})`
    const parent = `REFERENCES ${quoteTable(toTable)} (${plan.quote(toColumn)})`
    const reason = isBarred
      ? `${onOneLine(`${toTable}.${toColumn}`)} takes no foreign key yet: its values may repeat, or its table is missing, partitioned or of an engine without such keys.`
      : 'validate existing rows before enforcing the relationship.'
    // Statements that fit the column to its parent stand before the key, as the key needs columns
    // that agree. A child that is not live has no column to change yet.
    add({
      kind: 'alter_table',
      target: fromTable,
      description: 'Review orphan rows and key compatibility before adding this foreign key.',
      sql: [
        ...(live ? fitReference(plan, entity, live, fromColumn) : []),
        forReview(reason, `${child} ${parent}`),
      ],
      requiresReview: true,
    })
  }

  // In MySQL each foreign key has its index, if only together with its other columns.
  const kept =
    liveIndexes && plan.dialectId === 'mysql' ? relationships.filter(({ origin }) => origin !== 'model') : []
  // Compares the first column of the planned index with the columns of live foreign keys.
  const isKept = ({ reason, table, columns: [name] }: IndexDefinition) =>
    reason === 'foreign-key' &&
    kept.some(({ fromTable, fromColumn }) => tableKey(fromTable) === tableKey(table) && fromColumn === name)
  // Without a list of live indexes the last test lets everything through. With one, a live index
  // on (note, id) serves a plain index planned on note, but not a unique one, since it lets a note
  // repeat with another id.
  const missingIndexes = planIndexes(plan).indexes.filter(
    (index) =>
      !created.has(tableKey(index.table)) &&
      !liveTable(index.table)?.isHidden &&
      !isKept(index) &&
      !liveIndexes?.some((live) => serves(live, index)),
  )
  if (missingIndexes.length > 0) {
    add({
      kind: 'alter_table',
      target: [...new Set(missingIndexes.map(({ table }) => table))].join(', '),
      description: liveIndexes
        ? 'Review index definitions; the database has no index on these columns.'
        : 'Review index definitions; existing index metadata is not available.',
      sql: missingIndexes.map(({ statement }) =>
        forReview('verify existing indexes and duplicates.', statement),
      ),
      requiresReview: true,
    })
  }
  return steps
}

/** An index finds what another one would that begins with the same columns. */
const serves = (live: LiveIndex, { table, columns, unique }: IndexDefinition): boolean =>
  tableKey(live.table) === tableKey(table) &&
  columns.every((name, place) => live.columns[place]?.toLowerCase() === name.toLowerCase()) &&
  (!unique || (live.unique && live.columns.length === columns.length))

const creation = ({ junction, name }: DataModelEntity, table: string): string =>
  junction
    ? `Create link table ${table} joining ${junction.leftTable} and ${junction.rightTable}, derived from many-to-many array references.`
    : `Create table ${table} (modeled as ${name}).`
