/*
 * Ties the store of quick requests to the document records in both directions. Records that come
 * in are split by their saved flag into byDocument and drafts, and changes in the store are
 * written back one request at a time, with credentials taken out on the way.
 */
import type { StoreApi } from 'zustand'
import { changedMembers } from '../base/changed-members'
import { documentRecords } from '../documents/records/document-records'
import { recordKey } from '../documents/records/record-store'
import { authToKeep } from './model/auth/stored-auth'
import type { ScratchRequest, ScratchRequests } from './model/scratch-request'
import { protocolsWithoutCredentials, requestWithoutCredentials } from './model/without-credentials'

/** Typed credentials live as long as the page. */
const stored = (request: ScratchRequest): ScratchRequest => ({
  ...request,
  operation: protocolsWithoutCredentials(request.operation),
  request: requestWithoutCredentials(request.request),
  auth: authToKeep(request.auth),
})

/** Each quick request is a record of its own: a key press writes one, however many there are. */
export function keepQuickRequests(store: StoreApi<ScratchRequests>): void {
  documentRecords.follow('quick', (documentId, records) => {
    const { byDocument, drafts } = store.getState()
    const known = requestsOf({ byDocument, drafts }, documentId)
    // The records decide which requests there are, but one that the page already has keeps its own
    // object, since its record lacks the typed credentials.
    const requests = ([...records.values()] as ScratchRequest[])
      .map((request) => known[request.id] ?? stored(request))
      .sort((a, b) => a.createdAt - b.createdAt)
    const listed = (saved: boolean) => ({
      [documentId]: requests.filter((request) => request.saved === saved),
    })
    // Both lists change in one step, so the subscriber below does not meet a request that is in
    // neither.
    store.setState({
      byDocument: { ...byDocument, ...listed(true) },
      drafts: { ...drafts, ...listed(false) },
    })
  })

  store.subscribe((now, before) => {
    const changed = [
      ...changedMembers(before.byDocument, now.byDocument),
      ...changedMembers(before.drafts, now.drafts),
    ]
    for (const documentId of new Set(changed.map(([id]) => id))) {
      // Saved requests and drafts are compared as one set, so a draft that becomes saved counts as
      // changed, not as removed.
      for (const [id, request] of changedMembers(requestsOf(before, documentId), requestsOf(now, documentId)))
        documentRecords.keep(recordKey(documentId, 'quick', id), request && stored(request))
    }
  })
}

/**
 * Should an id be in both lists, the draft wins, as the later entry.
 */
const requestsOf = ({ byDocument, drafts }: ScratchRequests, documentId: string) =>
  Object.fromEntries(
    [...(byDocument[documentId] ?? []), ...(drafts[documentId] ?? [])].map((request) => [
      request.id,
      request,
    ]),
  )
