import { type KnownSecrets, knownSecrets } from '../../base/known-secrets'
import { asRedacted, type StandIn } from '../../openapi/secrets/stand-in'
import { secretsIn, withoutSecrets } from '../../openapi/secrets/without-secrets'

/**
 * The body of a request as it may leave for a model. Every text in its messages goes through here, whoever wrote it:
 * documents, logs and source code hold keys that nobody thinks of. What one text tells to be a secret is hidden in all.
 *
 * @param known values that are secret whatever they look like
 * @param isOpen whether a value that has the place of a secret is only a word, such as one of the user's document
 */
export function fitToLeave(
  body: string,
  known: Iterable<string>,
  isOpen: (value: string) => boolean = () => false,
): string {
  const own = new Set(known)
  const told: string[] = []
  const request: unknown = JSON.parse(body, (name, value) => {
    if (isSaid(name, value)) told.push(...secretsIn(value))
    return value
  })
  /** A question repeats itself, and a large document takes a while to be looked through. */
  const stoodIn = new Map<string, string>()
  const standIn: StandIn = (secret) => {
    const known = stoodIn.get(secret) ?? (!own.has(secret) && isOpen(secret) ? secret : asRedacted(secret))
    stoodIn.set(secret, known)
    return known
  }
  const secrets = knownSecrets([...own, ...told.filter((secret) => standIn(secret) !== secret)])
  return JSON.stringify(request, (name, value) =>
    isSaid(name, value)
      ? openText(value, secrets, standIn)
      : name === 'arguments'
        ? openCall(value, secrets)
        : value,
  )
}

const isSaid = (name: string, value: unknown): value is string =>
  typeof value === 'string' && (name === 'content' || name === 'text')

/** Half of a character that takes two places makes some services refuse the whole request. */
const openText = (text: string, secrets: KnownSecrets, standIn: StandIn): string =>
  withoutSecrets(text, secrets, standIn).replace(/\p{Surrogate}/gu, '\uFFFD')

/** What a model has said to a tool has to stay JSON. */
const openCall = (value: unknown, secrets: KnownSecrets): unknown =>
  typeof value === 'string' ? secrets.without(value, asRedacted) : value
