/*
 * Turns the constructor calls of FastAPI's security classes into values that carry how a caller
 * signs in. `schemeCalls` maps dotted paths to natives; each reads the call's arguments into a
 * `SignIn` and passes it to `schemeValue`, which stores it as the data of an `outside` value.
 * `schemeOf` gets that data back later and goes by the start of the value's path, so a new maker
 * of schemes has to use a path under `fastapi.` or `fastapi_users.`.
 */
import type { JsonObject } from '../../../base/record'
import type { SignIn } from '../../program/contract'
import type { Call, Native } from '../../program/natives'
import { outside, plainTextOf, type Value } from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'

// The ways to sign in that FastAPI checks itself.

/** A way to sign in that a framework checks: `HTTPBearer()`. One with `auto_error=False` only looks for it. */
export interface Scheme {
  by: SignIn | undefined
  /** Others that it accepts as well. */
  or?: readonly SignIn[]
  isOptional: boolean
}

export const schemeValue = (
  path: string,
  by: SignIn | undefined,
  isOptional = false,
  or: readonly SignIn[] = [],
): Value => outside(path, { data: { by, isOptional, ...(or.length > 0 && { or }) } satisfies Scheme })

export const schemeOf = (one: Value | undefined): Scheme | undefined =>
  one?.is === 'outside' && /^fastapi(?:_users)?\./.test(one.path)
    ? (one.data as Scheme | undefined)
    : undefined

const scheme =
  (name: string, by: (call: Call) => SignIn): Native =>
  (call) => {
    const strict = call.named.get('auto_error')
    // Only a falsy constant makes it optional. A missing or computed `auto_error` counts as
    // strict.
    const isOptional = strict?.is === 'constant' && !strict.value
    return schemeValue(`fastapi.security.${name}`, by(call), isOptional)
  }

const oauth =
  (flow: string, names: readonly string[]) =>
  ({ named, args }: Call): SignIn => {
    // A named argument wins over the one at the same place: `('/a', '/t')` for the code flow gives
    // `authorizationUrl` '/a' and `tokenUrl` '/t'. An address that can't be read becomes an empty
    // text.
    const addresses = names.map((name, at) => [name, plainTextOf(named.get(name) ?? args[at]) ?? ''])
    const flows: JsonObject = { [flow]: { ...Object.fromEntries(addresses), scopes: {} } }
    return { name: 'oauth2', scheme: { type: 'oauth2', flows } }
  }

const key =
  (place: string) =>
  ({ named }: Call): SignIn => ({
    name: 'apiKey',
    scheme: { type: 'apiKey', in: place, name: plainTextOf(named.get('name')) ?? '' },
  })

const schemes: Record<string, (call: Call) => SignIn> = {
  OAuth2PasswordBearer: oauth('password', ['tokenUrl']),
  OAuth2AuthorizationCodeBearer: oauth('authorizationCode', ['authorizationUrl', 'tokenUrl']),
  OpenIdConnect: ({ named, args }) => {
    const openIdConnectUrl = plainTextOf(named.get('openIdConnectUrl') ?? args[0]) ?? ''
    return { name: 'openId', scheme: { type: 'openIdConnect', openIdConnectUrl } }
  },
  APIKeyHeader: key('header'),
  APIKeyQuery: key('query'),
  APIKeyCookie: key('cookie'),
  HTTPBearer: () => signInBy('bearerAuth'),
  HTTPBasic: () => signInBy('basicAuth'),
}

export const schemeCalls: Record<string, Native> = Object.fromEntries(
  Object.entries(schemes).flatMap(([name, by]) => {
    // Every class is listed under every module, 8 by 5, so 40 paths. The value made carries the
    // short path whichever import was used.
    const modules = ['', 'api_key.', 'http.', 'oauth2.', 'open_id_connect_url.']
    return modules.map((module) => [`fastapi.security.${module}${name}`, scheme(name, by)])
  }),
)
