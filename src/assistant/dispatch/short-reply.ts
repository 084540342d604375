import { phrases, politeness, type ShortReply, toolPhrases } from './short-phrases'

/** Longer texts say more than yes or no. */
const longest = 40

const filler = `(?:[\\s,.!?~¡¿，。！？、:：;；।،؟]|${politeness})*`

/** Matches a text that is one of the phrases and politeness. */
function only(phrases: string): RegExp {
  const longestFirst = phrases.split('|').sort((one, other) => other.length - one.length)
  return new RegExp(`^${filler}(?:${longestFirst.join('|')})${filler}$`, 'i')
}

const kinds = (['apply all', 'reject all', 'yes', 'no'] as const).map(
  (kind) => [kind, only(phrases[kind])] as const,
)

const toolPhrase = only(toolPhrases)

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
