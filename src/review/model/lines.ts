import type { FileChange, Hunk, Side } from './records'

/** Line n of a file is element n - 1. A "\r" stays part of its line. */
export function splitLines(text: string): string[] {
  if (!text) return []
  return (text.endsWith('\n') ? text.slice(0, -1) : text).split('\n')
}

/** Where a hunk begins on one side, and how many lines it has there. */
export const sideOf = (hunk: Hunk, side: Side): { start: number; count: number } =>
  side === 'old'
    ? { start: hunk.oldStart, count: hunk.oldCount }
    : { start: hunk.newStart, count: hunk.newCount }

export const hunkHolds = (hunk: Hunk, side: Side, line: number): boolean => {
  const { start, count } = sideOf(hunk, side)
  return start <= line && line < start + count
}

/** Whether a line of one side was changed. */
export const lineInHunk = (change: FileChange, side: Side, line: number): boolean =>
  change.hunks.some((hunk) => hunkHolds(hunk, side, line))

/** The hunk that holds a line. One that has not changed is seen as a hunk of its own, beside its other version. */
export function hunkAt({ hunks }: FileChange, side: Side, line: number): Hunk {
  let shift = 0
  for (const hunk of hunks) {
    if (hunkHolds(hunk, side, line)) return hunk
    const { start, count } = sideOf(hunk, side)
    if (line < start + Math.min(count, 1)) break
    shift += hunk.newCount - hunk.oldCount
  }
  const [oldStart, newStart] = side === 'old' ? [line, line + shift] : [line - shift, line]
  return { oldStart, oldCount: 1, newStart, newCount: 1 }
}
