import i18next, { type BackendModule, type ReadCallback } from 'i18next'
import { initReactI18next } from 'react-i18next'
import { defaultLocale } from './supported-locales'

const namespace = 'translation'

const groups = import.meta.glob<object>('./en/*.json', { eager: true, import: 'default' })
const english = Object.fromEntries(
  Object.entries(groups).map(([file, texts]) => [file.slice('./en/'.length, -'.json'.length), texts]),
)

/** One file per other language, fetched when that language is first used. */
const tables = import.meta.glob<object>('./tables/*.json', { import: 'default' })

export const localeBackend: BackendModule = {
  type: 'backend',
  init() {},
  read(language: string, wanted: string, callback: ReadCallback) {
    const load = wanted === namespace ? tables[`./tables/${language}.json`] : undefined
    // `false` beside an error: don't try again.
    if (!load) callback(new Error(`Unsupported locale: ${language}/${wanted}`), false)
    else
      load().then(
        (table) => callback(null, table),
        (error) => callback(error, false),
      )
  },
}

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
    interpolation: { escapeValue: false },
    returnEmptyString: false,
    react: { useSuspense: false },
  })
