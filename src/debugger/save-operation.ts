import { changeDocument, changeText } from '../documents/active-document/edit-document'
import { documentPath } from '../documents/document-location'
import { moveDebugDraft } from '../documents/requests/debug-drafts'
import { moveNamedRequests } from '../documents/requests/named-requests'
import { useDocumentStore } from '../documents/use-document-store'
import type { OpenApiDocument, Operation } from '../openapi/document'
import { fitOperation } from '../openapi/edit/fit-operation'
import { type EndpointLocation, moveOperation } from '../openapi/move-operation'
import { parseSpecCached } from '../openapi/parse-spec'
import { replaceOperationInText } from '../openapi/replace-operation'
import { stripDebugRequest } from '../openapi/strip-debug-request'
import { showSavedFile } from '../platform/files/show-saved-file'
import { moveDebugSession } from './session/session-registry'

/**
 * Writes an operation, at another place if `target` says so, and saves the document; one without a file stays a draft
 * until its user names one. False when it was not saved.
 */
export async function saveOperation(
  documentId: string,
  source: EndpointLocation,
  operation: Operation,
  target?: EndpointLocation,
): Promise<boolean> {
  if (target) {
    changeDocument(documentId, (document) =>
      moveOperation(document, source, target, fitOperation(document, operation)),
    )
    moveDebugDraft(documentId, source, target)
    moveNamedRequests(documentId, source, target)
    moveDebugSession(documentId, source, target)
  } else {
    const { path, method } = source
    const stored = stripDebugRequest(operation)
    changeText(documentId, (text) => {
      const fitting = fitOperation(parseSpecCached(text) as OpenApiDocument, stored)
      return replaceOperationInText(text, path, method, fitting)
    })
  }
  const file = documentPath(documentId)
  if (file === undefined) return true
  const isSaved = await useDocumentStore.getState().save(documentId)
  if (isSaved) showSavedFile(file)
  return isSaved
}
