/*
 * Turns code or options that say where a token is looked for into the sign-ins they stand for.
 * Patterns search source text in placesIn; tokenPlaces brings a traced value down to such text,
 * going into each part of a list of extractors; tokenWays gathers these from a guard's options,
 * adds a header and a cookie named there, and falls back to a bearer's token where nothing was
 * found.
 */
import type { SignIn } from '../program/contract'
import type { Tracing } from '../program/natives'
import { itemsOf, membersOf, oneOf, plainTextOf, unknown, type Value } from '../program/values'
import { signInBy, signInWithCookie, signInWithHeader, signInWithQuery } from '../sign-in/sign-ins'

// Packages that check tokens look for them where a program says: `jwtFromRequest`, `getToken`.

const inCookie =
  /\b(?:signedC|c)ookies\??\.(?!\w*\()(\w+)|\b(?:signedC|c)ookies(?:\?\.)?(?:\.get\(|\[)\s*['"]([\w.-]+)|\bgetCookie\(\w+,\s*['"]([\w.-]+)/g
/**
 * The lookahead keeps a method from passing for a header: `headers.get('x-token')` gives `x-token`
 * by the second alternative, not `get` by the first.
 */
const inHeader =
  /\bheaders\??\.(?!\w*\()(\w+)|\bheaders?(?:\?\.)?(?:\.get)?[[(]\s*['"]([\w-]+)|\b(?:req\w*|ctx|c)\.get\(\s*['"]([\w-]+)|\bfromHeader\(\s*['"]([\w-]+)|\bheader:\s*['"]([\w-]+)/g
const inQuery =
  /\bquery\??\.(?!\w*\()(\w+)|\bquery(?:\?\.)?[[(]\s*['"]([\w-]+)|\bfromUrlQueryParameter\(\s*['"]([\w-]+)/g

/**
 * Each alternative of a pattern has its own group, so the one that is filled holds the name.
 */
const named = (source: string, pattern: RegExp): string[] => [
  ...new Set([...source.matchAll(pattern)].map(([, ...names]) => names.find(Boolean)!)),
]

/** Where code that hands out a token has it from. */
export function placesIn(source: string): SignIn[] {
  // Authorization is told by the two tests below; left in here, it would be listed a second time
  // as a plain header.
  const headers = named(source, inHeader).filter((name) => !/^authori[sz]ation$/i.test(name))
  const isBearer = /fromAuthHeader(?!WithScheme)|authorization|\bbearer/i.test(source)
  // `fromAuthHeaderWithScheme('jwt')` counts as a plain Authorization header; with `'bearer'`, the
  // test above has already matched.
  const hasScheme = /fromAuthHeaderWithScheme\(\s*['"](?!bearer)/i.test(source)
  return [
    ...(isBearer ? [signInBy('bearerAuth')] : hasScheme ? [signInWithHeader('Authorization')] : []),
    ...headers.map(signInWithHeader),
    ...named(source, inCookie).map(signInWithCookie),
    ...named(source, inQuery).map(signInWithQuery),
  ]
}

/** `ExtractJwt.fromExtractors([ExtractJwt.fromHeader('x-token'), (request) => request.cookies.token])` */
export function tokenPlaces(tracer: Tracing, value: Value | undefined): SignIn[] {
  const one = oneOf(value)
  if (one.is === 'function')
    return placesIn(tracer.program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine))
  if (one.is !== 'outside') return []
  const [first = unknown] = one.args ?? []
  if (/\.fromExtractors\(\)$/.test(one.path))
    return itemsOf(first).flatMap((part) => tokenPlaces(tracer, part))
  const said = plainTextOf(first)
  const [, how] = /\.(from\w+)\(\)$/.exec(one.path) ?? []
  // The call is written out again, as `fromHeader('x-token')`, so that the same patterns can read
  // it.
  return how ? placesIn(said === undefined ? how : `${how}('${said}')`) : []
}

/** `{ getToken }`, `{ headerName: 'x-token' }`, `{ cookie: 'auth' }`: a guard looks there, if not for a bearer's token. */
export function tokenWays(tracer: Tracing, options: Value | undefined, isBearerToo = false): SignIn[] {
  const said = membersOf(options)
  const cookie = said.get('cookie')
  // `cookie` may be the name itself, or an object that has it as `key` or else `cookieName`.
  const [header, key] = [
    said.get('headerName'),
    membersOf(cookie).get('key') ?? membersOf(cookie).get('cookieName') ?? cookie,
  ].map(plainTextOf)
  const own = ['jwtFromRequest', 'getToken', 'extractToken'].flatMap((name) =>
    tokenPlaces(tracer, said.get(name)),
  )
  const found = [
    ...own,
    ...(header && !/^authorization$/i.test(header) ? [signInWithHeader(header)] : []),
    ...(key ? [signInWithCookie(key)] : []),
  ]
  const hasBearer = found.some(({ name }) => name === 'bearerAuth')
  return found.length === 0 || (isBearerToo && !hasBearer) ? [signInBy('bearerAuth'), ...found] : found
}
