import { type RunPhrases, runPhrases } from './run-phrases'
import { type NamedServer, serverWords } from './server-kinds'

/** How a test is to run, as far as somebody has said so. */
export interface RunSettings {
  iterations?: number
  stopOnFailure?: boolean
  /** The address of the server that is meant; null where only the user can tell which of them is. */
  server?: string | null
}

/** One wish of a message, or what limits the wish before. */
export interface RunClause {
  text: string
  /** Where it begins. */
  start: number
  /** It is understood to its last word. */
  isRead: boolean
  /** It wants the test to run, in whatever way. */
  asksToRun: boolean
  /** "Run it": what that is, only the context tells. */
  isOfIt: boolean
  /** It wants no run now. */
  holds: boolean
  /** "But keep the pet". */
  isLimit: boolean
}

type Meaning =
  | Exclude<keyof RunPhrases, 'isUnspaced' | 'numbers' | 'server' | 'at' | 'not'>
  | 'server'
  | 'elsewhere'
  | 'end'

interface Rule {
  meaning: Meaning
  pattern: RegExp
  /** Of the servers that are meant. */
  urls?: readonly string[]
}

interface Piece {
  /** Nothing where nobody knows the word. */
  rule?: Rule
  text: string
  start: number
}

/** Where two are equally long, the first counts. */
const meanings = [
  ...([
    'goOn',
    'halt',
    'hold',
    'times',
    'run',
    'start',
    'test',
    'it',
    'and',
    'but',
    'around',
    'limits',
  ] as const),
]

const languages = runPhrases.map((phrases) => {
  const words = Object.keys(phrases.numbers).sort((one, other) => other.length - one.length)
  const number = `(?:\\d+|${words.join('|')})`
  const rules = meanings.map((meaning): Rule => {
    return { meaning, pattern: patternOf(phrases, phrases[meaning].replaceAll('#', number)) }
  })
  const end: Rule = { meaning: 'end', pattern: /[.,;:!?\n，。；：！？、]+/y }
  return { phrases, number: new RegExp(number, 'u'), rules: [...rules, end] }
})
type Language = (typeof languages)[number]

function patternOf({ isUnspaced }: RunPhrases, source: string): RegExp {
  return new RegExp(`(?:${source})${isUnspaced ? '' : '(?![\\p{L}\\p{M}\\p{N}])'}`, 'yu')
}

/**
 * Takes a message apart, in the language that explains most of it. A run may be regretted: a clause counts as understood
 * only where each of its words is known.
 */
export function readRunCommand(message: string, servers: readonly NamedServer[]) {
  const words = serverWords(message, servers)
  const readings = languages.map((language) => {
    const pieces = piecesOf(message, [...language.rules, ...serverRules(language.phrases, words)])
    const clauses = clausesOf(pieces)
    return { clauses: clauses.map(readClause), settings: settingsOf(clauses, language) }
  })
  const rank = ({ clauses }: (typeof readings)[number]) =>
    (clauses.every(({ isRead }) => isRead) ? 2 : 0) + (clauses.some(({ asksToRun }) => asksToRun) ? 1 : 0)
  return readings.reduce((best, reading) => (rank(reading) > rank(best) ? reading : best))
}

/** "On staging", "not on the production server". */
function serverRules(phrases: RunPhrases, words: ReadonlyMap<string, readonly string[]>): Rule[] {
  const { at, not, server } = phrases
  return Array.from(words).flatMap(([word, urls]): Rule[] => {
    const named = `(?:(?:${server}) ?)?(?:${word})(?: ?(?:${server}))*`
    return [
      { meaning: 'server', urls, pattern: patternOf(phrases, `(?:${at}) ?${named}`) },
      { meaning: 'elsewhere', pattern: patternOf(phrases, `(?:${not}) ?(?:(?:${at}) ?)?${named}`) },
    ]
  })
}

const unknownWord = /\p{sc=Han}|[\p{L}\p{M}\p{N}]+/uy

function piecesOf(message: string, rules: readonly Rule[]): Piece[] {
  const text = message.toLowerCase()
  const pieces: Piece[] = []
  for (let start = 0; start < text.length; ) {
    const lengthOf = (pattern: RegExp) => {
      pattern.lastIndex = start
      return pattern.exec(text)?.[0].length ?? 0
    }
    let length = 0
    let rule: Rule | undefined
    for (const each of rules) {
      const its = lengthOf(each.pattern)
      if (its > length) [length, rule] = [its, each]
    }
    length ||= lengthOf(unknownWord)
    if (length > 0) pieces.push({ rule, text: text.slice(start, start + length), start })
    // Blanks and signs say nothing.
    start += length || 1
  }
  return pieces
}

/** Each with the word that leads to it. */
function clausesOf(pieces: readonly Piece[]): Piece[][] {
  const clauses: Piece[][] = [[]]
  for (const piece of pieces) {
    const { meaning } = piece.rule ?? {}
    if (meaning === 'and' || meaning === 'but' || meaning === 'end') clauses.push([])
    if (meaning !== 'end') clauses.at(-1)!.push(piece)
  }
  return clauses.filter((clause) => clause.some(({ rule }) => rule?.meaning !== 'and'))
}

function readClause(pieces: readonly Piece[]): RunClause {
  const unknown = pieces.findIndex(({ rule }) => !rule)
  const said = (unknown < 0 ? pieces : pieces.slice(0, unknown)).map(({ rule }) => rule!.meaning)
  const says = (...any: Meaning[]) => any.some((meaning) => said.includes(meaning))
  const isRead = unknown < 0 && !says('limits')
  const asksToRun =
    (says('run') && (isRead || says('test', 'it', 'limits'))) ||
    (says('start') && (says('test') || (isRead && says('it', 'server', 'times'))))
  return {
    text: pieces.map(({ text }) => text).join(' '),
    start: pieces[0]!.start,
    isRead,
    asksToRun,
    isOfIt: !says('test'),
    // "Don't run it on production" wants no run, and none elsewhere either.
    holds: says('hold') || (asksToRun && says('elsewhere')),
    isLimit: says('but') || ['limits', 'elsewhere'].includes(said[0]!),
  }
}

function settingsOf(clauses: readonly Piece[][], { phrases, number }: Language): RunSettings {
  const pieces = clauses.filter((clause) => readClause(clause).isRead).flat()
  const last = (...meanings: Meaning[]) => pieces.findLast(({ rule }) => meanings.includes(rule!.meaning))
  // A server is the one that is meant, whatever else is said.
  const places = clauses
    .flat()
    .filter(({ rule }) => rule?.meaning === 'server' || rule?.meaning === 'elsewhere')
  const meant = new Set(places.flatMap(({ rule }) => rule!.urls ?? []))
  const policy = last('goOn', 'halt')
  const counted = pieces.findLast(
    ({ rule, text }) => ['times', 'run'].includes(rule!.meaning) && number.test(text),
  )
  const [count = ''] = number.exec(counted?.text ?? '') ?? []
  const iterations = phrases.numbers[count] ?? Number(count)
  return {
    ...(iterations > 0 && { iterations }),
    ...(policy && { stopOnFailure: policy.rule!.meaning === 'halt' }),
    ...(places.length > 0 && { server: meant.size === 1 ? [...meant][0] : null }),
  }
}
