import { useTranslation } from 'react-i18next'
import { findOperationNode, getActiveSpec, useActiveSpec } from '../../documents/active-document/active-spec'
import { changeDocument } from '../../documents/active-document/edit-document'
import type { OpenApiDocument } from '../../openapi/document'
import type { NavigationNode } from '../../openapi/navigation/node'
import { findOperation } from '../../openapi/operations-of'
import { addChosenOperation } from './add-chosen-operation'
import { AddToSpecModal, type OperationChoice } from './add-to-spec-modal'

export interface NewOperationDialogProps {
  documentId: string
  /** Offered first. Null for the root. */
  folder: string | null
  onClose: () => void
  onAdded?: (node: NavigationNode) => void
}

/** Writes a new operation into the document, without a request before it. */
export function NewOperationDialog({ documentId, folder, onClose, onAdded }: NewOperationDialogProps) {
  const { t } = useTranslation()
  const document = useActiveSpec((state) => state.document)
  if (!document) return null

  const add = (target: OpenApiDocument, choice: OperationChoice) =>
    addChosenOperation(target, choice, {
      ...(choice.title && { summary: choice.title }),
      responses: { 200: { description: 'Successful response' } },
    })

  function confirm(choice: OperationChoice) {
    changeDocument(documentId, (current) => add(current, choice))
    onClose()
    const changed = getActiveSpec().document
    const node = changed && findOperationNode(changed, choice)
    if (node) onAdded?.(node)
  }

  return (
    <AddToSpecModal
      open
      title={t('debug.newOperation.http')}
      onClose={onClose}
      onConfirm={confirm}
      tags={Array.isArray(document.tags) ? document.tags : []}
      servers={[]}
      initialPath="/"
      initialMethod="get"
      initialFolder={folder}
      checkExists={(path, method) => findOperation(document, { path, method }) !== undefined}
      buildPreview={(choice) => ({ paths: { [choice.path]: add(document, choice).paths![choice.path]! } })}
    />
  )
}
