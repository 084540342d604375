import { sideOf } from './lines'
import type { FileChange, ProjectSnapshot, ReviewWorkspace, Side } from './records'
import { excerptKey } from './related-code'
import {
  buildReviewContext,
  contextOfFile,
  type ReviewBatch,
  type ReviewTarget,
  targetLines,
} from './review-context'

const mostFiles = 6
const longestContext = 28_000

type IsJudged = (change: FileChange, side: Side, line: number) => boolean

/** The pieces in which the changed lines of a file are judged. */
function* targetsOf(change: FileChange, isJudged: IsJudged): Generator<ReviewTarget> {
  const { path, hunks } = change
  for (const [index, hunk] of hunks.entries()) {
    for (const side of ['old', 'new'] as const) {
      const { start, count } = sideOf(hunk, side)
      const end = start + count
      for (let from = start; from < end; from++) {
        if (isJudged(change, side, from)) continue
        let to = from
        while (to + 1 < end && to + 1 < from + targetLines && !isJudged(change, side, to + 1)) to++
        yield { path, side, from, to, hunk: index }
        from = to
      }
    }
  }
}

interface PlanOptions {
  /** Leaves out what need not be judged again. */
  isJudged?: IsJudged
  /** Files that can wait for the others. */
  isLate?: (change: FileChange) => boolean
}

/**
 * Cuts changed lines into pieces that a model can judge at once. Whoever asks for the first has it long before the last;
 * where nothing is yielded, others may work.
 */
export function* planReviewBatches(
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
  { isJudged = () => false, isLate = () => false }: PlanOptions = {},
): Generator<ReviewBatch | undefined, void, undefined> {
  const changes = workspace.changes.toSorted(
    (a, b) => Number(isLate(a)) - Number(isLate(b)) || a.path.localeCompare(b.path),
  )
  let batch = new GrowingBatch(snapshot, workspace)
  for (const change of changes) {
    for (const target of targetsOf(change, isJudged)) {
      yield undefined
      if (batch.add(target)) continue
      yield batch.targets
      batch = new GrowingBatch(snapshot, workspace)
      batch.add(target)
    }
  }
  if (batch.targets.length > 0) yield batch.targets
}

interface Measured {
  length: number
  /** Excerpts of related code by key; files may share them. */
  excerpts: [string, number][]
}

/** Knows how long the text of its context is without writing all of it anew: a target changes one file's part only. */
class GrowingBatch {
  readonly targets: ReviewBatch = []
  #files = new Map<string, Measured>()
  readonly #frame: number

  constructor(
    private readonly snapshot: ProjectSnapshot,
    private readonly workspace: ReviewWorkspace,
  ) {
    this.#frame = lengthOf(buildReviewContext(snapshot, workspace, [])) - lengthOf([])
  }

  /** False when the target has no room here; the first one always has. */
  add(target: ReviewTarget): boolean {
    const targets = [...this.targets, target]
    const own = targets.filter(({ path }) => path === target.path)
    const files = new Map(this.#files).set(target.path, this.#measure(own))
    if (
      this.targets.length > 0 &&
      (files.size > mostFiles || this.#length(targets, files) > longestContext)
    ) {
      return false
    }
    this.targets.push(target)
    this.#files = files
    return true
  }

  #measure(targets: ReviewBatch): Measured {
    const { file, excerpts } = contextOfFile(this.snapshot, this.workspace, targets)
    return {
      length: lengthOf(file),
      excerpts: excerpts.map((excerpt) => [excerptKey(excerpt), lengthOf(excerpt)]),
    }
  }

  #length(targets: ReviewBatch, files: Map<string, Measured>): number {
    const parts = [...files.values()]
    const excerpts = new Map(parts.flatMap((part) => part.excerpts))
    const commas = parts.length - 1 + Math.max(0, excerpts.size - 1)
    return (
      this.#frame +
      lengthOf(targets) +
      commas +
      parts.reduce((sum, { length }) => sum + length, 0) +
      [...excerpts].reduce((sum, [key, length]) => sum + lengthOf(key) + 1 + length, 0)
    )
  }
}

const lengthOf = (value: unknown): number => JSON.stringify(value).length
