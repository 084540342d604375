import { create } from 'zustand'
import { boundConsoleEntries, type ConsoleEntry } from './console-entry'

interface ConsoleStore {
  /** The oldest first. */
  entries: ConsoleEntry[]
  /** For output that comes in bursts: it is shown a moment later, all at once. */
  enqueue: (entries: ConsoleEntry | ConsoleEntry[]) => void
  clear: () => void
}

let waiting: ConsoleEntry[] = []

/** The console of the whole application: all requests print into it. */
export const useConsoleStore = create<ConsoleStore>()((set) => ({
  entries: [],
  enqueue(entries) {
    const added = [entries].flat()
    if (added.length === 0) return
    if (waiting.length === 0) {
      setTimeout(() => {
        const batch = waiting
        waiting = []
        set((state) => ({ entries: boundConsoleEntries([...state.entries, ...batch]) }))
      }, 32)
    }
    waiting = boundConsoleEntries([...waiting, ...added])
  },
  clear() {
    waiting = []
    set({ entries: [] })
  },
}))
