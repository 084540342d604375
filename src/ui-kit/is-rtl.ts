import { isRtlLocale } from '../locales/supported-locales'

// For the library of our controls, under its own names (vite.config.ts).
export const isRTL = isRtlLocale
export const getLocaleDir = (locale: string) => (isRtlLocale(locale) ? 'rtl' : 'ltr')
