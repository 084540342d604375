import { createPrivateKey } from 'node:crypto'
import { isRecord } from '../../../base/record'
import type { AuthConfig } from '../../../request/model/auth/auth-config'
import { AuthCapabilityTable } from '../../../request/model/auth/capability-table'
import { encodeComponent } from '../../../snippets/text'
import { RequestFailure } from '../../network/request-failure'

/** What a request is signed with, in the signing library's own words. */
export interface Credentials {
  type: string
  fields: Record<string, unknown>
}

/** Without one of these a kind would send the request unsigned. */
const required: Partial<Record<AuthConfig['type'], readonly string[]>> = {
  apikey: ['key'],
  digest: ['username'],
  ntlm: ['username'],
  hawk: ['authId', 'authKey'],
  aws4: ['accessKey', 'secretKey'],
  edgegrid: ['accessToken', 'clientToken', 'clientSecret'],
  oauth1: ['consumerKey'],
}

/** The record's credentials with every variable filled in; nothing for a request without any. */
export function credentialsOf(auth: AuthConfig, fill: (text: string) => string): Credentials | undefined {
  const kind = AuthCapabilityTable.find(({ type }) => type === auth.type)
  if (!kind) throw new RequestFailure(`Unknown authentication type: ${auth.type}`, 'AUTH_CONFIGURATION')
  if (kind.type === 'none') return undefined
  const { token = '', username = '', password = '', key, value = '', in: place } = auth
  const given = kind.requiresDesktop
    ? { ...kind.defaults, ...withoutEmpty(auth.parameters ?? {}) }
    : { token, username, password, key, value, in: place ?? 'header' }
  const fields: Record<string, unknown> = Object.fromEntries(
    Object.entries(given).map(([name, text]) => [name, typeof text === 'string' ? fill(text) : text]),
  )

  for (const { key: name } of kind.groups.flatMap((group) => group.fields.filter(isBoolean))) {
    fields[name] = String(fields[name]) === 'true'
  }
  if (kind.type === 'oauth2') {
    fields.accessToken ||= auth.oauth2Token?.accessToken
    if (!fields.accessToken) throw new RequestFailure('There is no access token.', 'OAUTH_TOKEN_REQUIRED')
  }
  if (kind.type === 'jwt' && fields.addTokenTo === 'queryParams') fields.addTokenTo = 'queryParam'
  if (typeof fields.privateKey === 'string') fields.privateKey = asPkcs8(fields.privateKey)
  const secret = /^RSA/.test(String(fields.signatureMethod)) ? 'privateKey' : 'consumerSecret'
  const needed = [...(required[kind.type] ?? []), ...(kind.type === 'oauth1' ? [secret] : [])]
  const missing = needed.find((name) => !String(fields[name] ?? '').trim())
  if (missing) throw new RequestFailure(`The authentication has no ${missing}.`, 'AUTH_CONFIGURATION')
  // The library writes them into the address as they are: "+" would arrive as a blank.
  const inQuery =
    kind.type === 'apikey' && fields.in === 'query'
      ? ['key', 'value']
      : kind.type === 'oauth2' && fields.addTokenTo === 'queryParams'
        ? ['accessToken']
        : []
  for (const name of inQuery) fields[name] = encodeComponent(String(fields[name]))
  return { type: kind.type === 'aws4' ? 'awsv4' : kind.type, fields }
}

/** Those of a request that a script has made: in the library's words already, each field as a pair. */
export function credentialsFromScript(auth: unknown): Credentials | undefined {
  if (!isRecord(auth) || typeof auth.type !== 'string' || auth.type === 'noauth') return undefined
  const given = auth[auth.type]
  const pairs = Array.isArray(given)
    ? given.map(({ key, value }) => [key, value])
    : Object.entries(given ?? {})
  return { type: auth.type, fields: Object.fromEntries(pairs) }
}

const isBoolean = ({ kind }: { kind?: string }) => kind === 'boolean'

/** An emptied field means the default. */
const withoutEmpty = (fields: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== ''))

/** The library reads one form of key; the tools that make keys write several. */
function asPkcs8(pem: string): string {
  try {
    return createPrivateKey(pem).export({ type: 'pkcs8', format: 'pem' }).toString()
  } catch {
    return pem // A data URL, or no key at all: the signer has the say.
  }
}
