import english from './en/said.json'
import { i18n } from './i18n'
import { defaultLocale, isRtlLocale } from './supported-locales'

/** A longer text comes from elsewhere. */
const longestText = 5_000

const type = '(?:string|number|integer|boolean|array|object|null)'
const types = `(?:an? )?(?<$>${type}(?:(?:,| or )${type})*)`

/** What some values look like; any other is whatever stands on its line. */
const forms: Record<string, string> = {
  type: types,
  found: types,
  count: String.raw`(?<$>\d+)`,
  number: String.raw`(?<$>-?[\d.e+-]+)`,
  limit: String.raw`(?<$>[<>=]+ -?[\d.e+-]+)`,
  method: '(?<$>[A-Z]+)',
  path: String.raw`(?<$>\S+)`,
  reference: String.raw`(?<$>\S+)`,
  sign: '(?<$>.)',
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)

function sentence(key: string, text: string) {
  const isDemand = key.startsWith('schema.')
  const parts = text.split(/\{\{(\w+)\}\}/)
  const words = parts.filter((_, at) => at % 2 === 0)
  const pattern = parts
    .map((part, at) => (at % 2 ? (forms[part] ?? '(?<$>.{1,500}?)').replace('$', part) : escaped(part)))
    .join('')
  // A value without a form has no end but that of its line.
  const isOpen = words.at(-1) === '' && !forms[parts.at(-2)!]
  const end = isOpen ? String.raw`(?=\n|$)` : String.raw`(?=[\s:;,)]|$)`
  return {
    key: `said.${key}`,
    /** Its longest words, which tell quickly where it can't be. */
    mark: words.reduce((longest, each) => (each.length > longest.length ? each : longest)).toLowerCase(),
    // What a schema demands follows the name of what breaks it, or is a sentence of its own.
    pattern: isDemand
      ? new RegExp(String.raw`(?:(?<subject>\S+) )?${pattern}\.?${end}`, 'iy')
      : new RegExp(pattern + end, 'y'),
  }
}

const { schema, ...others } = english
const sentences = [
  ...Object.entries(others).map(([key, text]) => sentence(key, text)),
  ...Object.entries(schema).map(([key, text]) => sentence(`schema.${key}`, text)),
].sort((a, b) => b.mark.length - a.mark.length)

const toNextSentence = /[\s:;,)✓✕○?—]+|[\s\S]*?(?:[.!?:;—]\s+|\n|$)/y

/** Words of the chosen language keep their direction among technical ones. */
export const isolated = (words: string, language = i18n.language): string =>
  isRtlLocale(language) ? `\u2067${words}\u2069` : words

/**
 * A text in the chosen language, or in another that is loaded, as far as it holds sentences of our own that come in English: those of the host and of
 * the checks, which logs and coding agents read, too. What a server or a library says stays as it is.
 */
export function said(text: string, language = i18n.language): string {
  if (language === defaultLocale || text.length > longestText) return text
  const lower = text.toLowerCase()
  const likely = sentences.filter(({ mark }) => lower.includes(mark))
  if (likely.length === 0) return text
  let result = ''
  for (let at = 0; at < text.length; ) {
    const [piece, end] = translated(text, at, likely, language) ?? untilNext(text, at)
    result += piece
    at = end
  }
  // The full stop of Chinese and Japanese brings its own space.
  return result.replace(/(?<=。) (?=\S)/g, '')
}

function translated(
  text: string,
  at: number,
  likely: typeof sentences,
  language: string,
): [piece: string, end: number] | undefined {
  for (const { key, pattern } of likely) {
    pattern.lastIndex = at
    const found = pattern.exec(text)
    if (!found) continue
    const { subject, ...values } = found.groups ?? {}
    const saidValues = Object.fromEntries(
      Object.entries(values).map(([name, value]) => [name, said(value, language)]),
    )
    const words = isolated(i18n.t(key, { ...saidValues, lng: language }), language)
    return [subject ? `${subject}: ${words}` : words, pattern.lastIndex]
  }
  return undefined
}

function untilNext(text: string, at: number): [piece: string, end: number] {
  toNextSentence.lastIndex = at
  const [piece] = toNextSentence.exec(text)!
  return [piece, at + piece.length]
}
