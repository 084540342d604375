import type { ReportLanguage } from './report-languages'
import arabic from './texts/ar-SA.json'
import german from './texts/de-DE.json'
import english from './texts/en-US.json'
import spanish from './texts/es-ES.json'
import french from './texts/fr-FR.json'
import japanese from './texts/ja-JP.json'
import korean from './texts/ko-KR.json'
import portuguese from './texts/pt-BR.json'
import simplifiedChinese from './texts/zh-CN.json'
import traditionalChinese from './texts/zh-TW.json'

/** What a report says. Words in braces are filled in when it is written. */
export type ReportTexts = Record<keyof typeof english | 'language', string>

const tables: Record<ReportLanguage, typeof english> = {
  'en-US': english,
  'zh-CN': simplifiedChinese,
  'zh-TW': traditionalChinese,
  'ja-JP': japanese,
  'ko-KR': korean,
  'fr-FR': french,
  'de-DE': german,
  'es-ES': spanish,
  'pt-BR': portuguese,
  'ar-SA': arabic,
}

export const reportTexts = (language: ReportLanguage): ReportTexts => ({ ...tables[language], language })

/** A word in braces that nobody has a value for stays. */
export const fillText = (text: string, values: Record<string, string | number>): string =>
  text.replace(/\{(\w+)\}/g, (word, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : word,
  )
