import { type LineMarks, linesIn, linesOf, numbersOf } from '../model/line-marks'
import type { FileChange, ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { fileOf } from '../model/related-code'
import { likest } from '../model/renames'
import { changeOf } from '../model/review-context'
import { type KeptReview, mostStates } from './file-review-state'
import { openReadMarks } from './read-marks'
import { keepReviewRecord, readReviewRecord, reviewRecords } from './review-records'

/** States under either name. */
const ofEach = mostStates / 2

/** Gives files that were renamed what is known of them under the name that they had. */
export function followRenames(snapshot: ProjectSnapshot, workspace: ReviewWorkspace): void {
  const { root } = snapshot
  const former = new Map(workspace.changes.flatMap(({ path, from }) => (from ? [[path, from]] : [])))
  for (const [{ path }, from] of formerPaths(snapshot, workspace)) former.set(path, from)
  let isNew = false
  for (const [path, from] of former) {
    const [reviewed, read] = [reviewedOf(root, path), readOf(root, path)]
    const known = new Set(reviewed.map(contentOf))
    const moreReviewed = reviewedOf(root, from).filter((state) => !known.has(contentOf(state)))
    const moreRead = readOf(root, from).filter((marks) => !read.includes(marks))
    if (moreReviewed.length > 0)
      keepReviewRecord(root, 'reviewed', path, [...moreReviewed.slice(-ofEach), ...reviewed.slice(-ofEach)])
    if (moreRead.length > 0)
      keepReviewRecord(root, 'read', path, [...read.slice(0, ofEach), ...moreRead.slice(0, ofEach)])
    isNew ||= moreRead.length > 0
  }
  if (isNew) openReadMarks(root)
}

const contentOf = ({ judged, findings }: KeptReview) => [judged, ...findings.map(({ id }) => id)].join()
const reviewedOf = (root: string, path: string) =>
  (readReviewRecord(root, 'reviewed', path) ?? []) as KeptReview[]
const readOf = (root: string, path: string) => (readReviewRecord(root, 'read', path) ?? []) as LineMarks[]

/** Of files that were new already, and so have no name in the code that all is compared with. */
function formerPaths(snapshot: ProjectSnapshot, workspace: ReviewWorkspace): Map<FileChange, string> {
  const { root, files } = snapshot
  const isFresh = ({ path, status }: FileChange) =>
    status === 'added' && reviewedOf(root, path).length + readOf(root, path).length === 0
  const fresh = workspace.changes.filter(isFresh)
  // Of a project that is being opened only the changes are there, and each other file seems to be gone.
  if (fresh.length === 0 || files.length === 0) return new Map()
  const known = new Set([...reviewRecords(root, 'reviewed').keys(), ...reviewRecords(root, 'read').keys()])
  const gone = [...known].filter((path) => !fileOf(snapshot, path) && !changeOf(workspace, path)?.after)
  return likest(gone, fresh, (one) => {
    if (typeof one !== 'string') return numbersOf(linesOf(one), 'prints').new
    const marks = readOf(root, one)[0] ?? reviewedOf(root, one).at(-1)?.judged ?? ''
    return numbersOf(linesIn(marks), 'prints').new
  })
}
