/*
 * Lets an operation of the document be edited in a dialog, and keeps its tabs on it when its path
 * or method changes. The dialog works on the debug session of that operation and hands its result
 * to `save`, which stores it first and moves the tabs afterwards.
 */
import { findCurrentNode } from '../../documents/active-document/active-spec'
import type { Operation } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { saveOperation } from '../save-operation'
import { useDebugSession } from '../session/use-debug-session'
import { tabActions } from '../tabs/workspace-tabs'
import UpdateSpecDialog from './update-spec-dialog'

export interface EditedOperation extends EndpointLocation {
  documentId: string
}

interface OperationEditorProps {
  edited: EditedOperation
  onClose: () => void
}

export default function OperationEditor({ edited, onClose }: OperationEditorProps) {
  const session = useDebugSession(edited)
  // Nothing is shown as long as there is no session.
  return (
    session && (
      <UpdateSpecDialog
        isEdited
        session={session}
        source={edited}
        onSave={(operation, to) => save(edited, operation, to)}
        onClose={onClose}
      />
    )
  )
}

async function save(edited: EditedOperation, operation: Operation, to?: EndpointLocation): Promise<boolean> {
  const { documentId } = edited
  // Has to be looked up before saving, because a moved operation can no longer be found at its old
  // address.
  const node = findCurrentNode(edited)
  const isSaved = await saveOperation(documentId, edited, operation, to)
  // Where it is open to be tested, it stays open.
  const moved = isSaved && to && findCurrentNode(to)
  // Tabs are matched by the old node's pointer: one on `/pets` then shows `/animals`. After a
  // failed save, or without `to`, they stay untouched.
  if (node && moved) tabActions(documentId).retargetNode(node, moved)
  return isSaved
}
