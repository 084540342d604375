import { useDebouncedValue } from '../../platform/files/use-debounced-value'
import { type DebugSessionStore, useDebugSessionStore } from './debug-session-store'

/** A request that has been on its way for long enough to be told of. */
export interface Waiting {
  since: number
  /** Its answer has begun to come: what is in view belongs to it. */
  hasBegun: boolean
}

export function useWaiting(store: DebugSessionStore): Waiting | undefined {
  const isRunning = useDebugSessionStore(store, ({ running }) => running)
  const since = useDebugSessionStore(store, ({ startedAt }) => startedAt)
  const hasBegun = useDebugSessionStore(store, ({ state }) => state !== 'Connecting')
  // Most answers are there before anybody could read it.
  const isSlow = useDebouncedValue(isRunning, 200)
  return isRunning && isSlow ? { since, hasBegun } : undefined
}
