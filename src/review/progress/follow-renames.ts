import { type LineMarks, linesIn, linesOf, numbersOf } from '../model/line-marks'
import type { FileChange, ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { fileOf } from '../model/related-code'
import { likest } from '../model/renames'
import { changeOf } from '../model/review-context'
import type { KeptReview } from './file-review-state'
import { openReadMarks } from './read-marks'
import { keepReviewRecord, readReviewRecord, reviewRecords } from './review-records'

const kinds = ['reviewed', 'read'] as const

/** Gives files that were renamed what is known of them under the name that they had. */
export function followRenames(snapshot: ProjectSnapshot, workspace: ReviewWorkspace): void {
  const { root, files } = snapshot
  // Of a project that is being opened only the changes are there, and each other file seems to be gone.
  if (files.length === 0) return
  const isKnown = (path: string) => kinds.some((kind) => readReviewRecord(root, kind, path) !== undefined)
  const fresh = workspace.changes.filter(({ path, status }) => status !== 'deleted' && !isKnown(path))
  if (fresh.length === 0) return
  const isGone = (path: string) =>
    !fileOf(snapshot, path) && (changeOf(workspace, path)?.status ?? 'deleted') === 'deleted'
  const known = new Set(kinds.flatMap((kind) => [...reviewRecords(root, kind).keys()]))
  const gone = [...known].filter(isGone)
  const former = likest(
    gone,
    fresh,
    (one) => numbersOf(isPath(one) ? linesIn(lastMarks(root, one)) : linesOf(one), 'prints').new,
  )
  if (former.size === 0) return
  for (const [{ path }, from] of former) {
    for (const kind of kinds) {
      const record = readReviewRecord(root, kind, from)
      if (record !== undefined) keepReviewRecord(root, kind, path, record)
    }
  }
  openReadMarks(root)
}

const isPath = (one: string | FileChange): one is string => typeof one === 'string'

function lastMarks(root: string, path: string): LineMarks {
  const read = readReviewRecord(root, 'read', path) as LineMarks[] | undefined
  const reviewed = readReviewRecord(root, 'reviewed', path) as KeptReview[] | undefined
  return read?.[0] ?? reviewed?.at(-1)?.judged ?? ''
}
