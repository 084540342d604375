import { isRecord, type JsonObject, recordOf, textOf } from '../../../base/record'
import type { OpenApiDocument, Operation } from '../../../openapi/document'
import { signInWays } from '../../../openapi/reading/sign-in'
import type { AuthConfig, OAuth2Config } from './auth-config'

export interface DocumentedAuth {
  /** The name of its scheme in the document. */
  scheme: string
  /** Its kind, and all that the document tells; the credentials are the user's. */
  auth: AuthConfig
}

/**
 * How an operation wants to be called: the first way that we can go. A way may ask for several credentials; beside the
 * first there is room for keys. Nothing where none is documented.
 */
export function documentedAuth(document: OpenApiDocument, operation: Operation): DocumentedAuth | undefined {
  for (const way of signInWays(document, { operation })) {
    const asked = way.flatMap(({ name, scheme, scopes }): DocumentedAuth[] => {
      const auth = authOf(scheme, scopes)
      return auth ? [{ scheme: name, auth }] : []
    })
    const isKey = ({ auth }: DocumentedAuth) => auth.type === 'apikey'
    const first = asked.find((each) => !isKey(each)) ?? asked[0]
    if (!first) continue
    const keys = asked
      .filter((each) => each !== first && isKey(each))
      .map(({ scheme, auth }) => [scheme, auth])
    return keys.length > 0 ? { ...first, auth: { ...first.auth, keys: Object.fromEntries(keys) } } : first
  }
  return undefined
}

function authOf(scheme: JsonObject, scopes: readonly string[]): AuthConfig | undefined {
  switch (scheme.type) {
    case 'apiKey':
      return scheme.in === 'header' || scheme.in === 'query' || scheme.in === 'cookie'
        ? { type: 'apikey', key: textOf(scheme.name), in: scheme.in }
        : undefined
    case 'oauth2':
      return { type: 'oauth2', oauth2: oauth2Of(scheme, scopes) }
    case 'openIdConnect':
      return { type: 'bearer' }
  }
  const method = textOf(scheme.scheme).toLowerCase()
  return method === 'bearer' || method === 'basic' || method === 'digest' ? { type: method } : undefined
}

const grants = [
  ['authorizationCode', 'pkce'],
  ['clientCredentials', 'client_credentials'],
  ['password', 'password'],
  ['implicit', 'implicit'],
] as const

function oauth2Of(scheme: JsonObject, scopes: readonly string[]): OAuth2Config {
  const flows = recordOf(scheme.flows)
  const [name, grantType] = grants.find(([name]) => isRecord(flows[name])) ?? []
  const flow = name && flows[name]
  if (!isRecord(flow)) return {}
  return {
    grantType,
    authUrl: textOf(flow.authorizationUrl),
    tokenUrl: textOf(flow.tokenUrl),
    refreshUrl: textOf(flow.refreshUrl),
    scope: scopes.join(' '),
  }
}

/** Whether what only the user knows is still missing. */
export function lacksCredentials({ type, parameters, ...auth }: AuthConfig): boolean {
  switch (type) {
    case 'bearer':
      return !auth.token
    case 'basic':
      return !auth.password && !auth.username
    case 'apikey':
      return !auth.value
    case 'digest':
      return !parameters?.password
    case 'oauth2':
      return !(parameters?.accessToken ?? auth.oauth2Token?.accessToken)
    default:
      return false
  }
}

/** Whether that holds for the sign-in or for one of the keys beside it. */
export const lacksAnyCredential = (auth: AuthConfig): boolean =>
  lacksCredentials(auth) || Object.values(auth.keys ?? {}).some(lacksCredentials)

/** A sign-in that only the document asks for, and nobody has filled in, is none: many servers do without. */
export const filledAuth = (auth: AuthConfig): AuthConfig =>
  auth.scheme !== undefined && lacksCredentials(auth)
    ? { type: 'none', ...(auth.keys && { keys: auth.keys }) }
    : auth

/** What to send. Whoever was signed in before a restart should hear what is missing now. */
export const sentAuth = (auth: AuthConfig): AuthConfig => (auth.forgotten?.length ? auth : filledAuth(auth))
