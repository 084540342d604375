import { create } from 'zustand'
import { followStates } from '../model/follow-lines'
import { areOfSameLines, changedLines, isMarked, type LineMarks, withMarks } from '../model/line-marks'
import type { FileChange, ReviewWorkspace, Side } from '../model/records'
import { joinLate, keepReviewRecord, reviewRecords } from './review-records'

export interface ReadMarks {
  root: string
  /** By the path of a file, for each of the last states in which some of it was read; the newest first. */
  marks: Record<string, LineMarks[]>
}

/** Which changed lines the user has read. They stay read for as long as they are what they were. */
export const useReadMarks = create<ReadMarks>()(() => ({ root: '', marks: {} }))

/** Of one file. Compared with another beginning, other lines have changed. */
const mostStates = 4

joinLate<LineMarks[]>('read', (known, late) => [...known, ...late].slice(0, mostStates))

export function openReadMarks(root: string): void {
  const marks = Object.fromEntries(reviewRecords(root, 'read')) as ReadMarks['marks']
  useReadMarks.setState({ root, marks })
}

const followed = new WeakMap<FileChange, { from: readonly LineMarks[] | undefined; marks: LineMarks }>()

function marksNow(all: ReadMarks['marks'], change: FileChange): LineMarks {
  const from = all[change.path]
  const known = followed.get(change)
  if (known && known.from === from) return known.marks
  const { marks } = followStates(from ?? [], (one) => one, change)
  followed.set(change, { from, marks })
  return marks
}

/** @param block place of a hunk */
export function markRead(change: FileChange, block: number, isRead: boolean): void {
  const { root, marks } = useReadMarks.getState()
  const { path } = change
  const own = withMarks(marksNow(marks, change), change, changedLines(change, block), isRead)
  const others = (marks[path] ?? []).filter((one) => !areOfSameLines(one, own))
  const states = [own, ...others].slice(0, mostStates)
  useReadMarks.setState({ marks: { ...marks, [path]: states } })
  keepReviewRecord(root, 'read', path, states)
}

export const isLineRead = (all: ReadMarks['marks'], change: FileChange, side: Side, line: number): boolean =>
  isMarked(marksNow(all, change), change, side, line)

export const isBlockRead = (all: ReadMarks['marks'], change: FileChange, block: number): boolean =>
  Array.from(changedLines(change, block)).every(({ side, line }) => isLineRead(all, change, side, line))

/** Blocks that were read and edited afterwards: only some of their lines are new. */
export const partlyRead = (all: ReadMarks['marks'], change: FileChange | undefined): ReadonlySet<number> =>
  new Set(
    change?.hunks.flatMap((_, block) => {
      const read = Array.from(changedLines(change, block), ({ side, line }) =>
        isLineRead(all, change, side, line),
      )
      return read.includes(true) && read.includes(false) ? [block] : []
    }),
  )

export const isAllRead = (all: ReadMarks['marks'], change: FileChange): boolean =>
  change.hunks.length > 0 && change.hunks.every((_, block) => isBlockRead(all, change, block))

/** The first file behind this one that is not read to its end; after the last comes the first. */
export function nextUnread(
  marks: ReadMarks['marks'],
  { changes }: ReviewWorkspace,
  path: string,
): string | undefined {
  const at = changes.findIndex((change) => change.path === path)
  return [...changes.slice(at + 1), ...changes.slice(0, Math.max(0, at))].find(
    // Without lines there is nothing to read.
    (change) => change.hunks.length > 0 && !isAllRead(marks, change),
  )?.path
}
