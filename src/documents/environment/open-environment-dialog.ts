export const openEnvironmentEvent = 'korrindal:open-environment'

/** Opens the environment dialog from any screen. */
export const openEnvironmentDialog = () => window.dispatchEvent(new Event(openEnvironmentEvent))

/** The same for one that has just been made. */
export const openNewEnvironment = (id: string) =>
  window.dispatchEvent(new CustomEvent(openEnvironmentEvent, { detail: id }))
