import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

export type PreviewViewMode = 'visual' | 'yaml'

interface ViewModeStore {
  /** How the document is shown: as documentation or as its text. */
  viewMode: PreviewViewMode
  setViewMode: (mode: PreviewViewMode) => void
}

export const useViewModeStore = create<ViewModeStore>()(
  persist((set) => ({ viewMode: 'visual', setViewMode: (viewMode) => set({ viewMode }) }), {
    name: 'korrindal.workspace.view.v1',
    storage: createJSONStorage(() => forgivingStorage),
  }),
)
