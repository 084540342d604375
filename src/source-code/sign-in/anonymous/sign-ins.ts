import type { FunctionCode } from '../../code'
import { sourceOf } from '../../frameworks/handler-code'
import { isKeyHeader } from '../../frameworks/ways-to-sign-in'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, oneOf } from '../../program/values'
import { callsIn } from '../../types/basics'
import { isFromProxy } from '../names'
import { order, signInBy, signInIn, signInWithCookie, signInWithHeader, signInWithQuery } from '../sign-ins'
import type { Language, Looked, Way } from './way'
import type { Outcome } from './ways'

const scheme = /bearer|(?<![a-z])jwt|jsonwebtoken|["'`/^]basic\b|\bbasic[ _-]?auth/i

/** `header.split(' ')[1]`, `AuthenticationHeaderValue.Parse(header)`: what stands before a token is its scheme, mostly this one. */
const takesScheme = /\.split\((['"]) \1\)|\bAuthenticationHeaderValue\b/

/**
 * The ways to sign in to a program that refuses anonymous requests: any of them will do.
 * @param others outcomes on whose way it may have looked for more, unless a guard asks for a key of its own
 */
export function signInsOf(
  tracer: Tracing,
  language: Language,
  outcomes: readonly Outcome[],
  others: readonly Outcome[] = [],
): Pick<Guard, 'by' | 'or' | 'unused'> {
  const isOwn = outcomes.some(({ way }) => looksOf(way) !== way.looked)
  const ways = [...new Set([...outcomes, ...(isOwn ? [] : others)].map(({ way }) => way))]
  const found = new Map<string, SignIn>()
  for (const way of ways) {
    const looks = looksOf(way).filter(({ isUnwanted }) => !isUnwanted)
    // `if (takesToken && token) …`, where this way takes none
    const used = looks.filter(({ isUnused }) => !isUnused)
    const places = new Map((used.length > 0 ? used : looks).map((one) => [`${one.place} ${one.name}`, one]))
    const looked = [...places.values()].flatMap((one) => signInsAt(tracer, language, way, one))
    for (const one of [...way.signIns, ...looked, way.foreign])
      if (one) found.set(JSON.stringify(one.scheme), one)
  }
  // The same header with its scheme says more.
  const isToldBetter = [...found.values()].some(({ scheme }) => scheme.type === 'http')
  if (isToldBetter) found.delete(JSON.stringify(signInWithHeader('Authorization').scheme))
  const isOther = ways.some(
    ({ signIns, looked }) =>
      signIns.includes(undefined) ||
      looked.some(
        ({ place, name, isNameless }) => isNameless || (place !== 'header' && isSignature.test(name)),
      ),
  )
  const [by, ...or] =
    found.size > 0 || isOther
      ? [...found.values()].sort((one, another) => rankOf(one) - rankOf(another))
      : (language.user?.(tracer, lookersOf(ways)) ?? [signInNamed(wordsOf(tracer, ways))])
  const unused = ways.flatMap(({ looked }) => looked.filter((one) => one.isUnused || one.isUnwanted))
  return {
    ...(by && { by, or: or.flatMap((one) => one ?? []) }),
    ...(unused.length > 0 && { unused }),
  }
}

/** `['apiKeyBasic', 'gatewayBearer']`: code that only names ways to sign in, and more than one, doesn't say which. */
const signInNamed = (words: string): SignIn | undefined =>
  /bearer|jwt/i.test(words) && /basic(?!ally)/i.test(words) ? undefined : signInIn(words)

/** A guard that asks for a key of its own, and not for a user, isn't content with what others before it have read. */
function looksOf({ looked, lookedBefore }: Way): readonly Looked[] {
  const own = looked.slice(lookedBefore)
  const isKey = ({ place, name }: Looked) => /^(?:header|query|cookie)$/.test(place) || name === 'basic'
  return own.length > 0 && own.every(isKey) ? own : looked
}

/** Other servers sign what they send to a webhook: `Stripe-Signature`. */
const isSignature = /signature/i

/** Programs call an API with the first ones. */
const rankOf = ({ name }: SignIn): number => (order.includes(name) ? order.indexOf(name) : order.length)

/** The functions that looked for credentials. */
const lookersOf = (ways: readonly Way[]): Located<'function'>[] => [
  ...new Map(ways.flatMap(({ lookers }) => [...lookers].map((one) => [one.code, one] as const))).values(),
]
const wordsOf = (tracer: Tracing, ways: readonly Way[]): string =>
  lookersOf(ways)
    .map((one) => sourceOf(tracer, one))
    .join('\n')

/** One function may read a bearer token from `Authorization`, and another a name and a password. */
function signInsAt(tracer: Tracing, language: Language, way: Way, one: Looked): (SignIn | undefined)[] {
  if (one.place !== 'header' || !/^authorization$/i.test(one.name))
    return [signInAt(tracer, language, way, one)]
  const schemes = Array.from(wordsOf(tracer, [way]).matchAll(quoted), ([, found]) => found!.toLowerCase())
  const both = schemes.includes('basic') && schemes.includes('bearer')
  return both ? [signInBy('basicAuth'), signInBy('bearerAuth')] : [signInAt(tracer, language, way, one)]
}

/** `Authorization: Token <key>` of a comment, `scheme != "nostr"`, `parts[0].lower() != b'token'`, `header.removeprefix("ShopToken ")` */
const ownScheme =
  /authorization:\s*(?!bearer|basic)[a-z]+\s+[<{]|(?:\bscheme|\w\[0\])\S*\s*[!=]==?\s*b?['"](?!bearer|basic)\w|prefix\(\s*['"](?!bearer|basic)[a-z]\w*\s/i

/** `header.startsWith('Basic ')` */
const quoted = /['"`/^](Basic|Bearer)\b/gi

/** `jwt.Parse(c.GetHeader("Authorization"), key)`, `token.split('.')`: a scheme before the token would be an error. */
const parsesToken =
  /\bjwt\.Parse(?:WithClaims)?\(|\b(?:jwt|jsonwebtoken)\.verify\(|\bjwtVerify\(|\btoken\.split\((['"])\.\1\)/gi
const mayTakeScheme =
  /bearer|split|fields|trim|\.cut|replace|extract|\.(?:slice|substr\w*|match|exec)\(|\[\s*\w*(?:\([^)]*\))?\s*:/i

function takesWhole(tracer: Tracing, { entered, lookers }: Way): boolean {
  const asking = new Set(Array.from(lookers, ({ code }) => code))
  const words = Array.from(entered)
    .filter(([code, { module }]) => asking.has(code) || givesText(code) || module.language === 'javascript')
    .map(([code, scope]) => sourceOf(tracer, { is: 'function', code, scope }))
    // A function of a script may get the header as a member of something else.
    .filter((source) => isOfToken.test(source) || source.search(parsesToken) >= 0)
    .join('\n')
  const others = words.replace(parsesToken, '')
  return others !== words && !mayTakeScheme.test(others)
}

/** `Buffer.from(key, 'base64').toString().split(':')`: a name and a password, whatever they are called. */
const takesPair = (tracer: Tracing, { entered }: Way): boolean =>
  Array.from(entered, ([code, scope]) => sourceOf(tracer, { is: 'function', code, scope })).some(
    (source) => /base64/i.test(source) && /\.split\((['"]):\1/.test(source),
  )

const isOfToken = /authori[sz]|token|header/i

/** `func tokenIn(header string) (string, error)` */
const givesText = ({ parameters, returns }: FunctionCode): boolean =>
  parameters.length > 0 && returns !== undefined && JSON.stringify(returns).includes('"string"')

/** The scheme that these files speak of. */
function schemeOf(tracer: Tracing, files: readonly string[]): string | undefined {
  const known = schemes(tracer)
  for (const path of files) {
    if (!known.has(path))
      known.set(path, scheme.exec(tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY))?.[0])
    const found = known.get(path)
    if (found) return found
  }
  return undefined
}
const schemes = once((): Map<string, string | undefined> => new Map())

/** `tokenIn(request.headers.authorization)`: a function of another file may take the scheme off. */
function schemeInHelpers(tracer: Tracing, { lookers }: Way): string | undefined {
  for (const { code, scope } of lookers)
    for (const { name } of callsIn(code.body)) {
      const helper = oneOf(tracer.evaluate({ is: 'name', name }, scope))
      if (helper.is !== 'function' || helper.code.parameters.length === 0) continue
      const [, found] = new RegExp(quoted, 'i').exec(sourceOf(tracer, helper)) ?? []
      if (found) return found
    }
  return undefined
}

function signInAt(
  tracer: Tracing,
  language: Language,
  way: Way,
  { place, name }: Looked,
): SignIn | undefined {
  // `Request.Query[options.KeyName]`
  if (name === '' && /^(?:cookie|query)$/.test(place)) return undefined
  if (place === 'cookie') return signInWithCookie(name)
  if (place === 'query') return signInWithQuery(name)
  if (place === 'session') return language.session?.(tracer)
  if (place !== 'header' || ![isKeyHeader, isSignature, isFromProxy].some((one) => one.test(name)))
    return undefined
  if (!/^authorization$/i.test(name)) return signInWithHeader(name)
  const words = wordsOf(tracer, [way])
  if (ownScheme.test(words) || takesWhole(tracer, way)) return signInWithHeader('Authorization')
  const files = [...new Set([...way.lookers].map(({ scope }) => scope.module.path))]
  const how =
    scheme.exec(words)?.[0] ??
    (takesPair(tracer, way) ? 'basic' : undefined) ??
    schemeOf(tracer, files) ??
    schemeInHelpers(tracer, way) ??
    takesScheme.exec(words)?.[0]
  return how ? signInBy(/basic/i.test(how) ? 'basicAuth' : 'bearerAuth') : signInWithHeader('Authorization')
}
