/*
 * Collects, from the same comparison that the migration plan is made of, what the plan cannot
 * settle by itself. Questions about the connection and about tables left out or hidden come first,
 * then those about single entities, then relationships without a live constraint, and last the
 * live tables that the model does not know. Callers get them in this order, each with a code, a
 * severity and a message.
 */
import type { DataModelEntity, NamedTable } from '../entities/entity'
import { leftOutText } from '../entities/left-out-text'
import { qualifiedTableName } from '../live/live-table'
import { referenceEdge, referencingColumns } from '../sql/foreign-keys'
import type { ComparedTables } from './compare-tables'
import type { OpenQuestion } from './reconciliation'

export const hiddenTables = 'Left out of the comparison, as this user may not read them: '

/** What only a person can decide. */
export function openQuestions(
  { plan, isConnected, relationships, liveTable, hidden, orphans }: ComparedTables,
  leftOut: readonly NamedTable[],
  hasDatabase: boolean,
): OpenQuestion[] {
  const questions: OpenQuestion[] = []
  // The table is added only if there is one, so a question about the whole database has no table
  // key at all, not one that is undefined.
  const ask = (code: string, severity: OpenQuestion['severity'], message: string, table?: string) =>
    questions.push({ code, severity, ...(table && { table }), message })

  // The two messages exclude each other: a database that is known but was not read differs from
  // having none, although both report every modeled table as missing.
  if (!isConnected && hasDatabase) {
    ask(
      'live_database_not_compared',
      'info',
      'A database is connected, but its tables were not read. Every modeled table is reported as missing until they are compared.',
    )
  } else if (!isConnected) {
    ask(
      'no_live_database',
      'info',
      'No live database was provided. This is a forward-only plan: every modeled table is reported as missing. Connect a read-only database to reconcile against real tables, columns and foreign keys.',
    )
  }
  if (leftOut.length > 0) ask('tables_left_out', 'warning', leftOutText(leftOut))
  if (hidden.length > 0) {
    const names = hidden.map(qualifiedTableName).join(', ')
    ask('tables_hidden', 'warning', `${hiddenTables}${names}`)
  }
  for (const entity of plan.entities) {
    const twin = plan.twinOf(entity)
    // An entity with a twin is not passed over afterwards: its pair, its junction and its
    // references can still raise questions of their own.
    if (twin) {
      const message = `${labelOf(entity)} has the same table name as ${labelOf(twin)}, which the table is made of.`
      ask('table_shared', 'info', message, entity.tableName)
    }
    const table = entity.tableName
    // Asked only while the table is not live.
    if (entity.repeatablePair && !liveTable(table)) {
      const pair = entity.repeatablePair.join(', ')
      const message = `Can the same pair of ${pair} stand in ${table} more than once? If not, add a unique index on both.`
      ask('pair_may_repeat', 'info', message, table)
    }
    if (entity.junction) {
      const { leftTable, rightTable, derivedFrom } = entity.junction
      ask(
        'junction_table_inferred',
        'info',
        `Link table ${table} between ${leftTable} and ${rightTable} was derived from many-to-many array reference(s) ${derivedFrom.map(withoutKind).join(', ')}. It uses a composite primary key and two foreign keys; confirm the table name and, if a pair can repeat, model an explicit associative schema with a payload instead.`,
        table,
      )
    }
    // Uses the same set of unenforceable edges for which the migration plan leaves out the foreign
    // key, so the reader learns here why no step adds it.
    for (const column of referencingColumns(entity)) {
      if (!plan.unenforceable.has(referenceEdge(entity, column))) continue
      // The code is older than the case that it stands for.
      ask(
        'cyclic_foreign_key_skipped',
        'warning',
        `${entity.tableName}.${column.columnName} references a table that is not in the model or has no key of one column; it is written without a constraint.`,
      )
    }
  }
  for (const { fromTable, fromColumn, toTable, toColumn, origin } of relationships) {
    // Both ends have to be live. If the child is still to be created, its create step brings the
    // key with it, and there is no constraint to miss yet. An origin other than 'model' means that
    // the live database has the key too.
    if (!isConnected || origin !== 'model' || !liveTable(fromTable) || !liveTable(toTable)) continue
    ask(
      'relationship_not_enforced',
      'warning',
      `Modeled relationship ${fromTable}.${fromColumn} -> ${toTable}.${toColumn} is not enforced by a foreign-key constraint in the live database. Confirm whether the constraint should be added.`,
      fromTable,
    )
  }
  for (const orphan of orphans) {
    const table = qualifiedTableName(orphan)
    ask(
      'table_not_in_model',
      'info',
      `Live table ${table} has no counterpart in the OpenAPI model. It is preserved untouched; reverse-engineer a component schema if the API should expose it.`,
      table,
    )
  }
  return questions
}

/** Two inline bodies may have one name. */
const labelOf = ({ name, ref }: DataModelEntity): string => (ref ? `${name} (${ref})` : name)

/** "User.roles" for "schema:User#roles". */
const withoutKind = (tag: string): string => tag.replace(/^schema:/, '').replace('#', '.')
