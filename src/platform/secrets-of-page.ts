import { isTelling, knownSecrets } from '../base/known-secrets'
import { isPlainWord } from '../base/plain-word'
import { asRedacted } from '../openapi/secrets/stand-in'

type Keeper = () => Iterable<string> | Promise<Iterable<string>>

const keepers = new Set<Keeper>()
const met = new Set<string>()
/** Of answers with thousands of tokens the latest are enough. */
const mostMet = 5000

/** Each store that holds secrets of the user says how to read them. */
export const keepsSecrets = (keeper: Keeper): void => void keepers.add(keeper)

/**
 * What was typed, received or computed as a secret, and what no store keeps. Whoever tries a request with the words that
 * its document gives as an example has typed none.
 */
export function rememberSecrets(values: Iterable<string>): void {
  for (const value of values) {
    if (!isTelling(value) || isSaidOpenly(value)) continue
    met.delete(value)
    met.add(value)
  }
  for (const oldest of met) {
    if (met.size <= mostMet) break
    met.delete(oldest)
  }
}

/** Tells whether a word is one of a document: anywhere in it, or also where it is no example. */
type Speaker = (word: string, asItsOwn: boolean) => boolean
let speaks: Speaker = () => false

/** The store of documents says which words are theirs. */
export function speaksOpenly(speaker: Speaker): void {
  speaks = speaker
}

/** Whether a value stands in the user's documents, whatever it is there. */
export const isInDocument = (value: string): boolean => speaks(value, false)

/** Whether somebody who reads the user's documents meets this value there as a word. */
export const isSaidOpenly = (value: string): boolean => isPlainWord(value) && isInDocument(value)

/** All that the page knows to be secret, for whatever leaves it. */
export const secretsOfPage = async (): Promise<Set<string>> => (await secretsAndWords()).secrets

/**
 * "available" as a password is no secret where a document says that word by itself: it tells nothing there, and would be
 * missed.
 */
export async function secretsAndWords(): Promise<{ secrets: Set<string>; words: string[] }> {
  const kept = await Promise.all([...keepers].map((keeper) => keeper()))
  const secrets = new Set([...kept.flatMap((values) => [...values]), ...met])
  const words = [...secrets].filter((value) => isTelling(value) && isPlainWord(value) && speaks(value, true))
  for (const word of words) secrets.delete(word)
  return { secrets, words }
}

/** A text that its user hands on to somebody else. */
export const withoutSecretsOfPage = async (text: string): Promise<string> =>
  knownSecrets(await secretsOfPage()).without(text, asRedacted)
