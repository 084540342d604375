import { textOf } from '../../base/record'
import { useDocumentStore } from '../use-document-store'
import { activeDocument } from '../workspace-document'
import { getActiveSpec, onActiveSpec } from './active-spec'

/** The last title of the active document that was one. */
let title = ''
let documentId: string | null = null

/** A document without a file is called as its API, until somebody gives it a name of its own. */
function follow({ documentId: id, document } = getActiveSpec()) {
  const next = textOf(document?.info?.title).trim()
  if (id !== documentId) title = ''
  documentId = id
  if (!next || next === title) return
  const { name, path } = activeDocument(useDocumentStore.getState()) ?? {}
  if (id && title && !path && name === title) useDocumentStore.getState().rename(id, next)
  title = next
}

onActiveSpec(follow)
follow()
