import { writeDebugDraft } from '../../documents/requests/debug-drafts'
import type { Operation } from '../../openapi/document'
import { operationToRequest } from '../../request/model/operation-to-request'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import type { SessionTarget } from './session-target'

/** A quick request lives in its record: what is edited goes there by itself. False when there is none any more. */
export function updateScratch(target: SessionTarget, edited: Operation): boolean {
  if (!('scratchId' in target)) return true
  const { update, ...requests } = useScratchRequestStore.getState()
  const scratch = findScratchRequest(requests, target.scratchId)
  if (!scratch) return false
  const { request, ...rest } = operationToRequest(scratch, edited)
  update(scratch.id, {
    ...rest,
    request: { ...scratch.request, ...request },
    ...(typeof edited.summary === 'string' && { title: edited.summary }),
  })
  return true
}

/** False when there is nothing any more that could be saved; fails when the storage is full. */
export function saveRequest(target: SessionTarget, edited: Operation): boolean {
  if ('scratchId' in target) {
    updateScratch(target, edited)
    return useScratchRequestStore.getState().saveDraft(target.scratchId) !== null
  }
  writeDebugDraft(target.documentId, target.path, target.method, edited)
  return true
}
