export const persistenceErrorEvent = 'workspace-persistence-error'

/** Tells the workspace that something of the user's could not be stored or read; it says so on the screen, with the reason. */
export const reportPersistenceError = (reason?: string) =>
  window.dispatchEvent(new CustomEvent(persistenceErrorEvent, { detail: reason }))

/** What could not be stored has been stored since. */
export const persistenceRestoredEvent = 'workspace-persistence-restored'

let isFailing = false
/** Told after each attempt to write; tells the workspace when they begin to fail, and when that is over. */
export function reportWritten(success: boolean, reason?: string): void {
  if (!success && !isFailing) reportPersistenceError(reason)
  if (success && isFailing) window.dispatchEvent(new Event(persistenceRestoredEvent))
  isFailing = !success
}
