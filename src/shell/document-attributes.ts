import { useEffect, useLayoutEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { resolveLocale } from '../locales/resolve-locale'
import { isRtlLocale, normalizeLocale } from '../locales/supported-locales'
import { useAppSettingsStore } from '../platform/settings/settings-store'
import { callouts } from '../ui-kit/markdown/callouts'
import { useThemeStore } from '../ui-kit/theme/theme-store'

// What stylesheets and assistive technology read on the document's own element.

export function useThemeAttribute() {
  const { currentTheme, syncSystemTheme } = useThemeStore()
  useLayoutEffect(() => {
    document.documentElement.dataset.theme = currentTheme
  }, [currentTheme])
  useLayoutEffect(() => {
    syncSystemTheme()
    const system = matchMedia('(prefers-color-scheme: dark)')
    system.addEventListener('change', syncSystemTheme)
    return () => system.removeEventListener('change', syncSystemTheme)
  }, [syncSystemTheme])
}

/** Speaks the language of the settings, and tells the page which one it is and which way it runs. */
export function useLanguageAttributes() {
  const { i18n } = useTranslation()
  const chosen = useAppSettingsStore((state) => state.settings.language)
  // A language may be shown before it is stored, so only a new choice changes it here.
  useEffect(() => {
    const language = resolveLocale(chosen)
    if (language !== i18n.language) void i18n.changeLanguage(language)
  }, [chosen, i18n])
  useLayoutEffect(() => {
    const language = normalizeLocale(i18n.language)
    const { documentElement: page } = document
    page.lang = language
    page.dir = isRtlLocale(language) ? 'rtl' : 'ltr'
    for (const kind of callouts) {
      page.style.setProperty(`--callout-${kind}`, JSON.stringify(i18n.t(`baseUi.callout.${kind}`)))
    }
  }, [i18n, i18n.language])
}

const navigationKeys = ['Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End']

/** Whether the user finds the way by pointer or by keyboard. */
export function useFocusNavigation() {
  useEffect(() => {
    const { dataset } = document.documentElement
    const byPointer = () => {
      dataset.focusNavigation = 'pointer'
    }
    const byKeyboard = ({ key, metaKey, ctrlKey, altKey }: KeyboardEvent) => {
      if (!metaKey && !ctrlKey && !altKey && navigationKeys.includes(key))
        dataset.focusNavigation = 'keyboard'
    }
    byPointer()
    window.addEventListener('pointerdown', byPointer, { capture: true })
    window.addEventListener('keydown', byKeyboard, { capture: true })
    return () => {
      window.removeEventListener('pointerdown', byPointer, { capture: true })
      window.removeEventListener('keydown', byKeyboard, { capture: true })
      delete dataset.focusNavigation
    }
  }, [])
}
