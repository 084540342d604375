import { fillBraces, findBraces } from '../../../base/names-in-braces'
import { isRecord, type JsonObject, recordOf } from '../../../base/record'
import { openSignInFields } from '../../../openapi/secrets/credentials'
import { holdsOnlyVariables } from '../../../openapi/secrets/stand-in'
import type { AuthConfig } from './auth-config'

const openOAuth2Fields = [
  'grantType',
  'clientId',
  'scope',
  'username',
  'clientAuthentication',
  'useBrowser',
  'autoRefresh',
  'tokenName',
]
const endpoints = ['authUrl', 'tokenUrl', 'refreshUrl', 'callbackUrl']

/**
 * What may be written down of an authentication record: whatever is known to be no secret, and all that only names a
 * variable.
 */
export function sanitizeStoredAuth(auth: unknown): AuthConfig {
  if (!isRecord(auth)) return { type: 'none' }
  const parameters = isRecord(auth.parameters)
    ? pick(auth.parameters, openSignInFields, 'string', 'number', 'boolean')
    : {}
  const within = (name: 'others' | 'keys') => {
    const kept = Object.entries(recordOf(auth[name])).map(([key, each]) => [key, sanitizeStoredAuth(each)])
    return kept.length > 0 && { [name]: Object.fromEntries(kept) }
  }
  const kept = {
    type: (typeof auth.type === 'string' && auth.type) || 'none',
    ...(typeof auth.scheme === 'string' && { scheme: auth.scheme }),
    ...within('others'),
    ...within('keys'),
    ...(Array.isArray(auth.forgotten) && { forgotten: auth.forgotten.map(String) }),
    ...pick(auth, ['username', 'key', 'in'], 'string'),
    ...(Object.keys(parameters).length > 0 && { parameters }),
    ...(isRecord(auth.oauth2) && {
      oauth2: { ...pick(auth.oauth2, openOAuth2Fields, 'string', 'boolean'), ...openEndpoints(auth.oauth2) },
    }),
  }
  return kept as AuthConfig
}

/** The same as it is kept, which tells what has to be entered again. */
export function authToKeep(auth: AuthConfig): AuthConfig {
  const kept = sanitizeStoredAuth(auth)
  const left = enteredIn(kept)
  const gone = Object.entries(enteredIn(auth)).flatMap(([name, text]) => (text && !left[name] ? [name] : []))
  const forgotten = [...new Set([...(auth.forgotten ?? []), ...gone])]
  return forgotten.length > 0 ? { ...kept, forgotten } : kept
}

const enteredIn = ({ parameters, oauth2Token, ...auth }: AuthConfig): Record<string, unknown> => {
  const fields = { accessToken: oauth2Token?.accessToken, ...auth, ...parameters }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => typeof value === 'string'))
}

const pick = (from: JsonObject, names: string[], ...types: string[]): JsonObject =>
  Object.fromEntries(
    Object.entries(from).filter(
      ([name, value]) =>
        (names.includes(name) && types.includes(typeof value)) ||
        (typeof value === 'string' && holdsOnlyVariables(value)),
    ),
  )

function openEndpoints(oauth2: JsonObject): JsonObject {
  const open: JsonObject = {}
  for (const name of endpoints) {
    const text = oauth2[name]
    if (typeof text !== 'string') continue
    if (findBraces(text)[0]?.from === 0 && !/[?#@]/.test(fillBraces(text, () => ''))) open[name] = text
    if (!URL.canParse(text)) continue
    const url = new URL(text)
    if (url.protocol !== 'http:' && url.protocol !== 'https:') continue
    url.username = url.password = url.search = url.hash = ''
    open[name] = url.href
  }
  return open
}
