import { isLineDown } from './line-state'

export const persistenceErrorEvent = 'workspace-persistence-error'

/** Tells the workspace that something of the user's could not be stored or read; it says so on the screen, with the reason. */
export const reportPersistenceError = (reason?: string) =>
  window.dispatchEvent(new CustomEvent(persistenceErrorEvent, { detail: reason }))

/** What could not be stored has been stored since. */
export const persistenceRestoredEvent = 'workspace-persistence-restored'

/** Who can't write now. */
const failing = new Set<symbol>()

/**
 * For each who writes a function to call after every attempt. The workspace hears when the first begins to fail, and
 * when everything is written again.
 */
export function writeReporter(): (success: boolean, reason?: string) => void {
  const writer = Symbol()
  return (success, reason) => {
    // It waits in the browser then, and the page says that the line is down.
    if (!success && isLineDown()) return
    if (!success) {
      if (failing.size === 0) reportPersistenceError(reason)
      failing.add(writer)
    } else if (failing.delete(writer) && failing.size === 0) {
      window.dispatchEvent(new Event(persistenceRestoredEvent))
    }
  }
}
