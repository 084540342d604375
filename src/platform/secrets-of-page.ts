import { isTelling, knownSecrets } from '../base/known-secrets'
import { asRedacted } from '../openapi/secrets/stand-in'

type Keeper = () => Iterable<string> | Promise<Iterable<string>>

const keepers = new Set<Keeper>()
const met = new Set<string>()
/** Of answers with thousands of tokens the latest are enough. */
const mostMet = 5000

/** Each store that holds secrets of the user says how to read them. */
export const keepsSecrets = (keeper: Keeper): void => void keepers.add(keeper)

/** What was typed, received or computed as a secret, and what no store keeps. */
export function rememberSecrets(values: Iterable<string>): void {
  for (const value of values) {
    if (!isTelling(value)) continue
    met.delete(value)
    met.add(value)
  }
  for (const oldest of met) {
    if (met.size <= mostMet) break
    met.delete(oldest)
  }
}

/** All that the page knows to be secret, for whatever leaves it. */
export async function secretsOfPage(): Promise<Set<string>> {
  const kept = await Promise.all([...keepers].map((keeper) => keeper()))
  return new Set([...kept.flatMap((values) => [...values]), ...met])
}

/** A text that its user hands on to somebody else. */
export const withoutSecretsOfPage = async (text: string): Promise<string> =>
  knownSecrets(await secretsOfPage()).without(text, asRedacted)
