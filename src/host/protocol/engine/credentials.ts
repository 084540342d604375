import { createPrivateKey } from 'node:crypto'
import { errorText } from '../../../base/error-text'
import { isRecord } from '../../../base/record'
import type { AuthConfig } from '../../../request/model/auth/auth-config'
import { AuthCapabilityTable } from '../../../request/model/auth/capability-table'
import { missingField } from '../../../request/model/auth/missing-field'
import { encodeComponent } from '../../../snippets/text'
import { RequestFailure } from '../../network/request-failure'
import { signedToken } from './json-web-token'

/** What a request is signed with, in the signing library's own words. */
export interface Credentials {
  type: string
  fields: Record<string, unknown>
}

/** Fills variables into the fields. In JSON, such as the claims of a token, a value keeps its marks. */
export interface AuthFilling {
  text: (text: string) => string
  json: (json: string) => string
}

const jsonFields: readonly string[] = ['payload', 'header', 'claims']

/** The record's credentials with every variable filled in; nothing for a request without any. */
export async function credentialsOf(
  auth: AuthConfig,
  fill: AuthFilling,
  isAsItIs = false,
): Promise<Credentials | undefined> {
  const kind = AuthCapabilityTable.find(({ type }) => type === auth.type)
  if (!kind) throw new RequestFailure(`Unknown authentication type: ${auth.type}`, 'AUTH_CONFIGURATION')
  if (kind.type === 'none') return undefined
  const { token = '', username = '', password = '', key, value = '', in: place } = auth
  const given = kind.requiresDesktop
    ? { ...kind.defaults, ...withoutEmpty(auth.parameters ?? {}) }
    : { token, username, password, key, value, in: place ?? 'header' }
  const fields: Record<string, unknown> = Object.fromEntries(
    Object.entries(given).map(([name, text]) => {
      if (typeof text !== 'string') return [name, text]
      return [name, jsonFields.includes(name) ? fill.json(text) : fill.text(text)]
    }),
  )

  for (const { key: name } of kind.groups.flatMap((group) => group.fields.filter(isBoolean))) {
    fields[name] = String(fields[name]) === 'true'
  }
  if (kind.type === 'oauth2') {
    // A token that somebody has taken out of its field isn't sent.
    if (auth.parameters?.accessToken === undefined) fields.accessToken = auth.oauth2Token?.accessToken
    if (!fields.accessToken) throw new RequestFailure('There is no access token.', 'OAUTH_TOKEN_REQUIRED')
  }
  if (typeof fields.privateKey === 'string') fields.privateKey = asPkcs8(fields.privateKey)
  const missing = missingField(kind.type, fields)
  if (missing && (kind.requiresDesktop || missing === 'key' || !isAsItIs)) {
    throw new RequestFailure(`The authentication has no ${missing}.`, 'AUTH_CONFIGURATION')
  }
  if (kind.type === 'jwt') return asCredential(fields, await signedToken(fields).catch(refuse))
  if (kind.type === 'asap' && fields.exp) fields.exp = secondsIn(String(fields.exp))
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

const refuse = (reason: unknown): never => {
  throw new RequestFailure(errorText(reason), 'AUTH_CONFIGURATION')
}

/** A token that is signed already, where its fields say. */
const asCredential = (fields: Record<string, unknown>, token: string): Credentials => ({
  type: 'apikey',
  fields: /^queryParams?$/.test(String(fields.addTokenTo))
    ? { in: 'query', key: encodeComponent(String(fields.queryParamKey || 'token')), value: token }
    : { in: 'header', key: 'Authorization', value: `${fields.headerPrefix || 'Bearer'} ${token}` },
})

const unitSeconds: Record<string, number> = { '': 1, s: 1, m: 60, h: 3600, d: 86_400 }

/** A lifetime as people write it, such as "1h". */
function secondsIn(lifetime: string): number {
  const [, count, unit = ''] = /^\s*(\d+)\s*([smhd]?)\s*$/i.exec(lifetime) ?? []
  if (count) return Number(count) * unitSeconds[unit.toLowerCase()]!
  return refuse(new Error(`The expiry "${lifetime}" is no time: write seconds, or 30m, 1h, 7d.`))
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
