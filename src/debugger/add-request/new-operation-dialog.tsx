/*
 * Connects the modal that asks for an operation's place to the active document. One function
 * computes the changed document from a choice, and it serves both the preview and the confirmed
 * edit, so the two follow the same rules. After confirming, the dialog closes first and the added
 * node is looked up later.
 */
import { useTranslation } from 'react-i18next'
import { memberNames } from '../../base/members'
import { isRecord } from '../../base/record'
import { nextTurn } from '../../base/steps'
import { findCurrentNode, useActiveSpec } from '../../documents/active-document/active-spec'
import { changeDocument } from '../../documents/active-document/edit-document'
import type { OpenApiDocument } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import { withNamedBodies } from '../../openapi/edit/named-bodies'
import { valueAt } from '../../openapi/json-pointer'
import type { NavigationNode } from '../../openapi/navigation/node'
import { spelledAsInDocument } from '../../openapi/path-of-document'
import { findOperation, withChangedOperation } from '../../openapi/reading/operations'
import { schemaHome } from '../../openapi/schema-home'
import { addChosenOperation, inChosenFolder } from './add-chosen-operation'
import { AddToSpecModal, type OperationChoice } from './add-to-spec-modal'

export interface NewOperationDialogProps {
  documentId: string
  /** Offered first. Null for the root. */
  folder: string | null
  onClose: () => void
  onAdded?: (node: NavigationNode) => void
}

/** In a turn of its own: to find it among thousands takes as long as to write it. */
async function showAdded(choice: OperationChoice, show: (node: NavigationNode) => void) {
  await nextTurn()
  const node = findCurrentNode(choice)
  if (node) show(node)
}

/** Writes a new operation into the document, without a request before it. */
export function NewOperationDialog({ documentId, folder, onClose, onAdded }: NewOperationDialogProps) {
  const { t } = useTranslation()
  const document = useActiveSpec((state) => state.document)
  if (!document) return null

  const home = schemaHome(document)
  const schemas = valueAt(document, home)

  // An operation that stands at the place keeps its fields, and its summary changes only if a
  // title was given. A new one starts with a plain 200 response.
  function add(target: OpenApiDocument, { requestBody, responseBody, ...choice }: OperationChoice) {
    const known = findOperation(target, choice)
    const operation = withNamedBodies(
      target,
      {
        ...(known?.operation ?? { responses: { 200: { description: 'Successful response' } } }),
        ...(choice.title && { summary: choice.title }),
      },
      { requestBody, responseBody },
    )
    // The existing operation is changed where it stands and then put in the chosen folder.
    return known
      ? inChosenFolder(withChangedOperation(target, known, operation), choice)
      : addChosenOperation(target, choice, operation)
  }

  /** With the schemas that it leads to, so that its reader sees what the bodies hold. */
  function preview(choice: OperationChoice): OpenApiDocument {
    const paths = { [choice.path]: add(document!, choice).paths![choice.path]! }
    const reached = valueAt(documentPart(document!, [], paths), home) as OpenApiDocument | undefined
    // Wraps the schemas from the innermost key outwards: if home were a, b, the schemas S would
    // become { a: { b: S } }. When none are reached, an empty object takes their place.
    return { ...home.reduceRight<OpenApiDocument>((value, key) => ({ [key]: value }), reached ?? {}), paths }
  }

  function confirm(choice: OperationChoice) {
    // Works on the document handed in at the time of the edit, not the one from the last render.
    // If this throws, the dialog is not closed and the modal shows the message.
    changeDocument(documentId, (current) => add(current, choice))
    onClose()
    if (onAdded) void showAdded(choice, onAdded)
  }

  return (
    <AddToSpecModal
      open
      title={t('debug.newOperation.http')}
      onClose={onClose}
      onConfirm={confirm}
      tags={Array.isArray(document.tags) ? document.tags : []}
      servers={[]}
      schemas={isRecord(schemas) ? memberNames(schemas) : []}
      initialPath="/"
      initialMethod="get"
      initialFolder={folder}
      spell={(path) => spelledAsInDocument(document, path)}
      operationAt={(place) => findOperation(document, place)?.operation}
      buildPreview={preview}
    />
  )
}
