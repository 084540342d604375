import { isTelling, type KnownSecrets, knownSecrets } from '../../base/known-secrets'
import { publicRows } from './inserted-rows'
import { namedValues } from './named-values'
import { isOpen } from './open-value'
import { secretPlaces } from './secret-places'
import { asRedacted, type StandIn } from './stand-in'
import { publicElements, publicText, publicUrl } from './text'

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

/** Without what names, places and forms give away. */
function withoutTold(text: string, standIn: StandIn): string {
  const hide = (all: string, before: string) => {
    const secret = all.slice(before.length)
    return isOpen(secret.trim()) ? all : before + standIn(secret)
  }
  const placed = secretPlaces.reduce(
    (left, place) => left.replace(place, hide),
    publicRows(publicElements(text, standIn), standIn),
  )
  return publicText(publicUrl(withoutNamed(placed, standIn), undefined, standIn), standIn)
}

function withoutNamed(text: string, standIn: StandIn): string {
  let open = ''
  let from = 0
  for (const { at, text: value } of namedValues(text)) {
    open += text.slice(from, at) + standIn(value)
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
    for (const value of [secret, ...partsOf(secret)]) if (isTelling(value) && isMixed(value)) found.add(value)
    return asRedacted(secret)
  })
  return [...found]
}

/** A word under the name of a secret may stand for many things elsewhere. */
const isMixed = (value: string): boolean => value.length >= 6 && /\d/.test(value) && /[a-z]/i.test(value)

/** "name:password" and "Bearer token" hold the secret, which also stands alone. */
function partsOf(secret: string): string[] {
  const part = /^(?:(?:basic|bearer|token) +|[^:\s]{1,80}:)(\S+)$/i.exec(secret)?.[1]
  return part ? [part] : []
}
