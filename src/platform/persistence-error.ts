export const persistenceErrorEvent = 'workspace-persistence-error'

/** Tells the workspace that something of the user's could not be stored or read; it says so on the screen. */
export const reportPersistenceError = () => window.dispatchEvent(new Event(persistenceErrorEvent))
