import { documentRecords } from '../../documents/records/document-records'
import { keptRecords } from '../../documents/records/kept-records'
import { recordKey } from '../../documents/records/record-store'
import { moveReviews } from './move-reviews'
import { projectId } from './project-id'

const kinds = ['reviewed', 'found', 'read', 'decided'] as const
type ReviewRecordKind = (typeof kinds)[number]

const keyOf = (root: string, kind: ReviewRecordKind, path?: string) => recordKey(projectId(root), kind, path)

let moved: Promise<void> | undefined
const oldReviewsMoved = () =>
  (moved ??= moveReviews(localStorage, keptRecords).catch((error) => {
    moved = undefined
    throw error
  }))

/**
 * Settles when all that is known of a project's reviews is in memory. Asked before its changes are shown.
 *
 * @param formerRoot the path that its folder had before
 */
export async function openReviewRecords(root: string, formerRoot?: string): Promise<void> {
  await oldReviewsMoved()
  await documentRecords.fill(projectId(root))
  const isNew = kinds.every((kind) => reviewRecords(root, kind).size === 0)
  if (!formerRoot || !isNew) return
  await documentRecords.fill(projectId(formerRoot))
  for (const kind of kinds) {
    for (const [path, value] of reviewRecords(formerRoot, kind)) {
      keepReviewRecord(root, kind, path || undefined, value)
    }
  }
}

/** @param path of a file, where each has a record of its own */
export const readReviewRecord = (root: string, kind: ReviewRecordKind, path?: string): unknown =>
  documentRecords.get(keyOf(root, kind, path))

export const keepReviewRecord = (
  root: string,
  kind: ReviewRecordKind,
  path: string | undefined,
  value: unknown,
): void => documentRecords.keep(keyOf(root, kind, path), value)

/** By the paths of the files. */
export const reviewRecords = (root: string, kind: ReviewRecordKind): Map<string, unknown> =>
  documentRecords.all(projectId(root), kind)

/** What an earlier version or another browser has made meanwhile stands behind what is there. */
export function joinLate<Value>(kind: ReviewRecordKind, join: (known: Value, late: Value) => Value): void {
  documentRecords.takeLate(kind, (project, path, late) => {
    const key = recordKey(project, kind, path || undefined)
    const known = documentRecords.get(key) as Value | undefined
    documentRecords.keep(key, known ? join(known, late as Value) : late)
  })
}
