import { tryJson } from '../base/try-json'
import { forgivingStorage } from '../ui-kit/forgiving-storage'
import { onDocumentGone } from './on-document-gone'

const views = ['open-tabs', 'open-folders', 'scripts-notice'] as const
type View = (typeof views)[number]

const keyOf = (view: View, documentId: string) => `korrindal:${view}:v1:${documentId}`

/** How a document was looked at, as it was last stored: over restarts, for as long as the document is there. */
export const readView = (view: View, documentId: string): unknown =>
  tryJson(forgivingStorage.getItem(keyOf(view, documentId)) ?? '')

export const storeView = (view: View, documentId: string, value: unknown): void =>
  forgivingStorage.setItem(keyOf(view, documentId), JSON.stringify(value))

onDocumentGone((id) => {
  for (const view of views) forgivingStorage.removeItem(keyOf(view, id))
})
