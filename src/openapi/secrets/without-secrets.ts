import { isTelling, type KnownSecrets, knownSecrets } from '../../base/known-secrets'
import { percentDecoded } from '../json-pointer'
import { publicRows } from './inserted-rows'
import { namedValues, wordsInNames } from './named-values'
import { isOpen } from './open-value'
import { passwordElsewhere, withoutSaidPasswords } from './said-passwords'
import { withoutPlaced, wordsOfPlaces } from './secret-places'
import { asRedacted, type StandIn } from './stand-in'
import { publicTables } from './tables'
import { publicElements, publicText, publicUrl, secretFormats } from './text'

/**
 * The gate for any text on its way to somebody else's machine, such as a question to a model: prose, programs, documents
 * and answers of servers, mixed and cut anywhere. Words and declarations stay, as in "token: String" or "Password:
 * required".
 *
 * @param known values that are secret whatever they look like, wherever they stand and however they are written
 * @param standIn what stands in place of a secret
 */
export function withoutSecrets(
  text: string,
  known: KnownSecrets | Iterable<string> = [],
  standIn: StandIn = asRedacted,
): string {
  const secrets = 'without' in known ? known : knownSecrets(known)
  return withoutTold(secrets.without(text, standIn), standIn)
}

/**
 * A text without any of these gives nothing away. Reports have a million short texts, and this is one look at each in
 * place of twenty.
 */
const mayTell = new RegExp([wordsInNames, passwordElsewhere, wordsOfPlaces, '[?&]|BEGIN'].join('|'), 'i')

/** Without what names, places and forms give away. */
function withoutTold(text: string, standIn: StandIn): string {
  if (!mayTell.test(text) && text.search(secretFormats) < 0) return text
  const tabled = publicTables(publicRows(publicElements(text, standIn), standIn), standIn)
  const placed = withoutPlaced(withoutSaidPasswords(tabled, standIn), standIn)
  return publicText(publicUrl(withoutNamed(placed, standIn), undefined, standIn), standIn)
}

/** @param isSettings whether it is a file of settings */
export function withoutNamed(text: string, standIn: StandIn, isSettings = false): string {
  let open = ''
  let from = 0
  for (const { name, at, text: value } of namedValues(text, isSettings)) {
    open += text.slice(from, at) + standIn(value, name)
    from = at + value.length
  }
  return open + text.slice(from)
}

/**
 * What a text gives away as secret, to be found again where nothing tells of it: the token of an answer stands in a
 * failed check beside it. Only what can't be anything else.
 */
export function secretsIn(text: string): string[] {
  const found = new Set<string>()
  withoutTold(text, (secret) => {
    for (const value of withTheirParts(secret)) found.add(value)
    return asRedacted(secret)
  })
  return [...found]
}

/** "pineapple-trolley-moon": programs put words together so that people can type them. */
const passphrase = /^[a-z]{3,}(?:-[a-z\d]{3,}){2,}$/i

/** A word, "abc123" or "order-42" under the name of a secret may stand for many things elsewhere. */
export const isFoundElsewhere = (value: string): boolean =>
  value.length >= 8 &&
  (passphrase.test(value) ||
    (/\d/.test(value) && /[a-z]/i.test(value) && !/^[a-z]+[-_ ]\d+$/i.test(value))) &&
  isTelling(value) &&
  !isOpen(value)

/**
 * "name:password", "Bearer token", "Basic …" and the lines of cookies hold secrets that also stand alone, and one in an
 * address stands elsewhere as it is.
 */
export function withTheirParts(secret: string): string[] {
  const [, scheme = '', value = secret] = /^(basic|bearer|token) +(\S+)$/i.exec(secret) ?? []
  const cookies = [...secret.matchAll(/(?:^|; ?)[^=;\s]{1,80}=([^;\s]+)/g)].map(([, cookie]) => cookie!)
  const login = /^basic$/i.test(scheme) ? decoded(value) : value
  const parts = [secret, value, ...cookies, login.slice(login.indexOf(':') + 1)]
  return parts.flatMap((part) => [part, percentDecoded(part) ?? part]).filter(isFoundElsewhere)
}

function decoded(base64: string): string {
  try {
    return atob(base64)
  } catch {
    return ''
  }
}
