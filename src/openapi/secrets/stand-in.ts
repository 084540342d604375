import { inBraces, namePattern } from '../../base/names-in-braces'
import { isPlainWord } from '../../base/plain-word'

// What stands where a secret was, or will be.

export const removed = '[redacted]'

/** What stands in place of a secret, which goes by this name where somebody has given it one. */
export type StandIn = (secret: string, name?: string) => string

export const asRedacted: StandIn = () => removed

/** In source code: whoever reads it can tell that a secret is committed there, and each line keeps its number. */
export const asGivenInCode: StandIn = (secret) =>
  `[secret: ${secret.length} characters, given in the code]${secret.replace(/[^\n]+/g, '')}`

/** A request that is sent with this fails with a sentence that names what is missing. */
export const asReference = inBraces

const onlyVariables = new RegExp(`^(?:\\s*(?:(?:basic|bearer|token)\\s*)?${namePattern})+\\s*$`, 'i')

/** "Bearer {{token}}" tells no secret. */
export const holdsOnlyVariables = (value: string): boolean => onlyVariables.test(value)

/** What stands where a reader puts the secret: `<token>`, `YOUR_API_KEY`, `$API_KEY`, `sk-xxxx`, "eyJh...", "password". */
const placeholder = new RegExp(
  [
    '<[^<>]+>',
    '\\$\\{[^{}]+\\}|\\$\\w*(?:token|key|secret|pass(?:word)?)',
    '(?:[a-z]{1,9}[-_]){0,3}[*x•]{3,}(?:-\\w{1,9})?|[\\w-]{0,20}(?:\\.{3}|…)\\w{0,9}',
    'string|your[-_ ][a-z_ -]+|(?:[-_ ]?(?:your|the|access|refresh|api|auth|client|secret|token|password|key|here))+',
    '\\[(?:[a-z ]+|secret: [^\\]\\n]+)\\]|\\**redacted\\**',
  ]
    .map((form) => `^["']?(?:(?:basic|bearer|token) )?(?:${form})["']?$`)
    .join('|'),
  'i',
)

export const isPlaceholder = (value: string): boolean => placeholder.test(value)

/** Placeholders stay: they tell what belongs there. */
export const asRemoved = (_name: string, value: unknown): string =>
  typeof value === 'string' && isPlaceholder(value) ? value : removed

/** A document's own words are everybody's, also where it gives one of them as an example of a password. */
export const unlessWord: StandIn = (secret) =>
  isPlainWord(secret) || isPlaceholder(secret) ? secret : removed
