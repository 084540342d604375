import { lazy, type ReactNode, Suspense, useCallback, useState } from 'react'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import type { EndpointLocation } from '../../openapi/move-operation'
import type { EditedOperation } from './operation-editor'

const OperationEditor = lazy(() => import('./operation-editor'))

/** Lets the user change an HTTP operation of the active document where it is read, without its text. */
export function useOperationEditor(): { edit: (place: EndpointLocation) => void; editor: ReactNode } {
  const [edited, setEdited] = useState<EditedOperation | null>(null)
  // The same for ever: the sections of a large document would all be drawn anew with it.
  const edit = useCallback(({ path, method }: EndpointLocation) => {
    const { documentId } = getActiveSpec()
    if (documentId) setEdited({ documentId, path, method })
  }, [])
  return {
    edit,
    editor: edited && (
      <Suspense>
        <OperationEditor edited={edited} onClose={() => setEdited(null)} />
      </Suspense>
    ),
  }
}
