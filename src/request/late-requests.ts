/*
 * Turns late records of three kinds into quick requests. A late quick request is used as it is,
 * while a draft or the edited part of a journal entry is first rebuilt by quickRequestOf. All of
 * them end in one add step, which skips repeats and puts the copy into the store.
 */
import type { StoreApi } from 'zustand'
import { newId } from '../base/id'
import { documentRecords } from '../documents/records/document-records'
import { i18n } from '../locales/i18n'
import { PROTOCOLS } from '../openapi/operation-protocol'
import { sameValue } from '../openapi/text/same-value'
import type { JournalEntry } from './draft-journal'
import { type DebugDraft, unpackDraft } from './model/debug-draft'
import { operationToRequest } from './model/operation-to-request'
import { debugRequestKey } from './model/saved-debug-request'
import { createScratchRequest, type ScratchRequest, type ScratchRequests } from './model/scratch-request'

/**
 * An earlier version, or another page, may have saved a request that somebody has changed here meanwhile. It becomes a
 * quick request: both are there, and neither takes the other's place.
 */
export function placeLateRequests(
  store: StoreApi<ScratchRequests & { addExisting(documentId: string, request: ScratchRequest): void }>,
): void {
  const add = (documentId: string, request: ScratchRequest) => {
    // Read anew at each call, so that a copy added just before is among those compared.
    const { byDocument, addExisting } = store.getState()
    // Saved and edited it may have come twice.
    if (byDocument[documentId]?.some((known) => sameValue(known.request, request.request, false))) return
    // The new title goes into the summary as well, so that both agree. The new id keeps the copy
    // apart from the request it may share its old id with.
    const title = i18n.t('debug.copyOf', { name: request.title })
    const operation = { ...request.operation, summary: title }
    addExisting(documentId, { ...request, id: newId(), title, operation })
  }
  documentRecords.takeLate('quick', (documentId, _, late) => add(documentId, late as ScratchRequest))
  documentRecords.takeLate('request', (documentId, place, late) =>
    add(documentId, quickRequestOf(documentId, place, late)),
  )
  documentRecords.takeLate('edited', (documentId, place, late) =>
    add(documentId, quickRequestOf(documentId, place, (late as JournalEntry).edited)),
  )
}

function quickRequestOf(documentId: string, place: string, stored: unknown): ScratchRequest {
  const { summary, request, protocol: configs }: DebugDraft = unpackDraft(stored)
  // A draft tells its protocol by a member named "x-" and the protocol. With several, the first in
  // PROTOCOLS wins.
  const protocol = PROTOCOLS.find((name) => `x-${name}` in configs) ?? 'http'
  const made = createScratchRequest(documentId, protocol)
  const edited = operationToRequest({ protocol }, { ...configs, [debugRequestKey]: request })
  // Later spreads win, so the draft covers the defaults. Operation and request are merged once
  // more, or the draft's would replace them whole and lose the defaults inside.
  return {
    ...made,
    ...edited,
    method: request?.method ?? made.method,
    title: summary || place,
    operation: { ...made.operation, ...edited.operation },
    request: { ...made.request, ...edited.request },
  }
}
