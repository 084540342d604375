import { flushEdits } from '../../base/held-edits'
import { readStoredAuth } from '../../documents/requests/auth-storage'
import { readJournal } from '../../request/draft-journal'
import {
  findScratchRequest,
  type ScratchRequestStore,
  useScratchRequestStore,
} from '../../request/scratch-request-store'
import { useDraftTrackerVersion } from '../session/draft-tracker'
import { draftTracker } from '../session/session-registry'
import { authKeyOf, journalKeyOf, type SessionTarget, sessionKeyOf } from '../session/session-target'

/** With the edit of this very moment. */
const upToDate = (target: SessionTarget): ScratchRequestStore => {
  flushEdits()
  draftTracker(sessionKeyOf(target))?.check()
  return useScratchRequestStore.getState()
}

/** Whether there is something to save: an edit, or a request that never was saved at all. */
export const isUnsaved = (target: SessionTarget): boolean =>
  isNeverSaved(target, upToDate(target)) || isEdited(target)

/** Whether closing a request would lose something that its user has done. A new one may still be untouched. */
export const isTouched = (target: SessionTarget): boolean => hasWork(target, upToDate(target))

const isNeverSaved = (target: SessionTarget, scratch: ScratchRequestStore): boolean =>
  'scratchId' in target && findScratchRequest(scratch, target.scratchId)?.saved === false

/** A request that was not opened again since the application started is as its journal says. */
const isEdited = (target: SessionTarget): boolean =>
  draftTracker(sessionKeyOf(target))?.dirty ?? readJournal(journalKeyOf(target)) !== undefined

/** Credentials are no edit, and kept by themselves, but only for a request that stays. */
const hasWork = (target: SessionTarget, scratch: ScratchRequestStore): boolean =>
  isEdited(target) || (isNeverSaved(target, scratch) && readStoredAuth(authKeyOf(target)) !== undefined)

export function useIsUnsaved(target: SessionTarget): boolean {
  useDraftTrackerVersion()
  return useScratchRequestStore((scratch) => isNeverSaved(target, scratch)) || isEdited(target)
}

export function useIsTouched(target: SessionTarget): boolean {
  useDraftTrackerVersion()
  return useScratchRequestStore((scratch) => hasWork(target, scratch))
}
