import { isRtlLocale } from './supported-locales'

/** Sentences by name, or in groups. */
export type Sentences = { readonly [name: string]: string | Sentences }

/** The words of the sentence of that name with its values, in the reader's language. */
type Say = (key: string, values: Record<string, string>) => string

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

/** @param isDemand it follows the name of what breaks it, or is a sentence of its own */
function sentence(key: string, text: string, isDemand: boolean) {
  const parts = text.split(/\{\{(\w+)\}\}/)
  const words = parts.filter((_, at) => at % 2 === 0)
  const pattern = parts
    .map((part, at) => (at % 2 ? (forms[part] ?? '(?<$>.{1,500}?)').replace('$', part) : escaped(part)))
    .join('')
  // A value without a form has no end but that of its line.
  const isOpen = words.at(-1) === '' && !forms[parts.at(-2)!]
  const end = isOpen ? String.raw`(?=\n|$)` : String.raw`(?=[.?]?(?:[\s:;,)]|$))`
  return {
    key,
    /** Its longest words, which tell quickly where it can't be. */
    mark: words.reduce((longest, each) => (each.length > longest.length ? each : longest)).toLowerCase(),
    pattern: isDemand
      ? new RegExp(String.raw`(?:(?<subject>\S+) )?${pattern}\.?${end}`, 'iy')
      : new RegExp(pattern + end, 'y'),
  }
}

type Sentence = ReturnType<typeof sentence>

const sentencesIn = (table: Sentences, prefix: string): Sentence[] =>
  Object.entries(table).flatMap(([name, text]) =>
    typeof text === 'object'
      ? sentencesIn(text, `${prefix}${name}.`)
      : sentence(prefix + name, text, prefix.endsWith('schema.')),
  )

const toNextSentence = /[\s:;,)✓✗✕○⊘?—]+|[\s\S]*?(?:[.!?:;—]\s+|\n|$)/y

/** Words keep their direction among technical ones. */
export const isolated = (words: string, language: string): string =>
  isRtlLocale(language) ? `\u2067${words}\u2069` : words

/**
 * Says in other words what a text holds of the English sentences of a table. What a server or a library says stays as it
 * is.
 */
export function sayerOf(english: Sentences): (text: string, say: Say) => string {
  const sentences = sentencesIn(english, '').sort((a, b) => b.mark.length - a.mark.length)

  return function inOtherWords(text, say) {
    if (text.length > longestText) return text
    const lower = text.toLowerCase()
    const likely = sentences.filter(({ mark }) => lower.includes(mark))
    if (likely.length === 0) return text
    let result = ''
    for (let at = 0; at < text.length; ) {
      const found = firstAt(text, at, likely)
      if (found) {
        const { subject, ...values } = found.values
        const words = say(
          found.key,
          Object.fromEntries(Object.entries(values).map(([name, value]) => [name, inOtherWords(value, say)])),
        )
        result += subject ? `${subject}: ${words}` : words
        at = found.end
      } else {
        toNextSentence.lastIndex = at
        const [piece] = toNextSentence.exec(text)!
        result += piece
        at += piece.length
      }
    }
    // The full stop of Chinese and Japanese brings its own space.
    return result.replace(/(?<=。) (?=\S)/g, '')
  }
}

function firstAt(text: string, at: number, likely: readonly Sentence[]) {
  for (const { key, pattern } of likely) {
    pattern.lastIndex = at
    const found = pattern.exec(text)
    if (found) return { key, values: found.groups ?? {}, end: pattern.lastIndex }
  }
  return undefined
}
