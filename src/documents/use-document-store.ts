import type { DocumentMove } from '../bridge/services/workspace'
import { i18n } from '../locales/i18n'
import { persistenceErrorEvent } from '../platform/persistence-error'
import { appToaster } from '../ui-kit/app-toaster'
import { createFrozenSelector } from '../ui-kit/keep-alive'
import { documentDrafts } from './document-storage'
import { createDocumentStore } from './document-store'

export const useDocumentStore = createDocumentStore(documentDrafts)
/** Holds still in a view that is hidden. */
export const useFrozenDocuments = createFrozenSelector(useDocumentStore)

let started: Promise<void> | undefined

/** Starts the document store once in the page's life and answers when it is ready. */
export function bootstrapWorkspace(): Promise<void> {
  if (started) return started
  const { initialize, diskChanged } = useDocumentStore.getState()
  started = initialize()
  // Here and not on a screen: files change while other screens are shown, too.
  window.workspaceApi?.onDocumentChanged?.((change) => void initialize().then(() => diskChanged(change)))
  window.workspaceApi?.onDocumentMoved?.((move) => void initialize().then(() => tellMove(move)))
  window.addEventListener(persistenceErrorEvent, (event) => {
    const { detail: reason } = event as CustomEvent<string | null>
    const text = i18n.t('workspace.persistenceFailed')
    useDocumentStore.setState({ error: reason ? `${text} ${reason}` : text, errorCode: null, lostId: null })
  })
  return started
}

/** Whoever has moved a file sees that all that belongs to it has come along. */
function tellMove(move: DocumentMove) {
  useDocumentStore.getState().moved(move)
  const { name } = useDocumentStore.getState().documents.find(({ id }) => id === move.id) ?? {}
  if (name)
    appToaster.create({ type: 'info', title: i18n.t('workspace.moved', { name }), description: move.path })
}
