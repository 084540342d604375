import type { OpenApiDocument, Operation } from '../../openapi/document'
import { completeNames } from '../../openapi/edit/complete-names'
import { createFolder, listInGroups, moveOperationToFolder } from '../../openapi/edit/folders'
import { tidyOperation } from '../../openapi/edit/tidy-operation'
import { findOperation } from '../../openapi/reading/operations'
import { addOperationToDocument } from '../../request/model/add-operation'
import { folderOf, type OperationChoice } from './add-to-spec-modal'

/** The document with a new operation where the user wants it. */
export function addChosenOperation(
  document: OpenApiDocument,
  choice: OperationChoice,
  operation: Operation,
): OpenApiDocument {
  const added = addOperationToDocument(document, { ...choice, folder: choice.folder ?? undefined, operation })
  const grouped = choice.folder ? listInGroups(added, choice.folder) : added
  return tidyOperation(completeNames(grouped, document), choice)
}

/** An operation that stands there already stays in its folders unless its user has chosen another one. */
export function inChosenFolder(
  document: OpenApiDocument,
  { folder, newFolders = [], path, method }: OperationChoice,
): OpenApiDocument {
  const operation = findOperation(document, { path, method })?.operation ?? {}
  const created = newFolders.reduce(createFolder, document)
  return folder === folderOf(operation) ? created : moveOperationToFolder(created, { path, method }, folder)
}
