import { canonicalJson } from '../../base/canonical-json'
import { flushEdits } from '../../base/held-edits'
import { changeDocument } from '../../documents/active-document/edit-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import type { EndpointLocation } from '../../openapi/move-operation'
import { readSpecTree } from '../../openapi/parse-spec'
import { findOperation } from '../../openapi/reading/operations'
import { codeScan, validDocument } from '../code-scan-service'

export interface OperationPlace extends EndpointLocation {
  documentId: string
}

export function documentAt({ documentId }: OperationPlace): OpenApiDocument | undefined {
  flushEdits()
  const { documents } = useDocumentStore.getState()
  return readSpecTree(documents.find(({ id }) => id === documentId)?.value ?? '') as
    | OpenApiDocument
    | undefined
}

type Change = (document: OpenApiDocument) => OpenApiDocument

/** Changes an operation where it stands, unless it has become another one since `opened` was read. */
export function writeOperation(place: OperationPlace, opened: Operation, change: Change): void {
  changeDocument(place.documentId, (document) => ifSame(document, place, opened, change))
}

/**
 * The same for what must not break a rule of OpenAPI. Faults of other operations are none of this one.
 *
 * @param path where the operation stands then
 */
export async function writeValidOperation(
  place: OperationPlace,
  opened: Operation,
  change: Change,
  path = place.path,
): Promise<void> {
  const changed = ifSame(documentAt(place), place, opened, change)
  validDocument(await codeScan().validateDocument(documentPart(changed, [path])))
  writeOperation(place, opened, change)
}

function ifSame(
  document: OpenApiDocument | undefined,
  place: OperationPlace,
  opened: Operation,
  change: Change,
): OpenApiDocument {
  const current = findOperation(document, place)?.operation
  if (!document || canonicalJson(current) !== canonicalJson(opened)) {
    throw new Error(i18n.t('protocolDocs.changed'))
  }
  return change(document)
}
