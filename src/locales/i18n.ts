import i18next, { type BackendModule, type ReadCallback } from 'i18next'
import { initReactI18next } from 'react-i18next'
import { defaultLocale, isRtlLocale } from './supported-locales'

const namespace = 'translation'

type Texts = Record<string, object>

/** The files of a language, each named for its group of texts, as one table. */
const tableOf = (files: Texts) =>
  Object.fromEntries(Object.entries(files).map(([file, texts]) => [/([^/]+)\.json$/.exec(file)![1]!, texts]))

const english = tableOf(import.meta.glob<object>('./en/*.json', { eager: true, import: 'default' }))

/** Fetched when a language is first used. */
const languages = import.meta.glob<Texts>('./*-*/index.ts', { import: 'default' })

export const localeBackend: BackendModule = {
  type: 'backend',
  init() {},
  read(language: string, wanted: string, callback: ReadCallback) {
    const load = wanted === namespace ? languages[`./${language}/index.ts`] : undefined
    // `false` beside an error: don't try again.
    if (!load) callback(new Error(`Unsupported locale: ${language}/${wanted}`), false)
    else
      load().then(
        (files) => callback(null, tableOf(files)),
        (error) => callback(error, false),
      )
  },
}

/** What begins or ends with a sign or begins with a number, as "/pets" and "5 MB" do, would show it at the other end among Arabic words. */
export const inItsOrder = (value: string): string =>
  isRtlLocale(i18next.language) && /[a-z]/i.test(value) && /^\P{L}|[^\p{L}\p{N}]$/u.test(value)
    ? `\u200e${value}\u200e`
    : value

/**
 * The application's texts. They speak English from the first moment, so that a failure screen and a
 * component test have words without waiting; the start-up road then changes to the user's language.
 */
export const i18n = i18next
i18n
  .use(localeBackend)
  .use(initReactI18next)
  .init({
    resources: { [defaultLocale]: { [namespace]: english } },
    partialBundledLanguages: true,
    lng: defaultLocale,
    fallbackLng: defaultLocale,
    load: 'currentOnly',
    initAsync: false,
    nsSeparator: false,
    interpolation: { escape: inItsOrder },
    returnEmptyString: false,
    react: { useSuspense: false },
  })
