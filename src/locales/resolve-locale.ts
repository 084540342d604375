import { defaultLocale, isSupportedLocale, normalizeLocale } from './supported-locales'

/** The language to show: the stored one, else the system's first preference. */
export function resolveLocale(stored: unknown): string {
  if (isSupportedLocale(stored)) return stored
  try {
    return normalizeLocale(
      globalThis.window?.desktopApi?.language ?? navigator.languages?.[0] ?? navigator.language,
    )
  } catch {
    return defaultLocale // No system language to read.
  }
}
