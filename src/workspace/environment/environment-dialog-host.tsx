/** Holds the place of the environment dialog. */
export function EnvironmentDialogHost() {
  return null
}
