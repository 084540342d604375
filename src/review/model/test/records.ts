/*
 * Builds small project data for tests: numbered text, file changes with hunks worked out from both
 * texts, symbol entries, a snapshot and a workspace. The pieces build on each other: a snapshot
 * takes texts and symbol entries, and a workspace takes that snapshot with some changes and
 * derives its import graph from it.
 */
import { hunksOf } from '../hunks'
import { buildImportGraph } from '../import-graph'
import { splitLines } from '../lines'
import type { FileChange, ProjectSnapshot, ReviewWorkspace, SymbolFileEntry } from '../records'

/** `count` lines, each with its number. */
export const lines = (count: number, text = (line: number) => `line ${line}`): string =>
  Array.from({ length: count }, (_, index) => `${text(index + 1)}\n`).join('')

/**
 * An empty `before` makes the file added, whatever `after` holds; only with a `before` does an
 * empty `after` make it deleted.
 */
export const change = (path: string, before: string, after: string): FileChange => ({
  path,
  status: before ? (after ? 'modified' : 'deleted') : 'added',
  before,
  after,
  hunks: hunksOf(before, after),
})

export const entry = (parts: Partial<SymbolFileEntry> = {}): SymbolFileEntry => ({
  imports: [],
  symbols: [],
  references: [],
  bindings: [],
  parser: 'tree-sitter',
  ...parts,
})

/**
 * The texts are not parsed: imports and symbols exist only as far as `symbols` gives them.
 */
export function snapshotOf(
  texts: Record<string, string>,
  symbols: Record<string, SymbolFileEntry> = {},
): ProjectSnapshot {
  const files = Object.entries(texts).map(([path, content]) => ({
    path,
    content,
    lines: splitLines(content).length,
    hash: `hash of ${path}`,
    test: /test/.test(path),
  }))
  return { root: '/project', files, skipped: [], symbolMap: { files: symbols } }
}

export const workspaceOf = (snapshot: ProjectSnapshot, changes: FileChange[]): ReviewWorkspace => ({
  roundId: '',
  rounds: [],
  scope: 'git',
  source: 'git',
  baseline: 'base',
  revision: 'revision-1',
  changes,
  graph: buildImportGraph(snapshot.symbolMap),
  omitted: [],
})
