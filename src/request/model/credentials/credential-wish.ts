import { knownSecrets } from '../../../base/known-secrets'
import { isCredentialHeader } from '../../../openapi/secrets/credential-header'
import { withoutSecrets } from '../../../openapi/secrets/without-secrets'
import {
  type CredentialHome,
  type CredentialWish,
  type ForeignSecret,
  isAtHome,
  originOf,
} from './credential-home'

/** What leaves the machine, in whatever protocol. */
export interface Leaving {
  url: string
  header: readonly { key: string; value: string }[]
  /** Of its body, what somebody has written; files stay out. */
  text?: string | undefined
}

/** So much of a text is looked at for what its names and forms give away. */
const longestLook = 2 ** 18

/**
 * The gate for credentials: what its user has to say before a request may go out as it is. Undefined where it takes none
 * to a server that nobody has chosen for it.
 */
export async function credentialWish(
  { url, header, text = '' }: Leaving,
  home: CredentialHome,
  ledBy?: CredentialWish['ledBy'],
): Promise<CredentialWish | undefined> {
  const origin = originOf(url)
  if (!origin) return undefined
  const isHome = await isAtHome(origin, home)
  const isItsOwn = (secret: ForeignSecret) => secret.origin === origin
  const foreign = home.foreign.filter((secret) => !isItsOwn(secret))
  if (isHome && foreign.length === 0) return undefined

  // What an environment keeps for its own server tells it nothing new.
  const itsOwn = knownSecrets(home.foreign.filter(isItsOwn).map(({ value }) => value))
  const unknownOf = (written: string) => itsOwn.without(written, () => '')
  const all = unknownOf([url, ...header.map(({ value }) => value), text].join('\n'))
  const used = secretsIn(all, foreign)
  const isKey = (place: string, name: string) => home.keys.includes(`${place} ${name.toLowerCase()}`)
  const carriesOwn = () =>
    header.some(
      ({ key, value }) =>
        saysMore(unknownOf(value)) && (isCredentialHeader(key, value) || isKey('header', key)),
    ) ||
    [...new URL(url).searchParams].some(([name, value]) => unknownOf(value) && isKey('query', name)) ||
    knownSecrets(home.secrets).foundIn(all).length > 0 ||
    withoutSecrets(all.slice(0, longestLook)) !== all.slice(0, longestLook)
  const strays = !isHome && (used.length > 0 || carriesOwn())
  if (!strays && used.length === 0) return undefined
  return wishFor(home, used, { ...(strays && { origin }), ...(ledBy && { ledBy }) })
}

export const wishFor = (
  { documentId, name }: CredentialHome,
  foreign: readonly ForeignSecret[],
  place: Pick<CredentialWish, 'origin' | 'ledBy'>,
): CredentialWish => ({
  documentId,
  name,
  ...place,
  foreign: foreign.map(({ id, name }) => ({ id, name })),
})

/** What whoever has sent the request reads after a no. */
export const keptAtHome = ({ name, origin, foreign }: CredentialWish): string =>
  origin
    ? `Nothing was sent: ${new URL(origin).host} gets no credentials of ${name}.`
    : `Nothing was sent: ${name} may not use ${foreign.map((secret) => secret.name).join(', ')}.`

const secretsIn = (text: string, secrets: readonly ForeignSecret[]): ForeignSecret[] =>
  knownSecrets(secrets.map(({ value }) => value)).foundIn(text).length === 0
    ? []
    : secrets.filter(({ value }) => knownSecrets([value]).foundIn(text).length > 0)

/** "Bearer" alone proves nothing. */
const saysMore = (value: string): boolean => !/^\s*(?:basic|bearer|digest|token)?\s*$/i.test(value)
