/*
 * Turns the auth object of a Postman collection, folder or request into a security scheme,
 * together with the fields to sign in with. The type picks the scheme, and its settings sit under
 * a key of the same name, as a list or an object that is first brought into one shape. Known
 * variables are filled in before a setting decides anything. OAuth 2 is described by its flow
 * where the addresses are complete, and as a bearer token otherwise.
 */
import { hasBraces } from '../../../base/names-in-braces'
import { isRecord, type JsonObject } from '../../../base/record'
import { isSecretName } from '../../../base/secret-name'
import { expandVariables } from '../expand-variables'
import { apiKeyScheme, httpScheme } from '../read-credentials'
import type { SourceAuth } from '../source-api'

/** Null for "No Auth", undefined where the source leaves it to what surrounds it. */
export function readAuth(
  auth: unknown,
  variables: ReadonlyMap<string, string>,
): SourceAuth | null | undefined {
  const kind = readKind(auth, variables)
  // Null and undefined pass through as they are, because the collection reader lets undefined
  // inherit from the folder, while null replaces what the folder has.
  if (!kind || !isRecord(auth)) return kind
  const type = String(auth.type)
  // These fields keep their references to variables as written; the scheme alone is built from
  // filled-in text.
  return { ...kind, signIn: { type, fields: readFields(auth[type]) } }
}

function readKind(auth: unknown, variables: ReadonlyMap<string, string>): SourceAuth | null | undefined {
  if (!isRecord(auth) || typeof auth.type !== 'string') return undefined
  const fields = readFields(auth[auth.type])
  // Missing settings and those that are no text come out empty, so that the defaults behind ||
  // apply.
  const text = (name: string) => {
    const value = fields[name]
    return typeof value === 'string' ? expandVariables(value, variables).trim() : ''
  }
  const inQuery = (name: string) => /^query/.test(text(name))
  switch (auth.type) {
    case 'noauth':
      return null
    case 'apikey':
      return apiKeyScheme(
        keyPlaces.find((place) => place === text('in')) ?? 'header',
        text('key') || 'Authorization',
      )
    case 'oauth2':
      return readOAuth2(text) ?? httpScheme('bearer')
    case 'oauth1':
      return httpScheme('oauth')
    case 'jwt':
      return inQuery('addTokenTo')
        ? apiKeyScheme('query', text('queryParamKey') || 'token')
        : httpScheme('bearer', { bearerFormat: 'JWT' })
    case 'asap':
      return httpScheme('bearer', { bearerFormat: 'JWT' })
    case 'edgegrid':
      return httpScheme('EG1-HMAC-SHA256')
    case 'awsv4':
      return apiKeyScheme('header', 'Authorization')
    default:
      // "basic", "bearer", "digest", "hawk" and "ntlm" are the names of schemes.
      return httpScheme(auth.type)
  }
}

/** Beside headers; Postman itself knows no cookies here. */
const keyPlaces = ['query', 'cookie'] as const

/** A list of pairs in format 2.1, an object in 2.0. */
function readFields(given: unknown): JsonObject {
  if (!Array.isArray(given)) return isRecord(given) ? given : {}
  return Object.fromEntries(given.filter(isRecord).map(({ key, value }) => [String(key), value]))
}

const flows: Record<string, [flow: string, ...urls: string[]]> = {
  authorization_code: ['authorizationCode', 'authorizationUrl', 'tokenUrl'],
  authorization_code_with_pkce: ['authorizationCode', 'authorizationUrl', 'tokenUrl'],
  implicit: ['implicit', 'authorizationUrl'],
  password_credentials: ['password', 'tokenUrl'],
  client_credentials: ['clientCredentials', 'tokenUrl'],
}

/** Nothing when the addresses that a flow needs are not known. */
function readOAuth2(text: (name: string) => string): SourceAuth | undefined {
  // An empty grant type counts as authorization_code; an unknown one finds no flow, and readKind
  // falls back to bearer.
  const [flow, ...urls] = flows[text('grant_type') || 'authorization_code'] ?? []
  if (!flow) return undefined
  const known: Record<string, string> = {
    authorizationUrl: text('authUrl'),
    tokenUrl: text('accessTokenUrl'),
  }
  const addresses = urls.map((name) => [name, openAddress(known[name]!)] as const)
  // Just the addresses of the chosen flow count: client_credentials does without authUrl,
  // authorization_code needs both.
  if (addresses.some(([, url]) => !url)) return undefined
  const scopes = text('scope')
    .split(/[\s,]+/)
    .filter(Boolean)
  const named = Object.fromEntries(scopes.map((scope) => [scope, '']))
  return {
    name: 'oauth2',
    scheme: { type: 'oauth2', flows: { [flow]: { ...Object.fromEntries(addresses), scopes: named } } },
    scopes,
  }
}

function openAddress(text: string): string | undefined {
  // Braces that are left after filling in belong to a variable without a known value, so there is
  // no address to give.
  if (hasBraces(text) || !URL.canParse(text)) return undefined
  const url = new URL(text)
  url.username = ''
  url.password = ''
  // The names are copied first, since deleting while walking the live searchParams would skip
  // entries.
  for (const name of [...url.searchParams].map(([key]) => key))
    if (isSecretName(name)) url.searchParams.delete(name)
  return url.href
}
