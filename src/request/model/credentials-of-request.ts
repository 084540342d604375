import { readAuth } from '../../openapi/import/postman/read-auth'
import { readCredentials } from '../../openapi/import/read-credentials'
import type { SourceAuth, SourceField } from '../../openapi/import/source-api'
import { isApiKey } from '../../openapi/secrets/credentials'
import { userOf, withoutUser } from './address-user'
import type { AuthConfig, OAuth2Config } from './auth/auth-config'
import { parameterKeys, type SavedDebugRequest } from './saved-debug-request'
import { queryOf } from './sending/query-rows'
import { valueText } from './value-text'

/**
 * What a request sends beside its body, as a document tells it: what anybody may set, and how its sender signs in. What
 * every client sends of itself is neither.
 */
export function readSentFields(
  { url, parameters, values }: Pick<SavedDebugRequest, 'url' | 'parameters' | 'values'>,
  auth: AuthConfig = { type: 'none' },
): ReturnType<typeof readCredentials> {
  const keys = parameterKeys(parameters)
  const rows = (place: string): SourceField[] =>
    parameters.flatMap(({ in: location, name = '' }, index) => {
      const { value, enabled = true } = values[keys[index]!] ?? {}
      return location === place && name ? [{ name, value: valueText(value), disabled: !enabled }] : []
    })
  const typed = [...queryOf(url)].flatMap(([name, value]) =>
    rows('query').some((row) => row.name === name)
      ? []
      : [value].flat().map((each) => ({ name, value: each })),
  )
  // That is what goes out where the address has a user as well.
  const isSignedIn = auth.type !== 'none' || rows('header').some(({ name }) => /^authorization$/i.test(name))
  const cookies = rows('cookie').map(({ name, value }) => `${name}=${value}`)
  return readCredentials(
    {
      method: '',
      url,
      responses: [],
      auth: schemeOf(auth),
      query: [...rows('query'), ...typed],
      headers: [
        ...rows('header'),
        ...(cookies.length > 0 ? [{ name: 'Cookie', value: cookies.join(';') }] : []),
      ],
    },
    { path: '', pathValues: [], hasUser: !isSignedIn && userOf(url) !== undefined },
  )
}

/** Whether the request signs in with what somebody has typed into its address, its headers or its cookies. */
export function carriesCredentials({
  url,
  parameters,
  values,
}: Pick<SavedDebugRequest, 'url' | 'parameters' | 'values'>): boolean {
  const keys = parameterKeys(parameters)
  const filled = parameters.filter((_, place) => valueText(values[keys[place]!]?.value) !== '')
  return readSentFields({ url, parameters: filled, values }).proofs.length > 0
}

/** The address without what signs in: a document says that in a place of its own. */
export const addressWithoutSignIn = (url: string): string =>
  withoutUser(url).replace(/\?([^#]*)/, (_, query: string) => {
    const left = query.split('&').filter((pair) => {
      const [name = '', value = ''] = pair.split('=')
      return !isApiKey(name, value)
    })
    return left.length > 0 ? `?${left.join('&')}` : ''
  })

const grants: Record<NonNullable<OAuth2Config['grantType']>, string> = {
  authorization_code: 'authorization_code',
  pkce: 'authorization_code_with_pkce',
  implicit: 'implicit',
  password: 'password_credentials',
  client_credentials: 'client_credentials',
}

/** How the request was told to sign in, as a document describes it. */
function schemeOf({ type, key, in: place, parameters, oauth2 = {} }: AuthConfig): SourceAuth | null {
  if (type === 'none') return null
  const { grantType = 'authorization_code', authUrl, tokenUrl, scope } = oauth2
  const fields = {
    ...parameters,
    key,
    in: place,
    grant_type: grants[grantType],
    authUrl,
    accessTokenUrl: tokenUrl,
    scope,
  }
  const kind = type === 'aws4' ? 'awsv4' : type
  return readAuth({ type: kind, [kind]: fields }, new Map()) ?? null
}
