import { isDesktop, isOwnWindow } from '../platform/is-desktop'
import { showErrorToast } from '../ui-kit/app-toaster'
import { hasLocation, type LocationAnswer, openInTerminal, revealDocument } from './document-location'
import { useDocumentStore } from './use-document-store'

/** Whoever presses a button sees nothing of it but what went wrong. */
const telling = (work: (id: string) => Promise<LocationAnswer>) => async (id: string) => {
  const answer = await work(id)
  if (!answer.ok && answer.error) showErrorToast(answer.error, undefined, 'document-location')
}
const actions = { revealDocument: telling(revealDocument), openInTerminal: telling(openInTerminal) }

/** Where a document lies on the disk, and what can be done there. The folder may be on another machine than the user. */
export function useDocumentLocation() {
  // Drawn anew when a document gets its first path.
  useDocumentStore((state) => state.documents.filter(({ path }) => path).length)
  return {
    desktop: isDesktop(),
    isLocationSupported: hasLocation,
    canReveal: isOwnWindow() || !isDesktop(),
    ...actions,
  }
}
