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
