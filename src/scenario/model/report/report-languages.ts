/** The languages in which a report of a scenario can be written, each by its own name. */
export const reportLanguages = [
  { code: 'en-US', label: 'English' },
  { code: 'zh-CN', label: '简体中文' },
  { code: 'zh-TW', label: '繁體中文' },
  { code: 'ja-JP', label: '日本語' },
  { code: 'ko-KR', label: '한국어' },
  { code: 'fr-FR', label: 'Français' },
  { code: 'de-DE', label: 'Deutsch' },
  { code: 'es-ES', label: 'Español' },
  { code: 'pt-BR', label: 'Português (Brasil)' },
  { code: 'ar-SA', label: 'العربية' },
] as const

export type ReportLanguage = (typeof reportLanguages)[number]['code']

export const isReportLanguage = (code?: string): code is ReportLanguage =>
  reportLanguages.some((language) => language.code === code)
