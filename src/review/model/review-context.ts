/*
 * Assembles what a model gets to see of changed lines: numbered windows of both sides, the top of
 * each file, its imports and excerpts of related code. Targets are grouped by file; each group is
 * widened to windows, and its excerpts go into one shared record that the files point to by key.
 * Source lines come from openLinesOf and excerpts pass through publicSource before they enter the
 * context. The limits below keep the size in check, and truncated flags mark where something was
 * cut.
 */
import { isRecord, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { publicSource } from '../../openapi/secrets/public-source'
import { sideOf } from './lines'
import { openLinesOf } from './open-source'
import type {
  FileChange,
  ImportBinding,
  Omission,
  ProjectSnapshot,
  ReviewWorkspace,
  Side,
  SymbolFileEntry,
} from './records'
import { excerptKey, fileOf, type RelatedExcerpt, relatedCodeForHunk } from './related-code'

/** Changed lines that a model is to judge. */
export interface ReviewTarget {
  path: string
  side: Side
  /** Counted from 1; both lines belong to it. */
  from: number
  to: number
  /** Place of the hunk in the change. */
  hunk: number
}

export const linesOfTarget = ({ side, from, to }: ReviewTarget) =>
  Array.from({ length: to - from + 1 }, (_, index) => ({ side, line: from + index }))

/** What one request asks about. */
export type ReviewBatch = ReviewTarget[]

export interface ExcerptWindow {
  from: number
  to: number
  /** Each with its number before it. */
  lines: string[]
  truncated: boolean
}

interface Preamble {
  lines: string[]
  truncated: boolean
}

/** The order of the fields is the order in which a model reads them. */
export interface ContextFile {
  path: string
  before: ExcerptWindow[]
  after: ExcerptWindow[]
  preamble: { before: Preamble; after: Preamble }
  parser: string
  bindings: ImportBinding[]
  imports: string[]
  /** Keys of the context's excerpts. */
  related: string[]
  jsonValid?: boolean
}

export type ContextExcerpt = RelatedExcerpt & { truncated: boolean }

/**
 * Excerpts stand once in context, under path and first line, and each file's related list holds
 * the keys.
 */
export interface ReviewContext {
  targets: ReviewBatch
  files: ContextFile[]
  context: Record<string, ContextExcerpt>
  dependencies?: Record<string, unknown>
}

/**
 * around, longestSymbol, preambleLines and targetLines count lines, longestLine and longestExcerpt
 * count characters, and the two related limits count excerpts.
 */
const around = 8
const longestSymbol = 160
const longestLine = 700
const longestExcerpt = 2200
const preambleLines = 40
const relatedPerTarget = 4
const relatedPerFile = 8
export const targetLines = 60

export function buildReviewContext(
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
  targets: ReviewBatch,
): ReviewContext {
  const context: Record<string, ContextExcerpt> = {}
  // The set keeps the order in which paths first occur among the targets. Targets of one file are
  // handled together even if others stand between them, so that their windows can be merged.
  const files = [...new Set(targets.map(({ path }) => path))].map((path) => {
    const own = targets.filter((target) => target.path === path)
    const { file, excerpts } = contextOfFile(snapshot, workspace, own)
    for (const excerpt of excerpts) context[excerptKey(excerpt)] = excerpt
    return file
  })
  const dependencies = declaredPackages(snapshot)
  // With an unreadable manifest the field is left out, which differs from the empty record of a
  // project that has no manifest.
  return { targets, files, context, ...(dependencies && { dependencies }) }
}

/** What a model needs to know of one file and its targets. */
export function contextOfFile(
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
  targets: readonly ReviewTarget[],
): { file: ContextFile; excerpts: ContextExcerpt[] } {
  // The targets must not be empty, must share one path, and that path must be among the
  // workspace's changes; the assertions here rely on it.
  const { path } = targets[0]!
  const change = changeOf(workspace, path)!
  const entry = snapshot.symbolMap.files[path]
  const related = new Map<string, RelatedExcerpt>()
  for (const { hunk } of targets) {
    const found = relatedCodeForHunk(snapshot, workspace, change, change.hunks[hunk]!)
    // Targets of the same hunk find the same excerpts, and the key keeps them from using up the
    // file's share twice. Three hunks with four different excerpts each give twelve, of which the
    // first eight stay.
    for (const excerpt of found.slice(0, relatedPerTarget)) related.set(excerptKey(excerpt), excerpt)
  }
  const excerpts = [...related.values()].slice(0, relatedPerFile).map((excerpt) => ({
    ...excerpt,
    content: publicSource(excerpt.content.slice(0, longestExcerpt), excerpt.path),
    truncated: excerpt.content.length > longestExcerpt,
  }))
  const { before, after } = openLinesOf(change)
  const windows = { before: windowsOf('old', before), after: windowsOf('new', after) }
  return {
    file: {
      path,
      ...windows,
      preamble: { before: preambleOf(before, windows.before), after: preambleOf(after, windows.after) },
      parser: entry?.parser ?? 'unavailable',
      bindings: entry?.bindings ?? [],
      imports: entry?.imports ?? [],
      related: excerpts.map(excerptKey),
      ...(path.endsWith('.json') && { jsonValid: tryJson(change.after) !== undefined }),
    },
    excerpts,
  }

  // Hoisting lets this be called above; it reads targets, change and entry of the surrounding
  // call. Each target becomes one range on the given side, and a range that starts behind the end
  // of the text comes out with from above to and is dropped.
  function windowsOf(side: Side, lines: readonly string[]): ExcerptWindow[] {
    const ranges = targets
      .map((target) => rangeOf(target, change, side))
      .map(({ first, last }) => {
        const symbol = side === 'new' ? enclosingSymbol(entry, first, last) : undefined
        return symbol
          ? { from: Math.max(1, symbol.line), to: Math.min(lines.length, symbol.endLine ?? last) }
          : { from: Math.max(1, first - around), to: Math.min(lines.length, last + around) }
      })
      .filter(({ from, to }) => from <= to)
      .sort((a, b) => a.from - b.from)
    const merged: typeof ranges = []
    for (const range of ranges) {
      const previous = merged.at(-1)
      // Needs the ranges sorted by their start. The added 1 joins windows that merely touch, so 1
      // to 10 and 11 to 20 become 1 to 20, and no line is shown in two windows.
      if (previous && range.from <= previous.to + 1) previous.to = Math.max(previous.to, range.to)
      else merged.push(range)
    }
    return merged.map(({ from, to }) => {
      const shown = lines.slice(from - 1, to)
      return {
        from,
        to,
        lines: shown.map((text, index) => numbered(from + index, text)),
        truncated: shown.some(isLong),
      }
    })
  }
}

const numbered = (number: number, text: string) => `${number}: ${text.slice(0, longestLine)}`
const isLong = (text: string) => text.length > longestLine

const changesByPath = new WeakMap<ReviewWorkspace, Map<string, FileChange>>()

/**
 * Indexes the changes once per workspace object. A workspace with other changes has to be a new
 * object, or lookups would answer from the old index.
 */
export function changeOf(workspace: ReviewWorkspace, path: string): FileChange | undefined {
  let changes = changesByPath.get(workspace)
  if (!changes) {
    changes = new Map(workspace.changes.map((change) => [change.path, change]))
    changesByPath.set(workspace, changes)
  }
  return changes.get(path)
}

/** A changed path that has nothing to be shown. */
export const omissionOf = ({ omissions }: ReviewWorkspace, path: string): Omission | undefined =>
  omissions?.[path] ?? omissions?.[`${path}/`]

/** The lines of a target on either side: on the other one those that stand as far from the hunk's start. */
function rangeOf(target: ReviewTarget, change: FileChange, side: Side): { first: number; last: number } {
  if (target.side === side) return { first: target.from, last: target.to }
  const hunk = change.hunks[target.hunk]!
  const { start, count } = sideOf(hunk, side)
  const offset = target.from - sideOf(hunk, target.side).start
  const first = start + Math.min(offset, Math.max(0, count - 1))
  return { first, last: Math.min(start + count - 1, first + targetLines - 1) }
}

/** The smallest symbol around the lines, where it is short enough to be shown whole. */
function enclosingSymbol(entry: SymbolFileEntry | undefined, first: number, last: number) {
  // A symbol without an end line counts as one line and has a span of 0.
  const span = ({ line, endLine = line }: SymbolFileEntry['symbols'][number]) => endLine - line
  // Hides the module's margin of the same name within this function.
  const around = (entry?.symbols ?? []).filter(({ line, endLine = line }) => line <= first && endLine >= last)
  const smallest = around.reduce<(typeof around)[number] | undefined>(
    (best, symbol) => (best && span(best) <= span(symbol) ? best : symbol),
    undefined,
  )
  // The span is the distance between first and last line, so a symbol of up to 161 lines passes. A
  // longer one is given up for the fixed margin, not for a larger symbol around it.
  return smallest && span(smallest) <= longestSymbol ? smallest : undefined
}

function preambleOf(lines: readonly string[], windows: readonly ExcerptWindow[]): Preamble {
  const first = lines.slice(0, preambleLines)
  const isShown = (line: number) => windows.some(({ from, to }) => from <= line && line <= to)
  return {
    lines: first.flatMap((text, index) => (isShown(index + 1) ? [] : [numbered(index + 1, text)])),
    truncated: lines.length > preambleLines || first.some(isLong),
  }
}

/** With their versions; nothing when the file that lists them can't be read. */
export function declaredPackages(snapshot: ProjectSnapshot): Record<string, unknown> | undefined {
  const file = fileOf(snapshot, 'package.json')
  if (!file) return {}
  const manifest = tryJson(file.content)
  if (!isRecord(manifest)) return undefined
  // A package in both lists gets its version from devDependencies, which is spread last.
  return { ...recordOf(manifest.dependencies), ...recordOf(manifest.devDependencies) }
}
