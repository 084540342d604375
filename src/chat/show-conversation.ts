import { useDocumentStore } from '../documents/use-document-store'
import { goTo } from '../platform/navigation'
import { useTroubleshootStore } from '../platform/panels/troubleshoot-store'
import { useViewModeStore } from '../platform/panels/view-mode-store'
import { useConversationStore } from './history/conversation-store'

/** Brings a conversation to the front. Whoever has chosen it is about to write. */
export function showConversation(documentId: string, id: string): void {
  useConversationStore.getState().select(documentId, id)
  void useDocumentStore.getState().select(documentId)
  showColumn()
  useTroubleshootStore.setState({ awaitsMessage: true })
}

/** Makes room for the conversation of the active document. */
export function showColumn(): void {
  useTroubleshootStore.getState().setOpen(true)
  useViewModeStore.setState({ showsExplorer: false })
  goTo('/spec')
}
