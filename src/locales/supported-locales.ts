export interface SupportedLocale {
  /** Language and region; the only form in which a language is stored, passed and compared. */
  code: string
  label: string
  englishName: string
  beta: boolean
  rtl: boolean
}

export const defaultLocale = 'en-US'

/** In the order in which every picker shows them: that of their labels. */
export const supportedLocales: readonly SupportedLocale[] = [
  locale('id-ID', 'Bahasa Indonesia', 'Indonesian', { beta: true }),
  locale('de-DE', 'Deutsch', 'German'),
  locale('en-US', 'English (US)', 'English (United States)'),
  locale('es-ES', 'Español', 'Spanish'),
  locale('fr-FR', 'Français', 'French'),
  locale('it-IT', 'Italiano', 'Italian', { beta: true }),
  locale('pt-BR', 'Português (Brasil)', 'Portuguese (Brazil)'),
  locale('vi-VN', 'Tiếng Việt', 'Vietnamese', { beta: true }),
  locale('tr-TR', 'Türkçe', 'Turkish', { beta: true }),
  locale('ru-RU', 'Русский', 'Russian', { beta: true }),
  locale('ar-SA', 'العربية', 'Arabic', { beta: true, rtl: true }),
  locale('hi-IN', 'हिन्दी', 'Hindi', { beta: true }),
  locale('ko-KR', '한국어', 'Korean'),
  locale('ja-JP', '日本語', 'Japanese'),
  locale('zh-CN', '简体中文', 'Chinese (Simplified)'),
  locale('zh-TW', '繁體中文', 'Chinese (Traditional)'),
]

function locale(code: string, label: string, englishName: string, marks: { beta?: true; rtl?: true } = {}) {
  return { code, label, englishName, beta: marks.beta ?? false, rtl: marks.rtl ?? false }
}

const codes = new Map(supportedLocales.map(({ code }) => [code.toLowerCase(), code]))

/** Language tags whose region doesn't matter. `in` is the old tag of Indonesian. */
const codeOfLanguage = new Map([
  ...supportedLocales.map(({ code }) => [code.slice(0, 2), code] as const),
  ['in', 'id-ID'] as const,
])

export const isSupportedLocale = (value: unknown): value is string =>
  supportedLocales.some(({ code }) => code === value)

export const isRtlLocale = (code: string) =>
  supportedLocales.some((known) => known.code === code && known.rtl)

/** The supported code nearest to any language tag. */
export function normalizeLocale(value: unknown): string {
  const tag = String(value || '')
    .trim()
    .replaceAll('_', '-')
    .toLowerCase()
  const exact = codes.get(tag)
  if (exact) return exact
  if (tag.startsWith('zh')) return /tw|hk|mo|hant|traditional/.test(tag) ? 'zh-TW' : 'zh-CN'
  return codeOfLanguage.get(tag.split('-')[0]!) ?? defaultLocale
}
