import type { OpenApiDocument, Operation } from '../../openapi/document'
import { listInGroups } from '../../openapi/edit/folders'
import { tidyOperation } from '../../openapi/edit/tidy-operation'
import { addOperationToDocument } from '../../request/model/add-operation'
import type { OperationChoice } from './add-to-spec-modal'

/** The document with the operation where the user wants it. */
export function addChosenOperation(
  document: OpenApiDocument,
  choice: OperationChoice,
  operation: Operation,
): OpenApiDocument {
  const added = addOperationToDocument(document, { ...choice, folder: choice.folder ?? undefined, operation })
  const grouped = choice.folder ? listInGroups(added, choice.folder) : added
  return tidyOperation(grouped, choice)
}
