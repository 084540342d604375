import type { AppSettings } from './app-settings'
import { applySettingsPatch, type PublicSettings, toPublicSettings } from './settings-patch'
import { useAppSettingsStore } from './settings-store'

const store = useAppSettingsStore

/** The settings for whoever sends requests or speaks for the user. */
export const settingsService = {
  /** To be read, never changed. */
  getSettings: (): AppSettings => store.getState().settings,

  getPublicSettings: (): PublicSettings => toPublicSettings(store.getState().settings),

  /** Saves a partial change; rejects with one sentence when it isn't sound or can't be saved. */
  async updateSettings(patch: unknown): Promise<AppSettings> {
    const settings = applySettingsPatch(store.getState().settings, patch)
    await store.getState().save(settings)
    return settings
  },

  pickFile: (title: string, extensions: string[]) => store.getState().pickFile(title, extensions),
}
