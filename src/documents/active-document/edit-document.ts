import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { isRecord } from '../../base/record'
import { type Direction, historyOf } from '../../editor/document-history'
import type { Beside, Step } from '../../editor/history-step'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { followAnchors } from '../../openapi/text/follow-anchors'
import { updateSpecText } from '../../openapi/update-spec'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { useDocumentStore } from '../use-document-store'

/**
 * Replaces a document's text by what `change` makes of the newest one.
 *
 * @param field where it was typed, if it was: what is typed there in a row is taken back together
 */
export function changeText(documentId: string, change: (text: string) => string, field?: string): void {
  flushEdits()
  const document = useDocumentStore.getState().documents.find(({ id }) => id === documentId)
  if (!document) throw new Error('Create or open an API document before applying specification changes.')
  const changed = change(document.value)
  if (changed === document.value) return
  // First, so that the very next key finds it to take back.
  historyOf(documentId).edit(document.value, changed, field)
  replaceText(documentId, changed)
}

function replaceText(documentId: string, text: string): void {
  useDocumentStore.getState().update(documentId, text)
  // The engine puts it together, 13 MB perhaps, for the first who looks into it. That must not be the next click.
  globalThis.requestIdleCallback?.(() => void text.charCodeAt(0))
}

/**
 * Remembers what was done beside a document's text, to be taken back in its turn.
 *
 * @param isContinued together with the latest edit of the text
 */
export function noteBeside(documentId: string, beside: Beside, isContinued = false): void {
  const history = historyOf(documentId)
  history.begin(useDocumentStore.getState().documents.find(({ id }) => id === documentId)?.value ?? '')
  history.push({ exchanges: [], isContinued, beside })
}

/** Takes back what was done last to a document, whoever did it, or does it again. Answers the steps that did it. */
export function goBack(documentId: string, direction: Direction): readonly Step[] {
  flushEdits()
  const document = useDocumentStore.getState().documents.find(({ id }) => id === documentId)
  if (!document || document.loaded === false) return []
  const history = historyOf(documentId)
  history.begin(document.value)
  const steps = history.go(direction)
  // An open editor hands out its text itself.
  if (steps.length > 0 && !history.editor) replaceText(documentId, history.text!)
  return steps
}

/** Changes a document by its content; what stays the same in it keeps its text. */
export const changeDocument = (
  documentId: string,
  change: (document: OpenApiDocument) => OpenApiDocument,
  field?: string,
): void => {
  const changed = (text: string) => {
    const document = parse(text)
    return updateSpecText(text, followAnchors(text, document, change(document)))
  }
  changeText(documentId, changed, field)
}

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
  field?: string,
): boolean {
  try {
    changeDocument(documentId, change, field)
    return true
  } catch (error) {
    console.warn(`[spec] ${label} failed:`, error)
    showErrorToast(i18n.t('workspace.editFailed'), errorText(error), 'document-edit')
    return false
  }
}
