import { i18n } from '../../locales/i18n'
import { supportedLocales } from '../../locales/supported-locales'
import { type ReportLanguage, reportLanguages } from '../model/report/report-languages'

/** The language of reports that somebody means by a tag, or by a name in English, in their own language or in that one. */
export function languageNamed(text: string): ReportLanguage | undefined {
  const wanted = text.trim().toLowerCase()
  return reportLanguages.find(({ code }) => namesOf(code).some((name) => name?.toLowerCase() === wanted))
    ?.code
}

function namesOf(code: ReportLanguage): (string | undefined)[] {
  const known = supportedLocales.find((locale) => locale.code === code)
  const tags = [code, code.split('-')[0]!]
  const names = ['en', i18n.language, code].map(
    (locale) => new Intl.DisplayNames(locale, { type: 'language' }),
  )
  return [
    ...tags,
    known?.label,
    known?.englishName,
    ...names.flatMap((name) => tags.map((tag) => name.of(tag))),
  ]
}
