import type { DataModelEntity } from '../entities/entity'
import { tableKey } from '../entities/naming'
import { qualifiedTableName } from '../live/live-table'
import { createTableText, lateForeignKeys, twinNote } from '../sql/create-tables'
import { quoteLiveTable } from '../sql/dialects'
import { referencingColumns } from '../sql/foreign-keys'
import { planIndexes } from '../sql/secondary-indexes'
import { fitReference, forReview, planSync } from '../sql/sync-statements'
import type { ComparedTables } from './compare-tables'
import type { MigrationStep } from './reconciliation'

/** The additive way from the live database to the model, in the order in which it can be gone. */
export function migrationPlan(tables: ComparedTables): MigrationStep[] {
  const { plan, compare, liveTable, relationships } = tables
  const steps: MigrationStep[] = []
  const add = (step: Pick<MigrationStep, 'kind' | 'target' | 'description'> & Partial<MigrationStep>) =>
    steps.push({ order: steps.length + 1, sql: [], blockedBy: [], requiresReview: false, ...step })

  const orders = new Map<string, number>()
  const parentSteps = (entity: DataModelEntity) =>
    referencingColumns(entity).flatMap(({ refEntityId }) => orders.get(refEntityId!) ?? [])

  const missing = plan.order.filter((entity) => compare(entity).status === 'missing')
  const created = new Set(missing.map((entity) => tableKey(compare(entity).table)))
  for (const entity of missing) {
    add({
      kind: 'create_table',
      target: compare(entity).table,
      description: creation(entity, compare(entity).table),
      sql: [twinNote(plan, entity) ?? createTableText(plan, entity)],
      blockedBy: parentSteps(entity),
    })
    orders.set(entity.id, steps.length)
  }
  steps.at(-1)?.sql.push(...lateForeignKeys(plan, missing))

  for (const entity of plan.order) {
    if (compare(entity).status !== 'drift' || plan.twinOf(entity)) continue
    const target = compare(entity).table
    add({
      kind: 'alter_table',
      target,
      description: `Bring live table ${target} in line with the ${entity.name} model using additive changes.`,
      sql: planSync(plan, entity, liveTable(target)),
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

  const quoteTable = (name: string) => {
    const live = liveTable(name)
    return live ? quoteLiveTable(plan.dialectId, live) : plan.quote(name)
  }
  const byId = new Map(plan.entities.map((entity) => [entity.id, entity]))
  for (const { fromTable, fromColumn, toTable, toColumn, origin, childEntityId } of relationships) {
    const entity = byId.get(childEntityId ?? '')
    const live = liveTable(fromTable)
    if (!entity || origin !== 'model' || !live) continue
    const child = `ALTER TABLE ${quoteTable(fromTable)} ADD FOREIGN KEY (${plan.quote(fromColumn)})`
    const parent = `REFERENCES ${quoteTable(toTable)} (${plan.quote(toColumn)})`
    add({
      kind: 'alter_table',
      target: fromTable,
      description: 'Review orphan rows and key compatibility before adding this foreign key.',
      sql: [
        ...fitReference(plan, entity, live, fromColumn),
        forReview('validate existing rows before enforcing the relationship.', `${child} ${parent}`),
      ],
      requiresReview: true,
    })
  }

  const { indexes, statements } = planIndexes(plan)
  for (const [position, { table }] of indexes.entries()) {
    if (created.has(tableKey(table))) continue
    add({
      kind: 'alter_table',
      target: table,
      description: 'Review index definitions; existing index metadata is not available.',
      sql: [forReview('verify existing indexes and duplicates.', statements[position]!)],
      requiresReview: true,
    })
  }
  return steps
}

const creation = ({ junction, name }: DataModelEntity, table: string): string =>
  junction
    ? `Create link table ${table} joining ${junction.leftTable} and ${junction.rightTable}, derived from many-to-many array references.`
    : `Create table ${table} (modeled as ${name}).`
