/*
 * Types alone, with no code that runs: the requests about terminals, scenario runs, databases,
 * quality checks and code scans. The keys of ProjectRequests are the names of the requests; each
 * takes at most one object and gives back what the host answers. Terminal requests answer with
 * plain values, while the others wrap theirs in Answer. Much of the content is unknown or Opaque,
 * so the compiler checks the outer shape and whoever reads the inside has to narrow it first.
 */
import type { Answer, Opaque } from './answers'

/**
 * Look at started, not at error: the type allows a start that failed without giving a reason.
 */
export interface TerminalStart {
  started: boolean
  error?: string
}

/**
 * Only the name is certain. An absent columns says nothing about the table;
 * 'database:tables:columns' asks for them one table at a time.
 */
export interface LiveTable {
  schema?: string
  name: string
  columns?: unknown[]
}

/**
 * One entry ties one column to one other, as orders.customer_id to customers.id. Unlike LiveTable
 * it carries no schema.
 */
export interface LiveForeignKey {
  table: string
  column: string
  refTable: string
  refColumn: string
}

/**
 * Further fields pass through as unknown, so a misspelt field name still compiles here and reads
 * as undefined.
 */
type Snapshot = { root: string; files: unknown[]; [field: string]: unknown }

export interface ProjectRequests {
  'terminal:start': (ask: { cwd?: string }) => TerminalStart
  'terminal:write': (ask: { data: string }) => void
  'terminal:resize': (ask: { cols: number; rows: number }) => void
  'terminal:restart': (ask: { cwd?: string }) => TerminalStart
  'terminal:interrupt': () => void

  'scenario:run': (ask: { jobId: string; scenario: unknown; spec: unknown; config: Opaque }) => Answer<{
    report: unknown
  }>
  /** Without an id every run stops. */
  'scenario:cancel': (ask: { jobId?: string }) => Answer

  'database:drivers': () => Answer<{ drivers: unknown[] }>
  'database:test': (ask: { profile: Opaque }) => Answer<{ serverVersion?: string }>
  'database:profiles:list': () => Answer<{ profiles: Opaque[] }>
  'database:profiles:save': (ask: { profile: Opaque }) => Answer<{ profile: Opaque }>
  'database:profiles:delete': (ask: { id: string }) => Answer
  'database:tables:list': (ask: { profileId: string }) => Answer<{ tables: LiveTable[] }>
  'database:tables:columns': (ask: { profileId: string; table: string }) => Answer<{ columns: unknown[] }>
  'database:tables:foreign-keys': (ask: { profileId: string }) => Answer<{ foreignKeys: LiveForeignKey[] }>
  'database:tables:sample': (ask: { profileId: string; table: string; limit?: number }) => Answer<{
    rows: Opaque[]
  }>
  'database:query': (ask: { profileId: string; sql: string }) => Answer<{
    rows: Opaque[]
    /**
     * When rows is empty, only this field can still name the columns.
     */
    columnsOut?: string[]
    rowCount?: number
    /**
     * A number, not a flag: 0 and absent are both falsy but not the same.
     */
    capped?: number
  }>

  'quality:choose': (ask: { recentPath?: string }) => Answer<{
    /**
     * Optional here, though 'quality:scan' promises one: check it before reading root or files.
     */
    snapshot?: Snapshot
    changes?: unknown[]
    revisions?: unknown
  }>
  'quality:scan': () => Answer<{ snapshot: Snapshot; changes: unknown[]; revisions?: unknown }>
  'quality:review-workspace': (ask: { scope: string; reset?: boolean; roundId?: string }) => Answer<{
    snapshot: Snapshot
    /**
     * The ask may leave roundId out, but the answer names one, so a caller learns here which round
     * it got.
     */
    reviewWorkspace: { roundId: string; changes: { path: string; [field: string]: unknown }[] }
  }>
  'quality:write-tests': (ask: { drafts: unknown[] }) => Answer<{ installNeeded?: boolean }>
  'quality:reveal-file': (ask: { relativePath: string }) => Answer
  'quality:cancel-verification': () => Answer
  'quality:apply-remediation': (ask: { patch: unknown }) => Answer
  'quality:revert-remediation': (ask: { patch: unknown }) => Answer
  'quality:run-checks': (ask: { checks: string[] }) => Answer<{
    evidence: unknown
    circuitOpen?: boolean
    breakerState?: unknown
  }>
  'quality:run-check': (ask: { check: string }) => Answer<{ evidence: unknown }>

  'code-scan:select-folder': () => Answer<{ root?: string; previousSidecar?: unknown }>
  'code-scan:run': (ask: {
    root: string
    frameworks?: string[]
    ai?: Opaque
    /**
     * Either true or left out: a plain boolean does not compile here, so callers add the field
     * only when they want it.
     */
    review?: true
    reviewRoutes?: string[]
  }) => Answer<Opaque>
  'code-scan:propose-gap': (ask: { review: unknown; ai: unknown }) => Answer<Opaque>
  'code-scan:apply-gap': (ask: { operations: unknown; review: unknown; decision: unknown }) => Answer<Opaque>
  'code-scan:finalize-review': (ask: { project: unknown }) => Answer<Opaque>
  'code-scan:validate-document': (ask: { document: unknown }) => Answer<Opaque>
  'code-scan:read-sidecar': (ask: { root: string }) => Answer<Opaque>
  'code-scan:write-sidecar': (ask: { root: string; sidecar: unknown }) => Answer
  'code-scan:cancel': () => Answer
  'code-scan:merge': (ask: {
    /**
     * All four must be named. As each is unknown, an undefined value compiles, but a forgotten
     * field does not.
     */
    current: unknown
    scanned: unknown
    previousSidecar: unknown
    sidecar: unknown
  }) => Answer<Opaque>
}
