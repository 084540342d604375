/** What the host has read of the project that a user chose. */
export interface ProjectSnapshot {
  /** The folder's absolute path; reviews are kept under it. */
  root: string
  files: ProjectFile[]
  /** Paths that were left out: no texts, too large, or full of secrets. */
  skipped: string[]
  symbolMap: SymbolMap
  /** Nothing is known yet of what the files define and use. The host tells when it is. */
  awaitsSymbols?: boolean
}

export interface ProjectFile {
  /** Relative to the root, with slashes. */
  path: string
  content: string
  lines: number
  test: boolean
  /** SHA-256 of its bytes. */
  hash: string
}

/** Where several files answer an import, the first one wins: the order counts. */
export interface SymbolMap {
  files: Record<string, SymbolFileEntry>
}

export interface SymbolFileEntry {
  /** As they are written; those that are no paths in their language are turned into some. */
  imports: string[]
  symbols: SymbolRecord[]
  references: SymbolReference[]
  bindings: ImportBinding[]
  parser?: string
  /** Parts of the file could not be read. */
  incomplete?: boolean
}

export interface SymbolRecord {
  name: string
  signature?: string
  line: number
  endLine?: number
  exported?: boolean
}

export interface SymbolReference {
  /** With the member where a whole module was imported: `users.find`. */
  name: string
  line: number
  endLine: number
  /** Characters of its line before it. */
  column: number
}

export interface ImportBinding {
  local: string
  /** `default`, `*` for the whole module, or the name that it exports. */
  imported: string
  specifier: string
}

export type Side = 'old' | 'new'

/** Lines that changed, without any around them. */
export interface Hunk {
  /** Stays the same as long as its lines do. */
  id?: string
  /** Counted from 1; with a count of 0 the line before the place. */
  oldStart: number
  oldCount: number
  newStart: number
  newCount: number
}

export interface FileChange {
  path: string
  status: 'added' | 'modified' | 'deleted' | 'renamed'
  /** The path that a renamed file had. */
  from?: string
  /** Empty where there was no file. */
  before: string
  /** Empty where there is no file any more. */
  after: string
  hunks: Hunk[]
  /** What git keeps of a path beside its text, where that has changed or is unusual. */
  modes?: string
  /** There was a file, but no text that could be shown. */
  isEarlierHidden?: boolean
}

/** A changed path whose text is not shown. */
export interface Omission {
  status: Exclude<FileChange['status'], 'renamed'>
  /**
   * No text that people read, one that may hold keys, a folder with code of its own, or still on its way. The last two are
   * as they were on the disk: only git's index, or nothing but line ends, differs.
   */
  reason: 'noText' | 'secret' | 'folder' | 'reading' | 'staged' | 'lineEnds'
}

export interface ProjectRevision {
  id: string
  createdAt: string
  changes: FileChange[]
}

export interface ImportGraph {
  dependencies: Record<string, string[]>
  dependents: Record<string, string[]>
}

/** "round" compares with the code that a round began with, "git" with the last commit. */
export type ReviewScope = 'round' | 'git'

/** Why a round can't go on. Another one can begin. */
export const lostBeginning = 'The code that this round began with is no longer there.'

export interface ReviewRound {
  id: string
  endedAt: string
  /** Files that it changed. */
  count: number
}

export interface ReviewWorkspace {
  /** The path that the project's folder had before it was renamed. */
  formerRoot?: string
  /** Of the ended round on view; empty for what is going on. */
  roundId: string
  /** The ended ones, oldest first. */
  rounds: ReviewRound[]
  scope: ReviewScope
  source: string
  /** What is compared against. */
  baseline: string
  baselineAt?: string
  /** Changes exactly when the texts under review do. */
  revision: string
  changes: FileChange[]
  graph: ImportGraph
  /** Changed paths whose texts are not shown. */
  omitted: string[]
  /** Why not, by path; missing for rounds that ended long ago. */
  omissions?: Record<string, Omission>
}

export interface ScanProgress {
  phase: 'discover' | 'analyze' | 'diff'
  completed: number
  total: number | null
}

/** A new file with tests that a model has written. */
export interface TestDraft {
  path: string
  content: string
}

/** A whole file before and after a repair. */
export interface FilePatch {
  path: string
  before: string
  after: string
}

/** What a check of the project has shown. */
export interface Evidence {
  id: string
  kind: string
  title: string
  command: string
  args?: string[]
  exitCode: number | null
  stdout: string
  stderr: string
  status: 'pass' | 'fail' | 'error' | 'running'
  /** "verified" for what has really run. */
  verification: string
  reproducible: boolean
  startedAt: string
  finishedAt?: string
  path?: string
  meta?: Record<string, unknown>
}
