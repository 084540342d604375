/*
 * Compares the data model of an OpenAPI document with the tables of a live database and returns
 * one plain report about both. The entities come from the caller or are read from the document;
 * compareTables matches them with the live tables, and its result is handed on, so table rows,
 * summary, migration plan and open questions rest on the same comparison. Schema usage is read
 * from the document separately and tells which operations a table affects. The summary counts over
 * the finished table rows, so it has to be made after them.
 */
import { ownMember } from '../../../openapi/document'
import type { DataModelEntity, NamedTable } from '../entities/entity'
import { readDataModel } from '../entities/extract-entities'
import { tableKey } from '../entities/naming'
import {
  type LiveColumn,
  type LiveForeignKey,
  type LiveIndex,
  type LiveTable,
  qualifiedTableName,
} from '../live/live-table'
import type { DialectId } from '../sql/dialects'
import { type ComparedTables, compareTables } from './compare-tables'
import { migrationPlan } from './migration-plan'
import { openQuestions } from './open-questions'
import type {
  ReconciledColumn,
  ReconciledTable,
  Reconciliation,
  ReconciliationSummary,
} from './reconciliation'
import { type SchemaUsage, schemaUsage } from './schema-usage'

interface ReconciliationOptions {
  doc: unknown
  /**
   * Without it, tables are compared and SQL is proposed for 'mysql'.
   */
  dialectId?: DialectId
  /** Else those of the document. */
  entities?: readonly DataModelEntity[]
  /** What the document describes besides; where entities are given, it has to be given too. */
  leftOut?: readonly NamedTable[]
  /** Given, even empty: a live database is connected. */
  liveTables?: readonly LiveTable[]
  /** The names of its views. */
  liveViews?: readonly string[]
  liveForeignKeys?: readonly LiveForeignKey[]
  /** Absent where the database does not tell. */
  liveIndexes?: readonly LiveIndex[]
  /**
   * Labels the report and tells openQuestions whether the database is named at all; the connected
   * flag comes from the comparison instead.
   */
  database?: { name?: string; host?: string; database?: string }
  /**
   * Copied into the report as given, not computed from doc.
   */
  specDigest?: string
  /**
   * The clock behind generatedAt; a fixed one makes the report repeatable.
   */
  now?: () => Date
}

/**
 * Plain text copied into each report, so a change in the kind of SQL that is proposed has to be
 * carried over here by hand.
 */
export const reconciliationSafeguards = [
  'Korrindal generates SQL but never executes DDL or DML against a database.',
  'The live database is treated as a superset: extra columns and tables are reported, never dropped.',
  'Proposed statements are additive (CREATE TABLE IF NOT EXISTS / ADD or MODIFY COLUMN); destructive changes are intentionally not generated.',
  'Review the migration and run it with an account you control.',
  'Relationships reported as unenforced or inferred must be confirmed before relying on them.',
] as const

export function reconcileDataModel({
  doc,
  dialectId = 'mysql',
  entities: given,
  leftOut: others = [],
  liveTables,
  liveViews,
  liveForeignKeys,
  liveIndexes,
  database = {},
  specDigest,
  now = () => new Date(),
}: ReconciliationOptions): Reconciliation {
  // An empty list of entities still counts as given, because an array is truthy, and the
  // document's own are then not read. A leftOut that comes without entities is ignored in favour
  // of the document's.
  const { entities, leftOut } = given ? { entities: given, leftOut: others } : readDataModel(doc)
  const compared = compareTables(dialectId, entities, liveTables, liveForeignKeys, liveViews, leftOut)
  const usage = schemaUsage(doc)
  // Entities whose live table is hidden drop out here, before the summary counts the rows. Where
  // there is no live table the optional chain gives undefined, so missing tables stay in.
  const tables = compared.plan.entities
    .filter(({ tableName }) => !compared.liveTable(tableName)?.isHidden)
    .map((entity) => reconciledTable(compared, entity, usage))
  // The document is unknown input: a version that YAML has read as the number 1.0 is no string, so
  // the report leaves it out rather than break its declared type.
  const info = ownMember(doc, 'info')
  const title = ownMember(info, 'title')
  const version = ownMember(info, 'version')
  const { name, host, database: schema } = database
  return {
    schemaVersion: '1.0.0',
    generatedAt: now().toISOString(),
    dialect: dialectId,
    source: {
      spec: {
        ...(typeof title === 'string' && { title }),
        ...(typeof version === 'string' && { version }),
        ...(specDigest !== undefined && { digest: specDigest }),
        operationCount: usage.operationCount,
      },
      database: {
        dialect: dialectId,
        connected: compared.isConnected,
        ...(name && { name }),
        ...(host && { host }),
        ...(schema && { database: schema }),
        tableCount: liveTables?.length ?? 0,
      },
    },
    summary: summaryOf(compared, tables, liveTables?.length ?? 0),
    tables,
    orphanTables: compared.orphans.map((table) => ({
      table: qualifiedTableName(table),
      columns: table.columns,
    })),
    relationships: [...compared.relationships],
    migrationPlan: migrationPlan(compared, liveIndexes),
    openQuestions: openQuestions(compared, leftOut, Boolean(name ?? host ?? schema)),
    safeguards: reconciliationSafeguards,
  }
}

function summaryOf(
  { isConnected, relationships, liveTable, orphans }: ComparedTables,
  tables: ReconciledTable[],
  liveTables: number,
): ReconciliationSummary {
  const count = (status: ReconciledTable['status']) =>
    tables.filter((table) => table.status === status).length
  // A table without a live counterpart carries no diffs, so it counts by its status and adds
  // nothing to the actionable and warning items.
  const diffs = tables.flatMap((table) => table.diffs)
  const enforced = relationships.filter((relationship) => relationship.enforced)
  // A foreign key can only be lacking where both of its tables exist. Of three relationships, one
  // enforced, one between live tables and one to a missing table, the summary gives 3 in all, 1
  // enforced and 1 unenforced, so the two need not add up to the total.
  const unenforced = relationships.filter(
    (relationship) =>
      !relationship.enforced && liveTable(relationship.fromTable) && liveTable(relationship.toTable),
  )
  return {
    entities: tables.length,
    modeledTables: tables.length,
    liveTables,
    relationships: relationships.length,
    enforcedRelationships: isConnected ? enforced.length : 0,
    unenforcedRelationships: isConnected ? unenforced.length : 0,
    matched: count('matched'),
    drift: count('drift'),
    missing: count('missing'),
    extra: orphans.length,
    actionableItems: diffs.filter(({ severity }) => severity === 'actionable').length,
    warningItems: diffs.filter(({ severity }) => severity === 'warning').length,
  }
}

function reconciledTable(
  { compare, sync, relationships, liveTable }: ComparedTables,
  entity: DataModelEntity,
  usage: SchemaUsage,
): ReconciledTable {
  // compare, sync and liveTable are taken out of their object and called on their own, so they
  // must not depend on "this".
  const { table, status, items } = compare(entity)
  const live = liveTable(table)
  const key = tableKey(table)
  // Only entities that come from a component schema can be looked up by name. The entity's own ref
  // joins the same set, so an operation found both ways is listed once.
  const operations = new Set(entity.source === 'schema' ? usage.operationsOf(entity.name) : [])
  if (entity.ref) operations.add(entity.ref)
  // At most one of the two SQL lists is filled: a missing table is created, a drifted one altered,
  // and with any other status sync is not called.
  return {
    table,
    logicalName: entity.name,
    entityId: entity.id,
    source: entity.source,
    ...(entity.compositePrimaryKey?.length && { compositePrimaryKey: entity.compositePrimaryKey }),
    status,
    confidence: entity.source === 'junction' ? 'medium' : 'high',
    modeled: true,
    live: live !== undefined,
    columns: pairColumns(entity, live),
    relationships: relationships.filter(({ fromTable }) => tableKey(fromTable) === key),
    // That it is missing says the status.
    diffs: live ? items : [],
    impactedOperations: [...operations].sort(),
    proposedSql: {
      createStatements: status === 'missing' ? sync(entity) : [],
      alterStatements: status === 'drift' ? sync(entity) : [],
    },
  }
}

/** The modeled columns with their live counterparts, then the live ones without. */
function pairColumns(entity: DataModelEntity, liveTable: LiveTable | undefined): ReconciledColumn[] {
  // Names are paired without regard to case. Without a live table the map is built from undefined
  // and is simply empty.
  const unpaired = new Map(liveTable?.columns.map((column) => [column.name.toLowerCase(), column]))
  const modeled = entity.columns.map((column): ReconciledColumn => {
    const { columnName, jsonType, format, primaryKey, nullable, unique } = column
    const live = unpaired.get(columnName.toLowerCase())
    // Taking each match out leaves only the columns that the model does not know.
    unpaired.delete(columnName.toLowerCase())
    return {
      name: columnName,
      modeled: { jsonType, ...(format && { format }), primaryKey, nullable, unique },
      ...(live && { live: liveSide(live) }),
    }
  })
  // With id and Email in the model and ID, email and legacy in the database, the result is id and
  // Email, each with its live side and in the model's spelling, then legacy with a live side
  // alone.
  return [...modeled, ...[...unpaired.values()].map((live) => ({ name: live.name, live: liveSide(live) }))]
}

const liveSide = ({ dataType, nullable, isPrimaryKey }: LiveColumn) => ({
  ...(dataType && { dataType }),
  nullable,
  primaryKey: isPrimaryKey,
})
