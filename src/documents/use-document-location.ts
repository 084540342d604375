import { isDesktop, isOwnWindow } from '../platform/is-desktop'
import { hasLocation, openInTerminal, revealDocument } from './document-location'
import { useDocumentStore } from './use-document-store'

/** Where a document lies on the disk, and what can be done there. The folder may be on another machine than the user. */
export function useDocumentLocation() {
  // Drawn anew when a document gets its first path.
  useDocumentStore((state) => state.documents.filter(({ path }) => path).length)
  return {
    desktop: isDesktop(),
    isLocationSupported: hasLocation,
    canReveal: isOwnWindow() || !isDesktop(),
    revealDocument,
    openInTerminal,
  }
}
