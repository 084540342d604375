import { type KeyboardEvent as ReactKeyboardEvent, type RefObject, useEffect } from 'react'
import { flushEdits } from '../../base/held-edits'
import { historyOf } from '../../editor/document-history'
import { i18n } from '../../locales/i18n'
import { comboFromEvent } from '../../platform/shortcuts/combo'
import { appToaster } from '../../ui-kit/app-toaster'
import { hasOwnUndo, isSearch, undoWritten } from '../../ui-kit/own-undo'
import { textFields } from '../../ui-kit/text-fields'
import { useDocumentStore } from '../use-document-store'
import { goBack } from './edit-document'
import { placeOfChange } from './place-of-change'

const directions: Record<string, 'undo' | 'redo'> = {
  'mod+z': 'undo',
  'mod+shift+z': 'redo',
  'mod+y': 'redo',
}

export const undoDirection = (event: KeyboardEvent | ReactKeyboardEvent) =>
  directions[comboFromEvent(event) ?? '']

/** Who answers a question means those keys otherwise. The tools around a document ask nothing. */
const questions = '[role="dialog"]:not([aria-modal="false"]), [role="alertdialog"]'

/** In what belongs to the document, text fields included: their own undo would be one more edit of it. */
export function goBackOnKey(documentId: string, event: KeyboardEvent | ReactKeyboardEvent): void {
  const direction = undoDirection(event)
  if (!direction || event.defaultPrevented) return
  event.preventDefault()
  const before = textOf(documentId)
  const steps = goBack(documentId, direction)
  if (steps.length === 0) return
  flushEdits()
  const isText = steps.some(({ exchanges }) => exchanges.length > 0)
  // Its editor has led there.
  if (isText && historyOf(documentId).editor?.isInSight()) return
  appToaster.create({
    id: 'document-history',
    type: 'info',
    title: i18n.t(`workspace.${direction === 'undo' ? 'undone' : 'redone'}`, {
      place: isText ? placeOfChange(before, textOf(documentId)) : steps[0]!.beside?.name,
    }),
    duration: 4000,
  })
}

const textOf = (documentId: string) =>
  useDocumentStore.getState().documents.find(({ id }) => id === documentId)?.value ?? ''

/**
 * The usual keys take back what was done to a document, wherever that was.
 *
 * @param view where they count, if that lies in a dialog itself
 */
export function useUndoKeys(documentId: string | null, view?: RefObject<Element | null>) {
  useEffect(() => {
    if (documentId === null) return
    const onKeyDown = (event: KeyboardEvent) => {
      const place = event.target as Element
      const field = place.closest?.(textFields)
      const question = place.closest?.(questions)
      const isAsked = question && !question.contains(view?.current ?? null)
      const direction = undoDirection(event)
      if (!direction || event.defaultPrevented || isAsked || (field && hasOwnUndo(field))) return
      // What is still on its way into the document was done to it.
      flushEdits()
      const isElsewhere =
        (field && isSearch(field)) ||
        (direction === 'undo' && undoWritten(event, historyOf(documentId).changedAt))
      if (isElsewhere) event.preventDefault()
      else goBackOnKey(documentId, event)
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [documentId, view])
}
