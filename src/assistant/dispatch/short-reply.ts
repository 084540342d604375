import { phrases, politeness, type ShortReply, toolPhrases } from './short-phrases'

/** Longer texts say more than yes or no. */
const longest = 40

const between = `(?:[\\s,.!?~¡¿，。！？、:：;；।،؟]|${politeness})`

const anyOf = (phrases: string): string => {
  const longestFirst = phrases.split('|').sort((one, other) => other.length - one.length)
  return `(?:${longestFirst.join('|')})`
}

/** Matches a text that is one of the phrases and politeness. */
const only = (phrases: string): RegExp => new RegExp(`^${between}*${anyOf(phrases)}${between}*$`, 'i')

const yes = anyOf(phrases.yes)

/** The same, also with a mere yes before or after it: "Yes, go ahead". */
const withYes = (phrases: string): RegExp =>
  new RegExp(`^${between}*(?:${yes}${between}+)*${anyOf(phrases)}(?:${between}+${yes})*${between}*$`, 'i')

const kinds = [
  ['apply all', withYes(phrases['apply all'])],
  ['reject all', only(phrases['reject all'])],
  ['yes', withYes(phrases.yes)],
  // Two may say the opposite: "Don't stop".
  ['no', only(phrases.no)],
] as const

const toolPhrase = withYes(toolPhrases)

const normalized = (text: string): string =>
  text.normalize('NFKC').toLowerCase().replace(/[‘’]/g, "'").replace(/[“”]/g, '"').replace(/\s+/g, ' ').trim()

/** What a text that is nothing but an answer says to the last proposal. */
export function readShortReply(text: string): ShortReply | undefined {
  const said = normalized(text)
  if (!said || said.length > longest) return undefined
  return kinds.find(([, phrase]) => phrase.test(said))?.[0]
}

export function isToolConfirmation(text: string): boolean {
  const said = normalized(text)
  const reply = readShortReply(text)
  return said.length <= longest && reply !== 'no' && reply !== 'reject all' && toolPhrase.test(said)
}
