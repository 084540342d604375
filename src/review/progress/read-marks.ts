import { create } from 'zustand'
import { recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'
import { followLines } from '../model/follow-lines'
import { changedLines, isLineMarks, isMarked, type LineMarks, withMarks } from '../model/line-marks'
import type { FileChange, ReviewWorkspace, Side } from '../model/records'

export interface ReadMarks {
  root: string
  /** By the path of a file, the one that was read last at the end. */
  marks: Record<string, LineMarks>
}

/** Which changed lines the user has read. They stay read for as long as they are what they were. */
export const useReadMarks = create<ReadMarks>()(() => ({ root: '', marks: {} }))

const storageKey = (root: string) => `korrindal.review.read:${root}`
const longestText = 1_000_000

export function openReadMarks(root: string): void {
  if (root === useReadMarks.getState().root) return
  const stored = recordOf(tryJson(forgivingStorage.getItem(storageKey(root)) ?? ''))
  const marks = Object.fromEntries(Object.entries(stored).filter(([, marks]) => isLineMarks(marks)))
  useReadMarks.setState({ root, marks: marks as ReadMarks['marks'] })
}

const followed = new WeakMap<FileChange, { from: LineMarks | undefined; marks: LineMarks }>()

function marksNow(all: ReadMarks['marks'], change: FileChange): LineMarks {
  const from = all[change.path]
  const known = followed.get(change)
  if (known?.from === from && known) return known.marks
  const marks = from ? followLines(from, change).marks : ''
  followed.set(change, { from, marks })
  return marks
}

/** @param block place of a hunk */
export function markRead(change: FileChange, block: number, isRead: boolean): void {
  const { root, marks } = useReadMarks.getState()
  const { [change.path]: _, ...others } = marks
  const own = withMarks(marksNow(marks, change), change, changedLines(change, block), isRead)
  const next = { ...others, [change.path]: own }
  useReadMarks.setState({ marks: next })
  let kept = Object.entries(next)
  let length = kept.reduce((sum, [path, lines]) => sum + path.length + lines.length, 0)
  for (; length > longestText && kept.length > 1; kept = kept.slice(1)) length -= kept[0]!.join('').length
  forgivingStorage.setItem(storageKey(root), JSON.stringify(Object.fromEntries(kept)))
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
