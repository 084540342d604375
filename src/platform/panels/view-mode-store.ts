import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

export type PreviewViewMode = 'visual' | 'yaml'

interface ViewModeStore {
  /** How the document is shown: as documentation or as its text. */
  viewMode: PreviewViewMode
  setViewMode: (mode: PreviewViewMode) => void
  /** The operations stand beside the document, in the place of the conversation. */
  showsExplorer: boolean
}

export const useViewModeStore = create<ViewModeStore>()(
  persist(
    (set) => ({
      viewMode: 'visual',
      setViewMode: (viewMode) => set({ viewMode }),
      showsExplorer: false,
    }),
    {
      name: 'korrindal.workspace.view.v1',
      storage: createJSONStorage(() => forgivingStorage),
    },
  ),
)
