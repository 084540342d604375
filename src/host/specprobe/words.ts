/*
 * Translates the test's English sentences for a report. The sayer made from the English table
 * recognises a sentence and passes on its key and values; the key leads to the sentence in the
 * chosen language, whose braces are then filled with the values.
 */
import { fillBraces } from '../../base/names-in-braces'
import arabic from '../../locales/ar-SA/judged.json'
import german from '../../locales/de-DE/judged.json'
import english from '../../locales/en/judged.json'
import spanish from '../../locales/es-ES/judged.json'
import french from '../../locales/fr-FR/judged.json'
import japanese from '../../locales/ja-JP/judged.json'
import korean from '../../locales/ko-KR/judged.json'
import { isolated, type Sentences, sayerOf } from '../../locales/our-sentences'
import portuguese from '../../locales/pt-BR/judged.json'
import simplifiedChinese from '../../locales/zh-CN/judged.json'
import traditionalChinese from '../../locales/zh-TW/judged.json'
import type { ReportLanguage } from '../../scenario/model/report/report-languages'

/**
 * The type demands a table for each language but English, so adding one to ReportLanguage without
 * its sentences doesn't compile.
 */
const tables: Record<Exclude<ReportLanguage, 'en-US'>, Sentences> = {
  'ar-SA': arabic,
  'de-DE': german,
  'es-ES': spanish,
  'fr-FR': french,
  'ja-JP': japanese,
  'ko-KR': korean,
  'pt-BR': portuguese,
  'zh-CN': simplifiedChinese,
  'zh-TW': traditionalChinese,
}

const inOtherWords = sayerOf(english)

/** Says in a language of reports what the test says in English. */
export function sayerIn(language: ReportLanguage): (text: string) => string {
  if (language === 'en-US') return (text) => text
  // A key with dots walks down the nested table: "a.b" reads a, then b within it. Each table must
  // therefore be nested like the English one.
  const textOf = (key: string) =>
    key.split('.').reduce<string | Sentences>((part, name) => (part as Sentences)[name]!, tables[language])
  return (text) =>
    inOtherWords(text, (key, values) =>
      isolated(
        fillBraces(String(textOf(key)), (name) => values[name]),
        language,
      ),
    )
}
