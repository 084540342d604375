import { readJournal } from '../../request/draft-journal'
import {
  findScratchRequest,
  type ScratchRequestStore,
  useScratchRequestStore,
} from '../../request/scratch-request-store'
import { useDraftTrackerVersion } from '../session/draft-tracker'
import { draftTracker } from '../session/session-registry'
import { type SessionTarget, sessionKeyOf } from '../session/session-target'

/** Whether closing a request would lose something: an edit, or a quick request that was never saved. */
export function isUnsaved(target: SessionTarget, scratch = useScratchRequestStore.getState()): boolean {
  return isNeverSaved(target, scratch) || isEdited(sessionKeyOf(target))
}

const isNeverSaved = (target: SessionTarget, scratch: ScratchRequestStore): boolean =>
  'scratchId' in target && findScratchRequest(scratch, target.scratchId)?.saved === false

/** A request that was not opened again since the application started is as its journal says. */
const isEdited = (key: string): boolean => draftTracker(key)?.dirty ?? readJournal(key) !== undefined

export function useIsUnsaved(target: SessionTarget): boolean {
  useDraftTrackerVersion()
  return useScratchRequestStore((scratch) => isNeverSaved(target, scratch)) || isEdited(sessionKeyOf(target))
}
