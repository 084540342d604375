/** Errors that no script has caught go to the libraries, which know whose they are. */
type Listener = (error: unknown) => void
const listeners: Listener[] = []
export const onUncaught = (listener: Listener): void => void listeners.push(listener)

export function report(error: unknown): void {
  for (const listener of listeners) listener(error)
}
