import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

export type BottomPanelTab = 'console' | 'application' | 'terminal'

/** The panel under the main area, and at most one command that waits for its terminal. */
export interface BottomPanelStore {
  isCollapsed: boolean
  activeTab: BottomPanelTab
  pendingCommand: { nonce: number; text: string } | null
  toggleCollapsed: () => void
  setCollapsed: (isCollapsed: boolean) => void
  setActiveTab: (tab: BottomPanelTab) => void
  openTab: (tab: BottomPanelTab) => void
  requestTerminalCommand: (text: string) => void
  /** Clears the command unless a newer one has come. */
  consumeTerminalCommand: (nonce: number) => void
}

let lastNonce = 0

export const useBottomPanelStore = create<BottomPanelStore>()(
  persist(
    (set, get) => ({
      isCollapsed: true,
      activeTab: 'terminal',
      pendingCommand: null,
      toggleCollapsed: () => set({ isCollapsed: !get().isCollapsed }),
      setCollapsed: (isCollapsed) => set({ isCollapsed }),
      setActiveTab: (activeTab) => set({ activeTab }),
      openTab: (activeTab) => set({ isCollapsed: false, activeTab }),
      requestTerminalCommand: (text) =>
        set({ isCollapsed: false, activeTab: 'terminal', pendingCommand: { nonce: ++lastNonce, text } }),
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
