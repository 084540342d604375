import { noteBeside } from '../documents/active-document/edit-document'
import { findScratchRequest, useScratchRequestStore } from '../request/scratch-request-store'
import { tabActions } from './tabs/workspace-tabs'

/** Deletes a quick request until somebody takes that back, as with everything else of its document. */
export function deleteQuickRequest(documentId: string, id: string): void {
  const { remove, addExisting, ...requests } = useScratchRequestStore.getState()
  const request = findScratchRequest(requests, id)
  if (!request) return
  const redo = () => {
    remove(id)
    tabActions(documentId).closeScratch(id)
  }
  redo()
  noteBeside(documentId, { name: request.title, undo: () => addExisting(documentId, request), redo })
}
