export const openSettingsEvent = 'korrindal:open-settings'

/** Opens the settings dialog from any screen. */
export const openSettings = () => window.dispatchEvent(new Event(openSettingsEvent))
