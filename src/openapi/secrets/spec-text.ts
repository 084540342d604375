import { isRecord } from '../../base/record'
import { ownMember } from '../document'
import { readSpecTree } from '../parse-spec'
import { publicPart } from './document'
import { removed } from './stand-in'
import { withoutSecrets } from './without-secrets'

/**
 * The text of a document as its author wrote it, without its secrets: also without those that only their place gives
 * away, such as the example of a parameter called "X-Api-Key".
 */
export function publicSpecText(text: string): string {
  const document = readSpecTree(text)
  return withoutSecrets(text, hiddenIn(document, publicPart(document)))
}

/** The texts that a public copy has lost whole. */
function hiddenIn(own: unknown, open: unknown): string[] {
  if (typeof own === 'string') return open === removed && own !== removed ? [own] : []
  if (Array.isArray(own)) {
    const left = Array.isArray(open) ? open : []
    // Equal items of some lists are only once in the copy.
    return left.length === own.length
      ? own.flatMap((item, index) => hiddenIn(item, left[index]))
      : own.filter((item) => typeof item === 'string' && !left.includes(item))
  }
  return isRecord(own)
    ? Object.entries(own).flatMap(([key, member]) => hiddenIn(member, ownMember(open, key)))
    : []
}
