import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import { recordAction, redoAction, undoAction } from '../../editor/action-history'
import { flushEdits } from '../../editor/pending-edits'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { updateSpecText } from '../../openapi/update-spec'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { useDocumentStore } from '../use-document-store'

/** Replaces a document's text by what `change` makes of the newest one. */
export function changeText(documentId: string, change: (text: string) => string): void {
  flushEdits()
  const document = useDocumentStore.getState().documents.find(({ id }) => id === documentId)
  if (!document) throw new Error('Create or open an API document before applying specification changes.')
  const changed = change(document.value)
  recordAction(documentId, document.value, changed)
  replaceText(documentId, changed)
}

function replaceText(documentId: string, text: string): void {
  useDocumentStore.getState().update(documentId, text)
  // The engine puts it together, 13 MB perhaps, for the first who looks into it. That must not be the next click.
  globalThis.requestIdleCallback?.(() => void text.charCodeAt(0))
}

/** Takes back what `changeText` did last, or does it again. False when something was typed since: that comes first. */
export function goBack(documentId: string, direction: 'undo' | 'redo'): boolean {
  flushEdits()
  const { documents } = useDocumentStore.getState()
  const text = documents.find(({ id }) => id === documentId)?.value ?? ''
  const other = (direction === 'undo' ? undoAction : redoAction)(documentId, text)
  if (other !== undefined) replaceText(documentId, other)
  return other !== undefined
}

/** Changes a document by its content; what stays the same in it keeps its text. */
export const changeDocument = (
  documentId: string,
  change: (document: OpenApiDocument) => OpenApiDocument,
): void => changeText(documentId, (text) => updateSpecText(text, change(parse(text))))

function parse(text: string): OpenApiDocument {
  let document: unknown
  try {
    document = parseSpecCached(text)
  } catch {
    // The editor shows where the text is wrong.
  }
  if (!isRecord(document)) throw new Error(i18n.t('spec.cannotParse'))
  return document
}

/** For edits that nobody waits for: a failure leaves the document alone and tells the user. */
export function tryToChange(
  documentId: string,
  label: string,
  change: (document: OpenApiDocument) => OpenApiDocument,
): boolean {
  try {
    changeDocument(documentId, change)
    return true
  } catch (error) {
    console.warn(`[spec] ${label} failed:`, error)
    showErrorToast(i18n.t('workspace.editFailed'), errorText(error), 'document-edit')
    return false
  }
}
