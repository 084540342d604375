import type { SignIn } from '../../program/contract'
import { type Knowledge, methodsOf, type Native } from '../../program/natives'
import {
  list,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { started, type Thing } from '../../sign-in/anonymous/things'
import type { Way } from '../../sign-in/anonymous/way'
import { signInBy, signInWithCookie, signInWithHeader, signInWithQuery } from '../../sign-in/sign-ins'
import { each, format, integer, string } from '../../types/basics'
import { struct } from '../../types/go'
import { keptFor } from './anonymous/kept'

// Middleware of packages that asks for credentials. Its settings say where it looks for them, and whom it spares.

const guard = 'packaged guard'
interface Asking {
  /** Any of these will do; none, where only the running program knows. */
  by: readonly SignIn[]
  /** Tells which requests it lets pass without a look. */
  spares?: Value
  /** It only reads them, and lets all pass. */
  isLenient?: true
}

const bearer = signInBy('bearerAuth')

/** `header:X-Key`, `header:Authorization:Token `, `cookie:token` */
function placeIn(said: string, scheme: string): SignIn[] {
  const [place, name = '', before = scheme] = said.split(':').map((one) => one.trim())
  if (place === 'query') return [signInWithQuery(name)]
  if (place === 'cookie') return [signInWithCookie(name)]
  if (place !== 'header') return []
  const isBearer = /^authorization$/i.test(name) && /^(?:bearer)?$/i.test(before)
  return [isBearer ? bearer : signInWithHeader(name)]
}

/** `extractors.Chain(extractors.FromHeader("X-Key"), extractors.FromQuery("key"))` */
function extractedBy(value: Value): SignIn[] {
  const one = oneOf(value)
  if (one.is !== 'outside') return []
  const [, from] = /\.From(\w+)\(\)$/.exec(one.path) ?? []
  if (!from) return (one.args ?? []).flatMap(extractedBy)
  const name = plainTextOf(one.args?.[0]) ?? ''
  return from === 'AuthHeader'
    ? placeIn('header:Authorization', name)
    : placeIn(`${from.toLowerCase()}:${name}`, '')
}

/** @param usual where it looks unless its settings say something else */
const asking =
  (usual: SignIn): Native =>
  ({ args }) => {
    const settings = args.map(membersOf).find(({ size }) => size > 0) ?? new Map<string, Value>()
    const setting = (...names: string[]) => names.flatMap((name) => settings.get(name) ?? [])[0]
    const lookup = setting('TokenLookup', 'KeyLookup')
    const extractor = setting('Extractor')
    const scheme = plainTextOf(setting('AuthScheme', 'TokenHeadName')) ?? ''
    const said = plainTextOf(lookup)?.split(',')
    const by = extractor
      ? extractedBy(extractor)
      : lookup
        ? (said ?? []).flatMap((one) => placeIn(one, scheme))
        : [usual]
    const spares = setting('Skipper', 'Next', 'Filter')
    return outside(guard, { data: { by, ...(spares && { spares }) } satisfies Asking })
  }

/** `jwtauth.Verify(keys, jwtauth.TokenFromQuery)` reads a token, and `jwtauth.Authenticator(keys)` asks for it. */
const tokenPlaces: Record<string, SignIn> = {
  TokenFromHeader: bearer,
  TokenFromCookie: signInWithCookie('jwt'),
  TokenFromQuery: signInWithQuery('jwt'),
}
const verifying: Native = ({ args }) => {
  const finders = args.slice(1).map(oneOf)
  const by = finders.flatMap(
    (one) => (one.is === 'outside' && tokenPlaces[one.path.split('.').at(-1)!]) || [],
  )
  return outside(guard, { data: { by, isLenient: true } satisfies Asking })
}

const ginJwt = 'gin-jwt.GinJWTMiddleware'
/** What it answers who has signed in. */
const tokenGiven = struct({ code: integer, token: string, expire: format('date-time') })

const signingIn: Native = ({ tracer, self, args, module }) => {
  const settings = self?.is === 'outside' ? membersOf(self.args?.[0]) : new Map<string, Value>()
  const [check, answer] = ['Authenticator', 'LoginResponse'].map((name) => settings.get(name))
  if (check) tracer.call(check, args, module)
  if (answer)
    tracer.call(answer, [...args, shaped(integer), shaped(string), shaped(format('date-time'))], module)
  else tracer.contract.reply({ schema: tokenGiven, mediaType: 'application/json' })
  return unknown
}

const pkgz = 'go-pkgz.Authenticator'
const pkgzSignIns = [signInWithHeader('X-JWT'), signInWithCookie('JWT')]
const pkgzGuard = (isLenient: boolean) => (): Value =>
  outside(guard, { data: { by: pkgzSignIns, ...(isLenient && { isLenient }) } satisfies Asking })

/** `door := service.Middleware(); router.Use(door.Auth)` */
export const packagedMembers: NonNullable<Knowledge['members']> = {
  [`${pkgz}.Trace`]: pkgzGuard(true),
  ...each(`${pkgz}.Auth ${pkgz}.AdminOnly`, pkgzGuard(false)),
}

export const packagedGuards: NonNullable<Knowledge['calls']> = {
  ...each(
    'middleware.KeyAuth middleware.KeyAuthWithConfig middleware.JWT middleware.JWTWithConfig echo-jwt.JWT echo-jwt.WithConfig',
    asking(bearer),
  ),
  ...each(
    'middleware.BasicAuth middleware.BasicAuthWithConfig gin.BasicAuth gin.BasicAuthForRealm basicauth.New',
    asking(signInBy('basicAuth')),
  ),
  ...each('jwt.New keyauth.New', asking(bearer)),
  'auth.NewService': () => outside('auth.Service'),
  'auth.Service.Middleware': () => outside(pkgz, { data: true }),
  'jwtauth.Verifier': (call) =>
    verifying({ ...call, args: [unknown, outside('TokenFromHeader'), outside('TokenFromCookie')] }),
  'jwtauth.Verify': verifying,
  'jwtauth.Authenticator': () => outside(guard, { data: { by: [] } satisfies Asking }),
  'gin-jwt.New': ({ args }) => list([outside(ginJwt, { args }), unknown]),
  ...methodsOf([ginJwt], {
    MiddlewareFunc: (call) =>
      asking(bearer)({ ...call, args: call.self?.is === 'outside' ? [...(call.self.args ?? [])] : [] }),
    LoginHandler: signingIn,
    RefreshHandler: signingIn,
    LogoutHandler: ({ tracer }) => {
      tracer.contract.reply({ schema: struct({ code: integer }), mediaType: 'application/json' })
      return unknown
    },
  }),
}

/** Hands an anonymous request to such middleware. */
export function meetPackaged(way: Way, one: Value, next: Thing): Thing | undefined {
  if (one.is !== 'outside' || one.path !== guard) return undefined
  const { by, spares, isLenient } = one.data as Asking
  if (isLenient) {
    way.signIns.push(...by)
    return way.call(next, [])
  }
  const isSpared = spares && isSparedBy(way, oneOf(spares))
  if (isSpared) return way.call(next, [])
  if (spares && isSpared === undefined) return way.obey({ does: 'unknown' }, next)
  // What was read before it shows who is there.
  const [first = way.signIns.at(-1), ...others] = by
  way.signIns.push(...others)
  return way.obey({ does: 'asks', ...(first && { by: first }) }, next)
}

function isSparedBy(way: Way, test: Value): boolean | undefined {
  // `middleware.DefaultSkipper`
  if (test.is !== 'function') return test.is === 'outside' && /Default/.test(test.path) ? false : undefined
  return way.truthOf(way.call(started(test, true), keptFor(way).given(test)))
}
