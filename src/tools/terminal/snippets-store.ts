/*
 * Keeps the list of commands in a store that writes it to storage under one key after a change.
 */
import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

interface TerminalSnippetsStore {
  /** Each once, in the order in which they came. */
  snippets: string[]
  addSnippet: (text: string) => void
  removeSnippet: (text: string) => void
}

/** Commands that the user keeps at hand. */
export const useTerminalSnippetsStore = create<TerminalSnippetsStore>()(
  persist(
    (set, get) => ({
      snippets: ['whoami', 'pwd', 'ls -la', 'npm run dev'],
      addSnippet: (text) => {
        // Trimmed before the comparison, so " pwd " counts as the listed "pwd" and changes
        // nothing. The list uses each command as its React key, so a duplicate would break that.
        const command = text.trim()
        if (command && !get().snippets.includes(command)) set({ snippets: [...get().snippets, command] })
      },
      removeSnippet: (text) => set({ snippets: get().snippets.filter((command) => command !== text) }),
    }),
    {
      name: 'korrindal.terminal.snippets.v1',
      storage: createJSONStorage(() => forgivingStorage),
      // The actions are functions, which JSON can't hold; they come from the initializer each
      // time.
      partialize: ({ snippets }) => ({ snippets }),
    },
  ),
)
