import { supportedLocales } from '../locales/supported-locales'

/** The languages in which the assistant answers; "auto" follows the interface. */
export const replyLanguageOptions: readonly { value: string; label: string }[] = [
  { value: 'auto', label: 'Auto' },
  // Only in Chinese does the region decide how a text is written.
  ...supportedLocales.map(({ code, label }) => ({
    value: code === 'zh-TW' ? code : code.split('-')[0]!,
    label,
  })),
]

export const normalizeReplyLanguage = (value: unknown): string =>
  replyLanguageOptions.find((option) => option.value === value)?.value ?? 'auto'
