import { flushEdits } from '../../base/held-edits'
import { readJournal } from '../../request/draft-journal'
import {
  findScratchRequest,
  type ScratchRequestStore,
  useScratchRequestStore,
} from '../../request/scratch-request-store'
import { useDraftTrackerVersion } from '../session/draft-tracker'
import { draftTracker } from '../session/session-registry'
import { journalKeyOf, type SessionTarget, sessionKeyOf } from '../session/session-target'

/** Whether closing a request would lose something: an edit of this very moment, or one that was never saved at all. */
export function isUnsaved(target: SessionTarget): boolean {
  flushEdits()
  draftTracker(sessionKeyOf(target))?.check()
  return isNeverSaved(target, useScratchRequestStore.getState()) || isEdited(target)
}

const isNeverSaved = (target: SessionTarget, scratch: ScratchRequestStore): boolean =>
  'scratchId' in target && findScratchRequest(scratch, target.scratchId)?.saved === false

/** A request that was not opened again since the application started is as its journal says. */
const isEdited = (target: SessionTarget): boolean =>
  draftTracker(sessionKeyOf(target))?.dirty ?? readJournal(journalKeyOf(target)) !== undefined

export function useIsUnsaved(target: SessionTarget): boolean {
  useDraftTrackerVersion()
  return useScratchRequestStore((scratch) => isNeverSaved(target, scratch)) || isEdited(target)
}
