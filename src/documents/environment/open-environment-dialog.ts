export const openEnvironmentEvent = 'korrindal:open-environment'

/** Opens the environment dialog from any screen. */
export const openEnvironmentDialog = () => window.dispatchEvent(new Event(openEnvironmentEvent))
