/*
 * Collects short excerpts of the code around a hunk: first the definitions behind the references
 * inside it, then the places in dependent files that refer to what it touches. Both directions go
 * through the import resolver and the symbol map, and the workspace's graph narrows down which
 * files can hold callers. The excerpts meet in one map whose insertion order is the order of the
 * result, so a caller that takes only the first few gets definitions before callers.
 */
import { filesImportedWith, importResolver } from './import-graph'
import { splitLines } from './lines'
import type { FileChange, Hunk, ProjectFile, ProjectSnapshot, ReviewWorkspace } from './records'

/** Code that a change uses, or that uses what has changed. */
export interface RelatedExcerpt {
  path: string
  line: number
  endLine: number
  kind: 'definition' | 'caller' | 'test'
  /** The name that led to it. */
  symbol: string
  content: string
}

export const excerptKey = ({ path, line }: { path: string; line: number }): string => `${path}:${line}`

const filesByPath = new WeakMap<ProjectSnapshot, Map<string, ProjectFile>>()

/**
 * The index is built at the first lookup and lives as long as its snapshot, so files added to the
 * list afterwards would not be found.
 */
export function fileOf(snapshot: ProjectSnapshot, path: string): ProjectFile | undefined {
  let files = filesByPath.get(snapshot)
  if (!files) {
    files = new Map(snapshot.files.map((file) => [file.path, file]))
    filesByPath.set(snapshot, files)
  }
  return files.get(path)
}

interface Lines {
  line: number
  endLine?: number
}

/** The definitions that a hunk uses, in their order there, then the callers of what it changes. */
export function relatedCodeForHunk(
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
  change: FileChange,
  hunk: Hunk,
): RelatedExcerpt[] {
  const { files } = snapshot.symbolMap
  const entry = files[change.path]
  if (!entry) return []
  const resolve = importResolver(snapshot.symbolMap)
  // A hunk that only removes lines still covers one: start 12 with count 0 ends at 12, while start
  // 10 with count 3 ends at 12 as well.
  const end = hunk.newStart + Math.max(1, hunk.newCount) - 1
  const touches = ({ line, endLine = line }: Lines) => line <= end && endLine >= hunk.newStart

  const found = new Map<string, RelatedExcerpt>()
  const add = (
    path: string,
    { line, endLine = line }: Lines,
    kind: 'definition' | 'caller',
    symbol: string,
  ) => {
    const file = fileOf(snapshot, path)
    if (!file) return
    const first = Math.max(1, line - 2)
    // Two lines of surroundings on either side, and at most 61 lines in all: a definition from 100
    // to 200 is shown from 98 to 158.
    const last = Math.min(file.lines, endLine + 2, first + 60)
    const key = excerptKey({ path, line: first })
    // The first excerpt at a starting line wins, even if a later one would reach further or be of
    // another kind.
    if (found.has(key)) return
    const content = splitLines(file.content)
      .slice(first - 1, last)
      .join('\n')
    found.set(key, { path, line: first, endLine: last, kind: file.test ? 'test' : kind, symbol, content })
  }

  for (const reference of entry.references.filter(touches)) {
    const { name } = reference
    const binding = entry.bindings.find(({ local }) => isOf(name, local))
    if (!binding) {
      const own = entry.symbols.find((symbol) => symbol.name === name)
      if (own) add(change.path, own, 'definition', name)
      continue
    }
    const target = resolve(binding.specifier, change.path)
    if (target === undefined) continue
    // For a whole module the member is what counts: `users.find` looks for `find`. A bare `users`
    // names no member and finds nothing.
    const wanted = binding.imported === '*' ? name.split('.')[1] : binding.imported
    for (const path of filesImportedWith(snapshot.symbolMap, target)) {
      const { symbols } = files[path]!
      const symbol =
        symbols.find((one) => one.name === wanted) ??
        (wanted === 'default' ? symbols.find(({ exported }) => exported) : undefined)
      if (symbol) add(path, symbol, 'definition', name)
    }
  }

  // An import of the default or of the whole module doesn't name a symbol, so both count as
  // touched whatever the hunk holds.
  const changed = new Set(['default', '*', ...entry.symbols.filter(touches).map(({ name }) => name)])
  for (const path of workspace.graph.dependents[change.path] ?? []) {
    const { bindings = [], references = [] } = files[path] ?? {}
    for (const { local, imported, specifier } of bindings) {
      // Inside this loop found is a resolved path and hides the map of excerpts, which add still
      // fills.
      const found = changed.has(imported) ? resolve(specifier, path) : undefined
      if (found === undefined) continue
      const together = filesImportedWith(snapshot.symbolMap, found)
      if (!together.includes(change.path)) continue
      for (const reference of references) {
        // Where several files answer one import, the member has to be among the changed names:
        // with the local name `users`, `users.find` is cut to `find`.
        const isMeant = together.length === 1 || changed.has(reference.name.slice(local.length + 1))
        if (isMeant && isOf(reference.name, local)) add(path, reference, 'caller', reference.name)
      }
    }
  }
  return [...found.values()]
}

/**
 * The dot keeps the local name `user` from matching `users.find`.
 */
const isOf = (name: string, local: string) => name === local || name.startsWith(`${local}.`)
