import { useSyncExternalStore } from 'react'

let count = 0
let generation = 0
const listeners = new Set<() => void>()
let stop: (() => void) | undefined

/** Counts the running mock servers while anybody wants to know. */
function subscribe(listener: () => void) {
  listeners.add(listener)
  stop ??= watch()
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    stop?.()
    stop = undefined
  }
}

function watch() {
  const refresh = async () => {
    const mine = ++generation
    const answer = await window.mockApi?.list().catch(() => null)
    // A failed listing leaves the last count standing; an overtaken one is no news.
    if (mine !== generation || answer === null) return
    const mocks: unknown = answer?.mocks
    count = Array.isArray(mocks) ? mocks.length : 0
    for (const listener of listeners) listener()
  }
  void refresh()
  const unsubscribe = window.mockApi?.onChanged(() => void refresh())
  window.addEventListener('focus', refresh)
  return () => {
    generation++
    window.removeEventListener('focus', refresh)
    unsubscribe?.()
  }
}

export const useRunningMockCount = () => useSyncExternalStore(subscribe, () => count)
