import type { DataModelEntity, EntityColumn } from '../entities/entity'
import type { ComparisonItem, LiveComparison } from '../live/compare-with-live'
import type { LiveColumn } from '../live/live-table'
import type { DialectId } from '../sql/dialects'

/** The model beside a live database, and the way from one to the other. */
export interface Reconciliation {
  schemaVersion: '1.0.0'
  generatedAt: string
  dialect: DialectId
  source: {
    spec: { title?: string; version?: string; digest?: string; operationCount: number }
    database: {
      dialect: DialectId
      connected: boolean
      name?: string
      host?: string
      database?: string
      tableCount: number
    }
  }
  summary: ReconciliationSummary
  tables: ReconciledTable[]
  /** What only the database has. */
  orphanTables: OrphanTable[]
  relationships: Relationship[]
  migrationPlan: MigrationStep[]
  openQuestions: OpenQuestion[]
  safeguards: readonly string[]
}

export interface ReconciliationSummary {
  entities: number
  modeledTables: number
  liveTables: number
  relationships: number
  enforcedRelationships: number
  unenforcedRelationships: number
  matched: number
  drift: number
  missing: number
  extra: number
  actionableItems: number
  warningItems: number
}

export interface ReconciledTable {
  table: string
  logicalName: string
  entityId: string
  source: DataModelEntity['source']
  compositePrimaryKey?: string[]
  status: LiveComparison['status']
  confidence: 'high' | 'medium'
  modeled: true
  live: boolean
  columns: ReconciledColumn[]
  /** Those that start here. */
  relationships: Relationship[]
  diffs: ComparisonItem[]
  impactedOperations: string[]
  /** Without end marks. */
  proposedSql: { createStatements: string[]; alterStatements: string[] }
}

export interface ReconciledColumn {
  name: string
  modeled?: Pick<EntityColumn, 'jsonType' | 'format' | 'primaryKey' | 'nullable' | 'unique'>
  live?: { dataType?: string; nullable?: boolean; primaryKey: boolean }
}

export interface OrphanTable {
  table: string
  columns: LiveColumn[]
}

export interface Relationship {
  /** "posts::author->users" */
  id: string
  /** The child's side. */
  fromTable: string
  fromColumn: string
  toTable: string
  toColumn: string
  origin: 'model' | 'live' | 'both'
  confidence: 'high' | 'medium'
  /** The live database has a foreign key for it. */
  enforced: boolean
  /** Unless only the live database knows it. */
  childEntityId?: string
}

export interface MigrationStep {
  /** From 1. */
  order: number
  kind: 'create_table' | 'alter_table' | 'review_orphan_table'
  target: string
  description: string
  /** Without end marks. */
  sql: string[]
  /** The steps that have to run first. */
  blockedBy: number[]
  requiresReview: boolean
}

export interface OpenQuestion {
  code: string
  severity: 'info' | 'warning'
  table?: string
  message: string
}
