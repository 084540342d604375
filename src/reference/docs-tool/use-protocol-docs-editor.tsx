import { lazy, type ReactNode, Suspense, useCallback, useState } from 'react'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import { changeDocument } from '../../documents/active-document/edit-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { fitOperation } from '../../openapi/edit/fit-operation'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation, withChangedOperation } from '../../openapi/reading/operations'
import { sameValue } from '../../openapi/text/same-value'
import { mergeEdit } from '../../schema-designer/document/merge-edit'

const ProtocolDocumentationEditor = lazy(() => import('./protocol-documentation-editor'))

interface Edit extends EndpointLocation {
  documentId: string
  /** As it was when the editor opened. */
  operation: Operation
}

/** Lets the user edit what an operation of the active document says about itself. */
export function useProtocolDocsEditor(): { edit: (location: EndpointLocation) => void; editor: ReactNode } {
  const [current, setCurrent] = useState<Edit | null>(null)

  // The same for ever: the sections of a large document would all be drawn anew with it.
  const edit = useCallback(({ path, method }: EndpointLocation) => {
    const { documentId, document } = getActiveSpec()
    const operation = findOperation(document, { path, method })?.operation
    if (documentId && operation) setCurrent({ documentId, path, method, operation })
  }, [])
  return {
    edit,
    editor: current && (
      <Suspense>
        <ProtocolDocumentationEditor
          key={`${current.documentId}:${current.method}:${current.path}`}
          operation={current.operation}
          name={`${current.method} ${current.path}`}
          onClose={() => setCurrent(null)}
          onSave={async (updated) => write(current, updated)}
        />
      </Suspense>
    ),
  }
}

/**
 * Joins the edit with what others have made of the operation meanwhile. Fails where both changed the same: an edit must
 * not undo another one that its user has not seen.
 */
function write({ documentId, path, method, operation }: Edit, updated: Operation) {
  const refuse = () => new Error(i18n.t('protocolDocs.changed'))
  if (useDocumentStore.getState().activeId !== documentId) throw refuse()
  changeDocument(documentId, (document: OpenApiDocument) => {
    const place = findOperation(document, { path, method })
    if (!place) throw refuse()
    const joined = mergeEdit(operation, updated, place.operation) as Operation
    const isOurs = sameValue(operation, place.operation, false)
    if (!isOurs && !sameValue(joined, mergeEdit(operation, place.operation, updated), false)) throw refuse()
    return withChangedOperation(document, place, fitOperation(document, joined))
  })
}
