import { create } from 'zustand'
import { isLineDown } from './line-state'

export const persistenceErrorEvent = 'workspace-persistence-error'

/** Tells the workspace that something of the user's could not be stored or read; it says so on the screen, with the reason. */
export const reportPersistenceError = (reason?: string) =>
  window.dispatchEvent(new CustomEvent(persistenceErrorEvent, { detail: reason }))

/** Who can't write now, and why. */
const useFailures = create<{ byWriter: ReadonlyMap<symbol, string> }>(() => ({ byWriter: new Map() }))

/** Why something of the user's is not on the disk, for as long as that is so. Empty where nobody knows the reason. */
export const useWriteFailure = (): string | undefined =>
  useFailures(({ byWriter }) => [...byWriter.values()][0])

/** For each who writes a function to call after every attempt, and when there is nothing left to write. */
export function writeReporter(): (success: boolean, reason?: string) => void {
  const writer = Symbol()
  return (success, reason = '') => {
    // It waits in the browser then, and the page says that the line is down.
    if (!success && isLineDown()) return
    const { byWriter } = useFailures.getState()
    if (byWriter.get(writer) === (success ? undefined : reason)) return
    const next = new Map(byWriter)
    if (success) next.delete(writer)
    else next.set(writer, reason)
    useFailures.setState({ byWriter: next })
  }
}
