import { i18n } from '../locales/i18n'
import { resolveLocale } from '../locales/resolve-locale'
import { settingsLoaded, useAppSettingsStore } from './settings/settings-store'

/** Settles once the texts speak the user's language, or English when its table could not be loaded. */
export const i18nReady: Promise<void> = settingsLoaded.then(async () => {
  const language = resolveLocale(useAppSettingsStore.getState().settings.language)
  if (language !== i18n.language) await i18n.changeLanguage(language)
})
