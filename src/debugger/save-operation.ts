import { changeDocument, changeText } from '../documents/active-document/edit-document'
import { useDocumentStore } from '../documents/use-document-store'
import type { OpenApiDocument, Operation } from '../openapi/document'
import { fitOperation } from '../openapi/edit/fit-operation'
import { type EndpointLocation, moveOperation } from '../openapi/move-operation'
import { parseSpecCached } from '../openapi/parse-spec'
import { replaceOperationInText } from '../openapi/replace-operation'
import { stripDebugRequest } from '../openapi/strip-debug-request'
import { showSavedFile } from '../platform/files/show-saved-file'
import { moveDebugDraft } from '../request/debug-drafts'
import { moveDebugSession } from './session/session-registry'

/** Writes an operation, at another place if `target` says so, and saves the document. False when it was not saved. */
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
    moveDebugSession(documentId, source, target)
  } else {
    const { path, method } = source
    const stored = stripDebugRequest(operation)
    changeText(documentId, (text) => {
      const fitting = fitOperation(parseSpecCached(text) as OpenApiDocument, stored)
      return replaceOperationInText(text, path, method, fitting)
    })
  }
  const { documents, save } = useDocumentStore.getState()
  const path = documents.find(({ id }) => id === documentId)?.path
  const isSaved = await save(documentId)
  // The host tells of a new file itself.
  if (isSaved && path) showSavedFile(path)
  return isSaved
}
