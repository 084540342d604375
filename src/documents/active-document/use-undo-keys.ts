import { useEffect } from 'react'
import { goBack } from '../../documents/active-document/edit-document'
import { comboFromEvent } from '../../platform/shortcuts/combo'

const directions: Record<string, 'undo' | 'redo'> = {
  'mod+z': 'undo',
  'mod+shift+z': 'redo',
  'mod+y': 'redo',
}

/** Who writes, or answers a question, means those keys otherwise. */
const others = 'input, textarea, [contenteditable], [role="dialog"], [role="alertdialog"]'

/** The usual keys take back what was done to a document in the explorer or in its documentation. */
export function useUndoKeys(documentId: string) {
  useEffect(() => {
    const goBackOnKey = (event: KeyboardEvent) => {
      const direction = directions[comboFromEvent(event) ?? '']
      if (!direction || event.defaultPrevented || (event.target as Element).closest?.(others)) return
      if (goBack(documentId, direction)) event.preventDefault()
    }
    window.addEventListener('keydown', goBackOnKey)
    return () => window.removeEventListener('keydown', goBackOnKey)
  }, [documentId])
}
