export const openEnvironmentEvent = 'korrindal:open-environment'

/** What somebody comes for. */
export interface EnvironmentErrand {
  /** An environment that has just been made. */
  newId?: string
  /** Variables that a request names and nobody has defined. */
  missing?: readonly string[]
}

/** Opens the environment dialog from any screen. */
export const openEnvironmentDialog = (detail: EnvironmentErrand = {}) =>
  window.dispatchEvent(new CustomEvent(openEnvironmentEvent, { detail }))
