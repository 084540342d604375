import { type RefObject, useEffect } from 'react'
import { comboFromEvent } from '../../platform/shortcuts/combo'
import { textFields } from '../../ui-kit/text-fields'
import { goBack } from './edit-document'

const directions: Record<string, 'undo' | 'redo'> = {
  'mod+z': 'undo',
  'mod+shift+z': 'redo',
  'mod+y': 'redo',
}

/** Who writes, or answers a question, means those keys otherwise. */
const others = `${textFields}, [role="dialog"], [role="alertdialog"]`

/**
 * The usual keys take back what was done to a document beside its editor.
 *
 * @param view where they count, if that lies in a dialog itself
 */
export function useUndoKeys(documentId: string | null, view?: RefObject<Element | null>) {
  useEffect(() => {
    if (documentId === null) return
    const goBackOnKey = (event: KeyboardEvent) => {
      const direction = directions[comboFromEvent(event) ?? '']
      const other = (event.target as Element).closest?.(others)
      if (!direction || event.defaultPrevented || (other && !other.contains(view?.current ?? null))) return
      if (goBack(documentId, direction)) event.preventDefault()
    }
    window.addEventListener('keydown', goBackOnKey)
    return () => window.removeEventListener('keydown', goBackOnKey)
  }, [documentId, view])
}
