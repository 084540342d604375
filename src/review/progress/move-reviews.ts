/*
 * Moves what lies under the old keys of the browser's storage into the records of each project.
 * Sessions, decisions and read marks are gathered in one map by record key, where reviews of the
 * same file or project are merged, and the map goes to the record store in a single call. The old
 * keys are removed only after that call has succeeded, so a move that failed can simply run again.
 */
import { isRecord, isText, listOf, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { type RecordStore, recordKey } from '../../documents/records/record-store'
import { isLineMarks } from '../model/line-marks'
import type { ReviewDecisions } from './decisions'
import { type KeptReview, mostStates } from './file-review-state'
import { projectId } from './project-id'

const sessions = 'korrindal.review.sessions.v1'
const decisions = 'korrindal.review.decisions.v1'
const readMarks = 'korrindal.review.read:'

/** Earlier versions kept the reviews of all projects in the browser's storage, where they pushed each other out. */
export async function moveReviews(storage: Storage, records: RecordStore): Promise<void> {
  const marked = Object.keys(storage).filter((key) => key.startsWith(readMarks))
  const storedIn = (key: string): unknown => tryJson(storage.getItem(key) ?? '')
  // What can't be read stays.
  const keys = [sessions, decisions, ...marked].filter((key) => storedIn(key) !== undefined)
  // Once all has moved, each later call ends here and leaves the records alone.
  if (keys.length === 0) return
  const changes = new Map<string, unknown>()
  for (const [review, entry] of reviewsIn(storedIn(sessions))) {
    const { prompt, root, language } = review
    for (const [path, state] of Object.entries(recordOf(entry.files))) {
      if (!isReviewed(state)) continue
      const key = recordKey(projectId(root), 'reviewed', path)
      const states = listOf(changes.get(key))
      // The last used stand at the end, so the cut drops the oldest: of seven states of a file the
      // first goes and six stay.
      changes.set(key, [...states, { ...state, prompt, language }].slice(-mostStates))
    }
  }
  for (const [{ root, revision }, entry] of reviewsIn(storedIn(decisions))) {
    const key = recordKey(projectId(root), 'decided')
    const known = changes.get(key) as ReviewDecisions | undefined
    const chosen = listOf(entry.chosen).filter(isText)
    // Dispositions and reports add up over the reviews of a project, a later disposition replacing
    // an earlier one of the same id, but the choice is that of the last review alone.
    changes.set(key, {
      chosen,
      dispositions: { ...known?.dispositions, ...recordOf(entry.dispositions) },
      reports: [...(known?.reports ?? []), ...listOf(entry.reports)],
      given: { ...known?.given, [revision]: chosen },
    })
  }
  for (const key of marked) {
    const root = key.slice(readMarks.length)
    for (const [path, marks] of Object.entries(recordOf(storedIn(key)))) {
      // An old key held one state per file; the record holds a list of them.
      if (isLineMarks(marks)) changes.set(recordKey(projectId(root), 'read', path), [marks])
    }
  }
  await records.bring(changes)
  for (const key of keys) storage.removeItem(key)
}

interface OldReview {
  prompt: string
  root: string
  revision: string
  language: string
}

/** Pairs of what a review belonged to and what was kept of it, the one that was used last at the end. */
function reviewsIn(stored: unknown): [OldReview, Record<string, unknown>][] {
  // A pair that lacks a part becomes an empty list, so it drops out without ending the move of the
  // others.
  return listOf(stored).flatMap((pair) => {
    const [key, entry] = listOf(pair)
    const [prompt, root, , revision, language] = listOf(isText(key) ? tryJson(key) : undefined)
    const isWhole = isText(prompt) && isText(root) && isText(revision) && isText(language) && isRecord(entry)
    return isWhole ? [[{ prompt, root, revision, language }, entry]] : []
  })
}

const isReviewed = (state: unknown): state is KeptReview =>
  isRecord(state) && isText(state.status) && isLineMarks(state.judged) && Array.isArray(state.findings)
