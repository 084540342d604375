import { lazy, type ReactNode, Suspense, useCallback, useState } from 'react'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import type { EndpointLocation } from '../../openapi/move-operation'
import { saveOperation } from '../save-operation'
import { useDebugSession } from '../session/use-debug-session'

const UpdateSpecDialog = lazy(() => import('./update-spec-dialog'))

interface Edited extends EndpointLocation {
  documentId: string
}

/** Lets the user change an HTTP operation of the active document where it is read, without its text. */
export function useOperationEditor(): { edit: (place: EndpointLocation) => void; editor: ReactNode } {
  const [edited, setEdited] = useState<Edited | null>(null)
  // The same for ever: the sections of a large document would all be drawn anew with it.
  const edit = useCallback(({ path, method }: EndpointLocation) => {
    const { documentId } = getActiveSpec()
    if (documentId) setEdited({ documentId, path, method })
  }, [])
  return { edit, editor: edited && <OperationEditor edited={edited} onClose={() => setEdited(null)} /> }
}

function OperationEditor({ edited, onClose }: { edited: Edited; onClose: () => void }) {
  const session = useDebugSession(edited)
  if (!session) return null
  return (
    <Suspense>
      <UpdateSpecDialog
        session={session}
        source={edited}
        onSave={(operation, to) => saveOperation(edited.documentId, edited, operation, to)}
        onClose={onClose}
      />
    </Suspense>
  )
}
