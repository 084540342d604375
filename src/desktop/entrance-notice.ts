/*
 * Builds, as one string, the HTML page that a browser gets while it may not enter. The first
 * language tag picks a table of texts and the reason picks the sentence in it; some reasons get a
 * second sentence about a new link. Markers in the chosen text then become a link to the root
 * address.
 */
import arabic from '../locales/ar-SA/entrance.json'
import german from '../locales/de-DE/entrance.json'
import english from '../locales/en/entrance.json'
import spanish from '../locales/es-ES/entrance.json'
import french from '../locales/fr-FR/entrance.json'
import hindi from '../locales/hi-IN/entrance.json'
import indonesian from '../locales/id-ID/entrance.json'
import italian from '../locales/it-IT/entrance.json'
import japanese from '../locales/ja-JP/entrance.json'
import korean from '../locales/ko-KR/entrance.json'
import portuguese from '../locales/pt-BR/entrance.json'
import russian from '../locales/ru-RU/entrance.json'
import { isRtlLocale, normalizeLocale } from '../locales/supported-locales'
import turkish from '../locales/tr-TR/entrance.json'
import vietnamese from '../locales/vi-VN/entrance.json'
import simplifiedChinese from '../locales/zh-CN/entrance.json'
import traditionalChinese from '../locales/zh-TW/entrance.json'

/**
 * The keys have to be what normalizeLocale answers, since the lookup has no fallback.
 */
const tables: Record<string, typeof english> = {
  'ar-SA': arabic,
  'de-DE': german,
  'en-US': english,
  'es-ES': spanish,
  'fr-FR': french,
  'hi-IN': hindi,
  'id-ID': indonesian,
  'it-IT': italian,
  'ja-JP': japanese,
  'ko-KR': korean,
  'pt-BR': portuguese,
  'ru-RU': russian,
  'tr-TR': turkish,
  'vi-VN': vietnamese,
  'zh-CN': simplifiedChinese,
  'zh-TW': traditionalChinese,
}

/**
 * What stands in place of the page, which has no texts yet, while it may not open.
 *
 * @param languages a tag, or several as a browser names them, the preferred one first
 */
export function entranceNotice(reason: Exclude<keyof typeof english, 'newLink'>, languages = ''): string {
  // Only the first tag counts: 'de-AT,de;q=0.9' gives 'de-AT', which leads to the German table.
  const language = normalizeLocale(languages.split(/[,;]/)[0])
  const texts = tables[language]!
  // These three do without the sentence about a new link: two offer a way back to the page, the
  // third sends the user to another machine.
  const needsLink = !['lockedStore', 'damagedKey', 'otherName'].includes(reason)
  const text = needsLink ? `${texts[reason]} ${texts.newLink}` : texts[reason]
  // Each replace swaps just the first match, so a text can hold one link.
  return `<!doctype html>
<html lang="${language}" dir="${isRtlLocale(language) ? 'rtl' : 'ltr'}">
<title>Korrindal</title>
<meta name="color-scheme" content="light dark">
<meta name="viewport" content="width=device-width">
<style>body { display: grid; place-content: center; min-height: 90vh; font: 15px system-ui }</style>
<p>${text.replace('<again>', '<a href="/">').replace('</again>', '</a>')}`
}
