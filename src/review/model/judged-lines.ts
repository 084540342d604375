import { sideOf } from './lines'
import type { FileChange, Side } from './records'
import { type ReviewTarget, targetLines } from './review-context'

/** What a model has judged of a file: where each piece began, by a name that it keeps wherever it moves to. */
export type JudgedLines = Record<string, number>

/** The pieces in which the changed lines of a file are judged. */
export function* targetsOf({ path, hunks }: FileChange): Generator<ReviewTarget> {
  for (const [index, hunk] of hunks.entries()) {
    for (const side of ['old', 'new'] as const) {
      const { start, count } = sideOf(hunk, side)
      for (let from = start; from < start + count; from += targetLines) {
        const to = Math.min(start + count, from + targetLines) - 1
        yield { path, side, from, to, hunk: index }
      }
    }
  }
}

/** The same for as long as the lines of its hunk are. */
export function nameOfTarget({ hunks }: FileChange, { hunk, side, from }: ReviewTarget): string {
  const { id = hunk } = hunks[hunk]!
  return `${side} ${id} ${from - sideOf(hunks[hunk]!, side).start}`
}

/** The piece that a judged line belongs to. */
export const pieceAt = (judged: JudgedLines, side: Side, line: number): string | undefined =>
  Object.entries(judged)
    .filter(([name, from]) => name.startsWith(side) && from <= line)
    .sort(([, a], [, b]) => b - a)[0]?.[0]
