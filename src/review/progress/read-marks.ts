import { create } from 'zustand'
import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'
import type { FileChange, ReviewWorkspace } from '../model/records'

interface ReadMarks {
  root: string
  /** By the id of a block. */
  marks: Record<string, boolean>
}

/** Which changes the user has read. They stay read for as long as their lines do. */
export const useReadMarks = create<ReadMarks>()(() => ({ root: '', marks: {} }))

const storageKey = (root: string) => `korrindal.review.read:${root}`

export function openReadMarks(root: string): void {
  if (root === useReadMarks.getState().root) return
  const stored = tryJson(forgivingStorage.getItem(storageKey(root)) ?? '')
  useReadMarks.setState({ root, marks: isRecord(stored) ? (stored as ReadMarks['marks']) : {} })
}

/** The same edit in another file is one that nobody has read there. */
export const blockId = ({ revision }: ReviewWorkspace, { path, hunks }: FileChange, block: number): string =>
  `${path}:${hunks[block]?.id ?? `${revision}:${block}`}`

export function markRead(id: string, isRead: boolean): void {
  const { root, marks } = useReadMarks.getState()
  const next = { ...marks, [id]: isRead }
  useReadMarks.setState({ marks: next })
  forgivingStorage.setItem(storageKey(root), JSON.stringify(next))
}

export const isAllRead = (
  marks: ReadMarks['marks'],
  workspace: ReviewWorkspace,
  change: FileChange,
): boolean =>
  change.hunks.length > 0 && change.hunks.every((_, block) => marks[blockId(workspace, change, block)])

/** The first file behind this one that is not read to its end; after the last comes the first. */
export function nextUnread(
  marks: ReadMarks['marks'],
  workspace: ReviewWorkspace,
  path: string,
): string | undefined {
  const { changes } = workspace
  const at = changes.findIndex((change) => change.path === path)
  return [...changes.slice(at + 1), ...changes.slice(0, Math.max(0, at))].find(
    (change) => !isAllRead(marks, workspace, change),
  )?.path
}
