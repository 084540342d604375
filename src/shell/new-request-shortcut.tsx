import { useDocumentStore } from '../documents/use-document-store'
import { useShortcut } from '../platform/shortcuts/use-shortcut'

/** Opens an empty request, from every page. */
export function NewRequestShortcut() {
  useShortcut('file.newRequest', () => {
    // The tabs come with the debugger, not with the start page.
    if (useDocumentStore.getState().ready) {
      void import('../debugger/tabs/workspace-tabs').then((tabs) => tabs.openNewRequest('http'))
    }
    return true
  })
  return null
}
