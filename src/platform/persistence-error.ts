export const persistenceErrorEvent = 'workspace-persistence-error'

/** Tells the workspace that something of the user's could not be stored or read; it says so on the screen. */
export const reportPersistenceError = () => window.dispatchEvent(new Event(persistenceErrorEvent))

let isFailing = false
/** Told after each attempt to write; tells the workspace once for as long as they fail. */
export function reportWritten(success: boolean): void {
  if (!success && !isFailing) reportPersistenceError()
  isFailing = !success
}
