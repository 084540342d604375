import { templateNames } from '../../../../openapi/path-template'
import type { Contract, Guard } from '../../../program/contract'
import type { Tracing } from '../../../program/natives'
import { allOf, type Located, outside, type Value } from '../../../program/values'
import { judgeHandler } from '../../../sign-in/anonymous/judge'
import type { HandsOver, Way } from '../../../sign-in/anonymous/way'
import { beside, type Chain, handlers, waysThrough } from '../../../sign-in/anonymous/ways'
import { wraps } from '../../../sign-in/names'
import { guardFor, isExceptional } from '../../exceptional-guards'
import { followHandlers } from '../../follow-handlers'
import { isBlind, sourceOf } from '../../handler-code'
import type { Reading } from '../../routes'
import { keyParameter } from '../../ways-to-sign-in'
import { followed } from '../nextjs-middleware'
import { isToken } from './express-request'
import { scripts } from './scripts'

// Who may call a route of a script: its middleware and its handler are followed with an anonymous request, along one
// execution path after another.

/**
 * Follows what a route does, and judges who may call it.
 * @param args the handler's arguments, from which the request is described
 */
export function followScript(
  reading: Reading,
  args: () => Value[],
  handOver: HandsOver,
  /** Takes the handler's return value, where that is the response. */
  answer?: (value: Value) => void,
): void {
  const { contract, guards, route, path } = reading
  contract.variables = templateNames(path)
  const described = [...contract.security]
  const before = guards.flatMap((one, at) => {
    const asked = { path, method: contract.method, below: reading.below[at] ?? path }
    const all = allOf(followed(one)).flatMap((each) => guardFor(each, asked) ?? [])
    const guard: Value | undefined = all.length > 1 ? { is: 'either', of: all } : all[0]
    return guard ? [{ guard, below: reading.below[at]! }] : []
  })
  const chain = [...before.map(({ guard }) => guard), ...route.handlers]
  const below = before.map((one) => one.below)
  const { guard, isBlind: isOpen } = whoMayCall({ ...reading, below }, chain, handOver)
  contract.guards.push(guard)
  // `jwt(…).unless({ path })` compares it, too.
  if (guards.some((one) => allOf(one).some(isExceptional))) contract.hangsOnAddress = true
  // What middleware sets, such as `res.reply`, is there for later handlers.
  const handed = args()
  const again = () => {
    for (const one of handed) for (const name of partsOfRequest) reading.tracer.put(one, name, undefined)
    forgetKeys(contract, guard)
    return handed
  }
  followHandlers(reading, again, answer)
  // What refuses others lets this address pass without a look at who asks.
  if (isOpen)
    contract.replies.splice(
      0,
      Infinity,
      ...contract.replies.filter((one) => !(one.isByAddress && /^40[13]$/.test(one.status))),
    )
  // Whoever sends that header is refused.
  for (const { place, name } of guard.unused ?? [])
    if (place === 'header') contract.header.members.delete(name)
  // `?token=…` may be for something else, but not where the route also answers 401.
  const isKey = keyParameter(contract) && contract.replies.some(({ status }) => status === '401')
  if (guard.does === 'answers' && isKey) guard.does = 'unknown'
  contract.gaps.delete('auth-unknown')
  contract.security.clear()
  for (const [name, one] of described) contract.security.set(name, one)
  if (described.length > 0) contract.guards.length = 0
}

/** `request.body.api_key` and `_csrf`, read by middleware, are no part of the described body. */
function forgetKeys({ query, body, bodyTypes }: Contract, { does, unused = [] }: Guard): void {
  for (const { place, name } of unused) if (place === 'query') query.members.delete(name)
  // Without a sign-in, a token is for something else, such as a new password.
  const isKey = (name: string) =>
    isToken.test(name) || /^_?[cx]srf/i.test(name) || (does === 'asks' && name === 'token')
  const keys = [...body.members.keys()].filter(isKey)
  for (const name of keys) body.members.delete(name)
  if (keys.length > 0 && !body.isUsed) bodyTypes.clear()
}

/** Validating middleware may assign these anew; handlers still read what the client sent. */
const partsOfRequest = 'body query params headers cookies file files method url path session'.split(' ')

/** Fills path parameters with a value that no list of exceptions names. */
const filled = (path: string) => path.replace(/\{[^}]*\}|:\w+(?:\([^)]*\))?[?*+]?/g, '1')

/** Judges what the middleware and the handler do with an anonymous request. */
function whoMayCall(
  reading: Reading,
  chain: readonly Value[],
  handOver: HandsOver,
): { guard: Guard; isBlind: boolean } {
  const { tracer, contract, path } = reading
  const before = chain.slice(0, -1).map((one): Value => {
    const of = allOf(one).map((each) => (each.is === 'function' ? asMiddleware(reading, each) : each))
    return of.length === 1 ? of[0]! : { is: 'either', of }
  })
  // `app.use('/health', router)` with `router.get('/')` is asked for without a slash at its end.
  const below = reading.below.map((one) =>
    path.endsWith('/') ? filled(one) : filled(one).replace(/(?<=.)\/$/, ''),
  )
  const whole: Chain = {
    language: scripts,
    handOver,
    asked: { method: contract.method, path: filled(path) },
    functions: [...before, ...chain.slice(-1)],
    hasHandler: true,
  }
  handlers.set(contract, { ...whole, functions: whole.functions.slice(-reading.route.handlers.length) })
  // Middleware for all may ask for a header, but at a few addresses.
  const forAll = before
    .slice(0, below.length)
    .flatMap((one, at) =>
      one.is === 'function'
        ? [{ ...whole, functions: [one], below: [below[at]!], hasHandler: false, isForAll: true }]
        : [],
    )
  beside.set(contract, forAll)
  const ways = waysThrough(tracer, { ...whole, below }, (_, all) =>
    all.some(({ how, isReached, way }) => how === 'answered' && isReached && way.isUnsure),
  )
  contract.hangsOnAddress ||= ways.some(({ way }) => way.hasSeenAddress)
  const guard = judgeHandler(tracer, scripts, ways)
  const isOfLetter = guard.does === 'asks' && ways.every(({ way }) => readsLetter(way))
  const isBlind = ways.every(
    ({ way, how }) =>
      how !== 'refused' &&
      !way.isUnsure &&
      way.missedAfter === undefined &&
      way.looked.length + way.signIns.length === 0,
  )
  return { guard: isOfLetter ? { does: 'answers' } : guard, isBlind }
}

/** Middleware that wants the token of a letter, such as one for a new password, in the body and nowhere else. */
const readsLetter = ({ looked, signIns, foreign }: Way): boolean =>
  looked.length > 0 &&
  looked.every(({ place, name }) => place === 'body' && !isToken.test(name)) &&
  signIns.length === 0 &&
  !foreign

/** `(request, response, _next) => response.status(410).end()` */
function neverGoesOn(tracer: Tracing, one: Located<'function'>): boolean {
  const [, , next, ...others] = one.code.parameters
  return (
    next !== undefined &&
    others.length === 0 &&
    /^\w+$/.test(next.name) &&
    sourceOf(tracer, one).split(new RegExp(`\\b${next.name}\\b`)).length === 2
  )
}

const passes = outside('passes', { data: true })

function asMiddleware({ tracer }: Reading, one: Located<'function'>): Value {
  // `cors((request, give) => …)`: the function only provides settings.
  const around = one.within?.split(' ')[0]
  if (around && !wraps.test(around)) return outside(around)
  // `if (isOutdated) return (req, res) => res.status(410).end()`: what never goes on can't stand before this handler.
  if (neverGoesOn(tracer, one)) return passes
  // A CSRF token protects a form, but doesn't identify the sender.
  if (/[cx]srf/i.test(one.name ?? one.code.name) || isBlind(tracer, one)) return passes
  // Express calls middleware with four parameters only for errors.
  return one.code.parameters.length === 4 ? passes : one
}
