import { i18n } from '../locales/i18n'
import { resolveLocale } from '../locales/resolve-locale'
import { normalizeLocale, supportedLocales } from '../locales/supported-locales'

/** Only in Chinese does the region decide how a text is written. */
const shortCode = (locale: string): string => (locale === 'zh-TW' ? locale : locale.split('-')[0]!)

/** The languages in which the assistant answers; "auto" follows the interface. */
export const replyLanguageOptions: readonly { value: string; label: string }[] = [
  { value: 'auto', label: 'Auto' },
  ...supportedLocales.map(({ code, label }) => ({ value: shortCode(code), label })),
]

export const normalizeReplyLanguage = (value: unknown): string =>
  replyLanguageOptions.find((option) => option.value === value)?.value ?? 'auto'

/** The language that a choice stands for now, never "auto". */
export function resolveReplyLanguage(choice?: string): string {
  const chosen = normalizeReplyLanguage(choice)
  if (chosen !== 'auto') return chosen
  return shortCode(i18n.language ? normalizeLocale(i18n.language) : resolveLocale(undefined))
}

/** The same as the code of a language of the interface. */
export const resolveReplyLocale = (choice?: string): string => normalizeLocale(resolveReplyLanguage(choice))
