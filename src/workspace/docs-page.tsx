/*
 * Shows the docs tool for the active document, with a renderer for operation status and, only
 * while a document is active, a button that adds an operation.
 */
import { useScanReviewBadge } from '../codescan/marks/scan-review-badge'
import { NewOperationButton } from '../debugger/add-request/new-operation-button'
import { useFrozenDocuments } from '../documents/use-document-store'
import DocsToolBody from '../reference/docs-tool/docs-tool-body'

export default function DocsPage() {
  const documentId = useFrozenDocuments((state) => state.activeId)
  return (
    <DocsToolBody
      renderOperationStatus={useScanReviewBadge()}
      firstOperation={documentId && <NewOperationButton documentId={documentId} />}
    />
  )
}
