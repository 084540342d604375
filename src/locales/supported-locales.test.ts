/*
 * Pins down which language people get: the lookup that turns any tag into a supported code, and
 * the choice between a stored setting and the languages of the system. The second replaces the
 * global `navigator` for each case, so it is restored after every test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { resolveLocale } from './resolve-locale'
import { isRtlLocale, isSupportedLocale, normalizeLocale, supportedLocales } from './supported-locales'

afterEach(() => vi.unstubAllGlobals())

test('pickers list the languages by their own names', () => {
  expect(supportedLocales.map(({ code }) => code).join(' ')).toBe(
    'id-ID de-DE en-US es-ES fr-FR it-IT pt-BR vi-VN tr-TR ru-RU ar-SA hi-IN ko-KR ja-JP zh-CN zh-TW',
  )
})

test.each([
  [undefined, 'en-US'],
  ['  ', 'en-US'],
  [' pt_br ', 'pt-BR'],
  ['EN-gb', 'en-US'],
  ['es-MX', 'es-ES'],
  ['pt-PT', 'pt-BR'],
  ['in-ID', 'id-ID'],
  ['ZH_tw', 'zh-TW'],
  ['zh-Hant', 'zh-TW'],
  ['zh-hk', 'zh-TW'],
  ['zh-SG', 'zh-CN'],
  ['zh', 'zh-CN'],
  ['nl-NL', 'en-US'],
])('%s is served by %s', (tag, code) => {
  expect(normalizeLocale(tag)).toBe(code)
})

// A stored "de" is no exact code, so the system decides, although `normalizeLocale` alone would
// make it "de-DE". Only the first system language counts: "nl-NL" gives "en-US" even with "de-DE"
// behind it.
test.each([
  ['de-DE', ['fr-FR'], 'de-DE'],
  ['', ['fr-CA', 'de-DE'], 'fr-FR'],
  ['', ['nl-NL', 'de-DE'], 'en-US'],
  ['de', ['ja-JP'], 'ja-JP'],
])('the setting "%s" on a system that prefers %s shows %s', (stored, languages, code) => {
  vi.stubGlobal('navigator', { languages, language: languages[0] })
  expect(resolveLocale(stored)).toBe(code)
})

test('codes are compared exactly', () => {
  expect(isSupportedLocale('de-de')).toBe(false)
  expect(isRtlLocale('ar-SA')).toBe(true)
  expect(isRtlLocale('ar')).toBe(false)
})
