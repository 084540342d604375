import judged from './en/judged.json'
import english from './en/said.json'
import { i18n } from './i18n'
import { isolated, sayerOf } from './our-sentences'
import { defaultLocale } from './supported-locales'

const inOtherWords = sayerOf({ said: english, judged })

/**
 * A text in the chosen language, or in another that is loaded, as far as it holds sentences of our own that come in English: those of the host and of
 * the checks, which logs and coding agents read, too. What a server or a library says stays as it is.
 */
export const said = (text: string, language = i18n.language): string =>
  language === defaultLocale
    ? text
    : inOtherWords(text, (key, values) => isolated(i18n.t(key, { ...values, lng: language }), language))
