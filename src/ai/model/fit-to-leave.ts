import { type KnownSecrets, knownSecrets } from '../../base/known-secrets'
import { asRedacted } from '../../openapi/secrets/stand-in'
import { secretsIn, withoutSecrets } from '../../openapi/secrets/without-secrets'

/**
 * The body of a request as it may leave for a model. Every text in its messages goes through here, whoever wrote it:
 * documents, logs and source code hold keys that nobody thinks of. What one text tells to be a secret is hidden in all.
 *
 * @param known values that are secret whatever they look like
 */
export function fitToLeave(body: string, known: Iterable<string>): string {
  const told: string[] = []
  const request: unknown = JSON.parse(body, (name, value) => {
    if (isSaid(name, value)) told.push(...secretsIn(value))
    return value
  })
  const secrets = knownSecrets([...known, ...told])
  return JSON.stringify(request, (name, value) =>
    isSaid(name, value) ? openText(value, secrets) : name === 'arguments' ? openCall(value, secrets) : value,
  )
}

const isSaid = (name: string, value: unknown): value is string =>
  typeof value === 'string' && (name === 'content' || name === 'text')

/** Half of a character that takes two places makes some services refuse the whole request. */
const openText = (text: string, secrets: KnownSecrets): string =>
  withoutSecrets(text, secrets).replace(/\p{Surrogate}/gu, '\uFFFD')

/** What a model has said to a tool has to stay JSON. */
const openCall = (value: unknown, secrets: KnownSecrets): unknown =>
  typeof value === 'string' ? secrets.without(value, asRedacted) : value
