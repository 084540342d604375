/*
 * Turns a reconciliation of a data model into a smaller object for a model to read, sorted into
 * four layers by how each fact is known. Tables and columns are cut to a fixed number, and each
 * cut says how many are left out. Relationships are not cut, so an edge may name a table that is
 * not in the list. The caller decides through Wanted whether SQL statements and columns are
 * included.
 */
import type {
  ReconciledTable,
  Reconciliation,
  Relationship,
} from '../../datamodel/core/reconciliation/reconciliation'

const mostTables = 60
const mostColumns = 40

interface Wanted {
  includeSql: boolean
  includeColumns: boolean
}

/** As many as there is room for, and how many more there are. */
function someOf<Item>(items: readonly Item[]) {
  // With 45 columns this is 5, and the result holds 40 columns and truncatedColumns: 5. With 40 or
  // fewer the condition is false, spreading it adds nothing, and the key is absent.
  const truncatedColumns = items.length - mostColumns
  return { columns: items.slice(0, mostColumns), ...(truncatedColumns > 0 && { truncatedColumns }) }
}

const edgeOf = ({
  fromTable,
  fromColumn,
  toTable,
  toColumn,
  origin,
  confidence,
  enforced,
}: Relationship) => ({
  from: { table: fromTable, column: fromColumn },
  to: { table: toTable, column: toColumn },
  origin,
  confidence,
  enforced,
})

/**
 * Without includeColumns both columns and truncatedColumns are missing, so a reader can't take the
 * table for an empty one.
 */
function tableOf(reconciled: ReconciledTable, { includeColumns }: Wanted) {
  const { table, logicalName, source, status, confidence, compositePrimaryKey } = reconciled
  const { impactedOperations, diffs, columns } = reconciled
  return {
    table,
    logicalName,
    source,
    status,
    confidence,
    compositePrimaryKey,
    impactedOperations,
    diffs,
    ...(includeColumns && someOf(columns)),
  }
}

/** A reconciliation for a model: what was observed, modelled, proposed and guessed stands apart. */
export function shapeReconciliation(reconciliation: Reconciliation, wanted: Wanted) {
  const { schemaVersion, dialect, generatedAt, source, summary } = reconciliation
  const { tables, orphanTables, relationships, migrationPlan, openQuestions, safeguards } = reconciliation
  // The connection flag and the dialect are taken out of the database details because the observed
  // layer gives them as fields of its own, the dialect from the top level of the reconciliation.
  const { connected, dialect: _, ...database } = source.database
  // Filtering comes before mapping, as the conditions look at the original relationship. Layers
  // may overlap: an enforced edge of live origin is in both enforcedEdges and liveOnlyEdges, but
  // never in modeledEdges.
  const edges = (isWanted: (edge: Relationship) => boolean) => relationships.filter(isWanted).map(edgeOf)
  // These come from all tables, not from the first 60, so a junction table in place 70 is still
  // named among the inferred ones.
  const linkTables = tables.filter((table) => table.source === 'junction')
  return {
    schemaVersion,
    dialect,
    generatedAt,
    source: { spec: source.spec },
    summary,
    // What is asked for comes first: the rest may be long.
    layers: {
      proposed: {
        migrationPlan: migrationPlan.map(({ sql, ...step }) => (wanted.includeSql ? { ...step, sql } : step)),
        ...(!wanted.includeSql && {
          note: 'SQL omitted (includeSql=false); re-call with includeSql=true for statements.',
        }),
      },
      inferred: {
        linkTables: linkTables.map(({ table, logicalName, compositePrimaryKey }) => ({
          table,
          logicalName,
          compositePrimaryKey,
        })),
        openQuestions,
        safeguards,
      },
      observed: {
        connected,
        dialect,
        database,
        orphanTables: orphanTables.map(({ table, columns }) => ({
          table,
          ...someOf(columns.map(({ name }) => name)),
        })),
        enforcedEdges: edges(({ enforced }) => enforced),
        liveOnlyEdges: edges(({ origin }) => origin === 'live'),
      },
      modeled: {
        tables: tables.slice(0, mostTables).map((table) => tableOf(table, wanted)),
        modeledEdges: edges(({ origin }) => origin !== 'live'),
      },
    },
    ...(tables.length > mostTables && {
      truncated: {
        tables: tables.length - mostTables,
        hint: 'Use datamodel.report or the visual ER diagram for the full set.',
      },
    }),
  }
}
