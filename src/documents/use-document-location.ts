import { isDesktop } from '../platform/is-desktop'
import { useBottomPanelStore } from '../platform/panels/bottom-panel-store'
import { changeFolderCommand } from '../platform/panels/change-folder-command'
import { useDocumentStore } from './use-document-store'

const hasPath = (id: string) =>
  isDesktop() &&
  useDocumentStore.getState().documents.some((document) => document.id === id && Boolean(document.path))

async function revealDocument(id: string): Promise<boolean> {
  if (!hasPath(id)) return false
  try {
    return (await window.workspaceApi!.revealDocument(id)).success
  } catch {
    return false
  }
}

async function openInTerminal(id: string): Promise<boolean> {
  if (!hasPath(id)) return false
  try {
    const { dir } = await window.workspaceApi!.locateDocument(id)
    const command = dir ? changeFolderCommand(dir, window.desktopApi?.platform ?? '') : null
    if (!command) return false
    useBottomPanelStore.getState().requestTerminalCommand(command)
    return true
  } catch {
    return false
  }
}

/** Where a document lies on the disk; for documents without a file, and in a browser tab, both actions answer false. */
export function useDocumentLocation() {
  // Drawn anew when a document gets its first path.
  useDocumentStore((state) => state.documents.filter(({ path }) => path).length)
  return {
    desktop: isDesktop(),
    isLocationSupported: hasPath,
    revealDocument,
    openInTerminal,
  }
}
