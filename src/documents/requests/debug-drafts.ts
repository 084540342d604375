import type { Operation } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { reportPersistenceError } from '../../platform/persistence-error'
import { type DebugDraft, debugDraftOf, draftWithoutCredentials } from '../../request/model/debug-draft'
import { withMovedPath } from '../../request/model/request-url'

const mostDrafts = 100

/** The one written last comes last. */
const drafts = new Map<string, DebugDraft>()

const draftKey = (documentId: string, path: string, method: string): string =>
  `korrindal.debug.v1:${JSON.stringify([documentId, path, method.toUpperCase()])}`

function remember(key: string, draft: DebugDraft): void {
  drafts.delete(key)
  drafts.set(key, draft)
  if (drafts.size > mostDrafts) drafts.delete(drafts.keys().next().value!)
}

export function readDebugDraft(documentId: string, path: string, method: string): DebugDraft | null {
  const key = draftKey(documentId, path, method)
  const draft = drafts.get(key)
  if (draft) return draft
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

/**
 * Saves a request over restarts, but for its credentials; those live as long as the page. Fails when the storage is full.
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
  localStorage.setItem(key, JSON.stringify(draftWithoutCredentials(draft)))
  remember(key, draft)
}

/** The request is what its document says again. */
export function forgetDebugDraft(documentId: string, path: string, method: string): void {
  const key = draftKey(documentId, path, method)
  drafts.delete(key)
  localStorage.removeItem(key)
}

/** An operation has moved: its draft is there too now. */
export function moveDebugDraft(documentId: string, from: EndpointLocation, to: EndpointLocation): void {
  const oldKey = draftKey(documentId, from.path, from.method)
  const newKey = draftKey(documentId, to.path, to.method)
  if (oldKey === newKey) return
  const draft = drafts.get(oldKey)
  const moved = ({ request, ...others }: DebugDraft): DebugDraft => ({
    ...others,
    request: request?.url ? { ...request, url: withMovedPath(request.url, from.path, to.path) } : request,
  })
  if (draft) remember(newKey, moved(draft))
  try {
    const stored = localStorage.getItem(oldKey)
    if (stored !== null) localStorage.setItem(newKey, JSON.stringify(moved(JSON.parse(stored))))
  } catch {
    reportPersistenceError()
  }
}
