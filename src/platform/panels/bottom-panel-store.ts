import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'
import { textFields } from '../../ui-kit/text-fields'

export type BottomPanelTab = 'console' | 'application' | 'terminal'

/** The panel under the main area, and at most one command that waits for its terminal. */
export interface BottomPanelStore {
  isCollapsed: boolean
  activeTab: BottomPanelTab
  pendingCommand: { nonce: number; text: string; answer: (problem?: string) => void } | null
  /**
   * Whether an opened terminal takes the keys. The assistant may open it while somebody writes: what they write, and
   * their Enter, must not reach a shell.
   */
  takesFocus: boolean
  toggleCollapsed: () => void
  setCollapsed: (isCollapsed: boolean) => void
  setActiveTab: (tab: BottomPanelTab) => void
  openTab: (tab: BottomPanelTab) => void
  /** Settles once the shell has the command, or with the reason why it does not. */
  requestTerminalCommand: (text: string) => Promise<string | undefined>
  /** Clears the command unless a newer one has come. */
  consumeTerminalCommand: (nonce: number) => void
}

let lastNonce = 0

const isNobodyWriting = () => !document.activeElement?.matches(textFields)

export const useBottomPanelStore = create<BottomPanelStore>()(
  persist(
    (set, get) => ({
      isCollapsed: true,
      activeTab: 'terminal',
      pendingCommand: null,
      takesFocus: true,
      toggleCollapsed: () => set({ isCollapsed: !get().isCollapsed, takesFocus: true }),
      setCollapsed: (isCollapsed) => set({ isCollapsed, takesFocus: true }),
      setActiveTab: (activeTab) => set({ activeTab, takesFocus: true }),
      openTab: (activeTab) => set({ isCollapsed: false, activeTab, takesFocus: isNobodyWriting() }),
      requestTerminalCommand(text) {
        get().openTab('terminal')
        get().pendingCommand?.answer('Another command came before it had run.')
        return new Promise((answer) => set({ pendingCommand: { nonce: ++lastNonce, text, answer } }))
      },
      consumeTerminalCommand: (nonce) =>
        get().pendingCommand?.nonce === nonce && set({ pendingCommand: null }),
    }),
    {
      name: 'korrindal.bottom-panel.v1',
      storage: createJSONStorage(() => forgivingStorage),
      partialize: ({ isCollapsed, activeTab }) => ({ isCollapsed, activeTab }),
    },
  ),
)
