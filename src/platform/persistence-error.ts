export const persistenceErrorEvent = 'workspace-persistence-error'

/** Tells the workspace that something of the user's could not be stored or read; it says so on the screen, with the reason. */
export const reportPersistenceError = (reason?: string) =>
  window.dispatchEvent(new CustomEvent(persistenceErrorEvent, { detail: reason }))

let isFailing = false
/** Told after each attempt to write; tells the workspace once for as long as they fail. */
export function reportWritten(success: boolean, reason?: string): void {
  if (!success && !isFailing) reportPersistenceError(reason)
  isFailing = !success
}
