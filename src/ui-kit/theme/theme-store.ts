/*
 * Holds the user's theme preference and the theme that results from it, and keeps both in storage.
 * Changes go through `choice`, which derives the theme from the preference so that the two can't
 * disagree. Nothing here listens to the system: someone has to call `syncSystemTheme` when its
 * scheme changes.
 */
import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { forgivingStorage } from '../forgiving-storage'

export type Theme = 'light' | 'dark'
export type ThemePreference = Theme | 'system'

export interface ThemeStore {
  /** The theme in force. */
  currentTheme: Theme
  preference: ThemePreference
  allTheme: Theme[]
  setTheme: (preference: ThemePreference) => void
  toggleTheme: () => void
  /** Takes over the system's colour scheme while the preference is "system". */
  syncSystemTheme: () => void
}

/**
 * Light where `matchMedia` doesn't exist.
 */
const systemTheme = (): Theme =>
  globalThis.matchMedia?.('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'

const choice = (preference: ThemePreference) => ({
  preference,
  currentTheme: preference === 'system' ? systemTheme() : preference,
})

/**
 * A record without a preference falls back to its `currentTheme`. An unknown preference doesn't:
 * "sepia" with a light theme gives "system".
 */
function restoredPreference(stored: unknown): ThemePreference {
  const { preference, currentTheme } = (stored ?? {}) as Partial<Record<keyof ThemeStore, unknown>>
  const value = preference ?? currentTheme
  return value === 'light' || value === 'dark' ? value : 'system'
}

export const useThemeStore = create<ThemeStore>()(
  persist(
    (set, get) => ({
      ...choice('system'),
      allTheme: ['light', 'dark'],
      setTheme: (preference) => set(choice(preference)),
      // Starts from the visible theme and sets a fixed preference, so it ends following the
      // system.
      toggleTheme: () => get().setTheme(get().currentTheme === 'light' ? 'dark' : 'light'),
      syncSystemTheme: () => get().preference === 'system' && set(choice('system')),
    }),
    {
      name: 'store:setting:theme',
      storage: createJSONStorage(() => forgivingStorage),
      partialize: ({ preference, currentTheme }) => ({ preference, currentTheme }),
      // The theme is derived anew, as the system's scheme may have changed since it was stored.
      merge: (stored, current) => ({ ...current, ...choice(restoredPreference(stored)) }),
    },
  ),
)
