/*
 * Keeps the user's choice of whether suggestions appear while typing, and stores it through
 * zustand's persist middleware.
 */
import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

export interface EditorPreferencesStore {
  /** Suggestions appear while the user types; asked for by key they always do. */
  yamlGhost: boolean
  setYamlGhost: (yamlGhost: boolean) => void
}

export const useEditorPreferencesStore = create<EditorPreferencesStore>()(
  persist(
    (set) => ({
      yamlGhost: true,
      setYamlGhost: (yamlGhost) => set({ yamlGhost }),
    }),
    {
      name: 'korrindal:editor-preferences',
      storage: createJSONStorage(() => forgivingStorage),
      partialize: ({ yamlGhost }) => ({ yamlGhost }),
      // Only a stored false turns suggestions off. With nothing stored, or a value of another
      // type, they stay on.
      merge: (stored, current) => ({
        ...current,
        yamlGhost: (stored as Partial<EditorPreferencesStore> | undefined)?.yamlGhost !== false,
      }),
    },
  ),
)
