/*
 * Holds how request and response are split, and keeps it in browser storage across visits. Both
 * the default and what is read back come from `restored`, so an unusable stored value can't reach
 * the layout.
 */
import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../ui-kit/forgiving-storage'

export interface LayoutSettings {
  /** Request and response side by side ("horizontal"), or one above the other. */
  splitterOrientation: 'horizontal' | 'vertical'
}

export interface LayoutSettingsStore {
  layoutSettings: LayoutSettings
  setSetting: <Key extends keyof LayoutSettings>(key: Key, value: LayoutSettings[Key]) => void
}

/**
 * Accepts anything, even nothing: only 'vertical' is kept, and a stored 'diagonal' or a missing
 * field gives 'horizontal'.
 */
function restored(stored: unknown): LayoutSettings {
  const orientation = (stored as Partial<LayoutSettingsStore> | undefined)?.layoutSettings
    ?.splitterOrientation
  return { splitterOrientation: orientation === 'vertical' ? 'vertical' : 'horizontal' }
}

export const useLayoutSettingsStore = create<LayoutSettingsStore>()(
  persist(
    (set) => ({
      layoutSettings: restored(undefined),
      setSetting: (key, value) =>
        set(({ layoutSettings }) => ({ layoutSettings: { ...layoutSettings, [key]: value } })),
    }),
    {
      name: 'store:setting:layoutout',
      storage: createJSONStorage(() => forgivingStorage),
      partialize: ({ layoutSettings }) => ({ layoutSettings }),
      // Takes just the checked settings from storage; the functions stay those of the current
      // store.
      merge: (stored, current) => ({ ...current, layoutSettings: restored(stored) }),
    },
  ),
)
