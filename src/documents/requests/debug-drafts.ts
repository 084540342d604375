import type { Operation } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { type DebugDraft, debugDraftOf, packDraft, unpackDraft } from '../../request/model/debug-draft'
import { withMovedPath } from '../../request/model/request-url'
import { besideRecords, documentRecords } from '../records/document-records'
import { recordKey } from '../records/record-store'

const mostDrafts = 100

/** With their credentials; the one written last comes last. */
const drafts = besideRecords<DebugDraft>('request')

const draftKey = (documentId: string, path: string, method: string): string =>
  recordKey(documentId, 'request', `${method.toUpperCase()} ${path}`)

function remember(key: string, draft: DebugDraft): void {
  drafts.delete(key)
  drafts.set(key, draft)
  if (drafts.size > mostDrafts) drafts.delete(drafts.keys().next().value!)
}

/** The request of an operation as it was saved, if it ever was. */
export function readDebugDraft(documentId: string, path: string, method: string): DebugDraft | null {
  const key = draftKey(documentId, path, method)
  const stored = documentRecords.get(key)
  return drafts.get(key) ?? (stored === undefined ? null : unpackDraft(stored))
}

/**
 * Saves a request over restarts, but for its credentials; those live as long as the page.
 *
 * @param operation as the debugger built it, with its request
 */
export function writeDebugDraft(
  documentId: string,
  path: string,
  method: string,
  operation: Operation,
): void {
  const key = draftKey(documentId, path, method)
  const draft = debugDraftOf(operation)
  documentRecords.keep(key, packDraft(draft))
  remember(key, draft)
}

/** The request is what its document says again. */
export function forgetDebugDraft(documentId: string, path: string, method: string): void {
  const key = draftKey(documentId, path, method)
  drafts.delete(key)
  documentRecords.keep(key, undefined)
}

/** An operation has moved: its draft is there too now. */
export function moveDebugDraft(documentId: string, from: EndpointLocation, to: EndpointLocation): void {
  const oldKey = draftKey(documentId, from.path, from.method)
  const newKey = draftKey(documentId, to.path, to.method)
  if (oldKey === newKey) return
  const draft = drafts.get(oldKey)
  if (draft) remember(newKey, movedDraft(draft, from, to))
  const stored = documentRecords.get(oldKey)
  if (stored !== undefined) documentRecords.keep(newKey, movedDraft(stored as DebugDraft, from, to))
}

/** It goes to where its operation is now. */
export const movedDraft = (
  { request, ...others }: DebugDraft,
  from: EndpointLocation,
  to: EndpointLocation,
): DebugDraft => ({
  ...others,
  request: request?.url ? { ...request, url: withMovedPath(request.url, from.path, to.path) } : request,
})
