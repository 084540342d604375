import type { Contract, Guard } from '../../program/contract'
import { once } from '../../program/once'
import { allOf, type Located, oneOf, outside, type Value } from '../../program/values'
import { isUntold, judgeHandler, judgeMiddleware } from '../../sign-in/anonymous/judge'
import type { Way } from '../../sign-in/anonymous/way'
import { type Chain, handlers, type Outcomes, waysThrough } from '../../sign-in/anonymous/ways'
import { onceFor } from '../../sign-in/anonymous-requests'
import { signsInThere, wraps } from '../../sign-in/names'
import { sourceOf } from '../handler-code'
import type { Reading } from '../routes'
import { firstAlike } from './alike'
import { keptFor } from './anonymous/kept'
import { goLanguage } from './anonymous/language'
import { anyPath, goRequest } from './anonymous/requests'
import { inTurn } from './own-chains'

// Who may call a route in Go: its middleware and its handler are followed with an anonymous request.

/** Fills path parameters with a value that no list of exceptions names. */
const filled = (path: string) => path.replace(/\{[^}]*\}|:\w+|\*\w*/g, '1')

const onlyCookie = ({ cookie: { members } }: Contract): string | undefined =>
  members.size === 1 ? [...members.keys()][0] : undefined

const chainOf = (
  { contract, path }: Reading,
  functions: readonly Value[],
  hasHandler: boolean,
  adapter?: Value,
): Chain => ({
  language: goLanguage,
  handOver: (way, asked) => goRequest(way, asked, onlyCookie(contract)),
  asked: {
    method: contract.method,
    path: filled(path),
    route: path.replace(/\{(\w+)[^}]*\}/g, ':$1'),
  },
  functions,
  hasHandler,
  ...(adapter && { adapter }),
})

/** What a package puts around a handler stands before it: `keeper.Around(list)`. */
const around = (one: Value): Value[] =>
  one.is === 'function'
    ? (one.within?.split(' ') ?? []).flatMap((name) => (wraps.test(name) ? [] : [outside(name)]))
    : []

/** People have no account yet; `/faces/register` is something else. */
const comesBefore =
  /(?:^|\/(?:\w*auth\w*|accounts?|users?|members?|customers?|public|api|v\d+))\/(?:register|registration)\/?$/i

export function whoMayCall(reading: Reading, guards: readonly Value[], handler: Value | undefined): Guard {
  const { tracer, contract, path } = reading
  const before = guards.map((one) => firstAlike(tracer, one))
  // huma's middleware is followed before any of its handlers.
  if (!handler)
    return judgeMiddleware(tracer, goLanguage, waysThrough(tracer, chainOf(reading, before, false)))
  const parts = inTurn(tracer, handler)
  const last = parts.at(-1)!
  const [adapter, ...own] = parts.slice(0, -1)
  handlers.set(contract, chainOf(reading, adapter ? [adapter, last] : [last], true, adapter))
  const matters = (guard: Value, made?: Value) =>
    allOf(guard).some((one) => {
      if (one.is !== 'function') return true
      const { isBlind, isWall } = alone(reading, one, made)
      return !isBlind && !isWall
    })
  const standing = [
    ...before.filter((guard) => matters(guard)),
    // What makes a context of the program's own stands before those who get that.
    ...(adapter ? [adapter, ...own.filter((guard) => matters(guard, adapter))] : []),
  ]
  const ways = waysTo(reading, standing, last, adapter)
  // A wrong password is refused, too.
  if ((signsInThere.test(path) || comesBefore.test(path)) && ways.some(({ isReached }) => isReached))
    return { does: 'answers' }
  if (ways.some(({ how, way }) => how === 'answered' && way.isLetIn)) return { does: 'answers' }
  const found = judgeHandler(tracer, goLanguage, ways)
  if (found.does.startsWith('asks')) leaveOutCredentials(contract, ways)
  const isMute = before.some((guard) => isUnread(reading, oneOf(guard)))
  // Somebody came past all guards without a look, and only failed later.
  const isPast = ways.some(
    ({ how, status, isReached, way }) =>
      isReached && how === 'refused' && way.looked.length === 0 && !/^40[13]$/.test(status ?? ''),
  )
  // Middleware lets strangers in, and the handler may still refuse them for who they are.
  const isWrite = !/^(?:GET|HEAD)$/.test(reading.contract.method)
  const isHidden =
    ways.areMany === true && ways.some(({ way }) => way.looked.length > 0 && (isWrite || hasStandIn(way)))
  const mayForbid = ways.some(
    ({ status, isReached, way }) => isReached && way.looked.length > 0 && /^40[13]$/.test(status ?? ''),
  )
  const isOpen =
    found.does === 'asks' ? isPast : found.does === 'answers' && (isMute || mayForbid || isHidden)
  return isOpen ? { does: 'unknown' } : found
}

/** They are no parameters of an operation that asks for them. */
function leaveOutCredentials({ cookie, header }: Contract, ways: Outcomes): void {
  for (const { place, name } of ways.flatMap(({ way }) => way.looked)) {
    if (place === 'cookie') cookie.members.delete(name)
    if (place === 'header') header.members.delete(name)
  }
}

/** Middleware that no anonymous request gets past, and what it does with one. */
interface Closed {
  method: string
  standing: readonly Value[]
  /** Undefined if that hangs on the address. */
  ways: Outcomes | undefined
}

const closed = once((): Closed[] => [])

/** Follows a request to a handler. If it never gets there, that holds for all handlers behind the same middleware. */
function waysTo(
  reading: Reading,
  standing: readonly Value[],
  handler: Value,
  adapter: Value | undefined,
): Outcomes {
  const { tracer, contract } = reading
  const known = closed(tracer).find(
    (one) =>
      one.method === contract.method &&
      one.standing.length === standing.length &&
      one.standing.every((guard, at) => guard === standing[at]),
  )
  if (known?.ways) return known.ways
  const functions = [...standing, ...around(handler), handler]
  const follow = (path: string) =>
    waysThrough(tracer, chainOf({ ...reading, path }, functions, true, adapter), (_, all) => isUntold(all))
  const ways = follow(reading.path)
  const isClosed = functions.length === standing.length + 1 && ways.every(({ isReached }) => !isReached)
  if (isClosed && !known) {
    const isAnywhere = !hangsOnRoute(ways, follow)
    closed(tracer).push({ method: contract.method, standing, ways: isAnywhere ? ways : undefined })
  }
  return ways
}

/** Many look at the address only to count or to log requests, and let all of them pass. */
function hangsOnRoute(ways: Outcomes, follow: (path: string) => Outcomes): boolean {
  if (!ways.some(({ way }) => way.isOfRoute)) return false
  const all = follow(anyPath)
  const isOpen = !all.isCut && [...ways, ...all].every(({ how }) => how === 'passed')
  return !isOpen && !areAlike(ways, all)
}

/** Whether the same execution paths were tried, with the same outcomes. */
const areAlike = (some: Outcomes, others: Outcomes): boolean =>
  some.length === others.length &&
  some.every(({ how, status, isReached, way }, at) => {
    const other = others[at]!
    return (
      how === other.how &&
      status === other.status &&
      isReached === other.isReached &&
      String(way.taken) === String(other.way.taken)
    )
  })

/** `ctx = WithSession(ctx, &Session{Principal: Anonymous})`: a stranger has a session, too. */
const hasStandIn = (way: Way): boolean =>
  [...keptFor(way).values.values()].some(
    (one) => one.is === 'object' && /session|user|principal|account/i.test(one.type?.code.name ?? ''),
  )

/** `Access-Control-Allow-Credentials` is for other origins. */
const speaksOfSignIn = /authenticat|(?<!allow-?)credential|password|unauthori[sz]ed/i

/** It refuses some, and speaks of signing in, though we haven't seen what it looks at. */
function isUnread(reading: Reading, one: Value): boolean {
  if (one.is !== 'function') return false
  const { isBlind, isStrict } = alone(reading, one)
  return isBlind && isStrict && speaksOfSignIn.test(sourceOf(reading.tracer, one))
}

/** Whether middleware lets an anonymous request pass; what it answers others says nothing of the route. */
export const passes = (reading: Reading, one: Located<'function'>, adapter?: Value): boolean =>
  alone(reading, one, adapter).passes

/** Whether it treats some addresses in another way. */
export const hangsOnAddress = (reading: Reading, one: Located<'function'>): boolean =>
  alone(reading, one).isOfRoute

/**
 * What middleware does on its own; it is blind if it doesn't look at who sends a request.
 * @param adapter makes the context that it gets
 */
function alone(reading: Reading, one: Located<'function'>, adapter?: Value) {
  const { tracer, contract, path } = reading
  let isHere = false
  const follow = (path: string) =>
    waysThrough(tracer, chainOf({ ...reading, path }, adapter ? [adapter, one] : [one], false, adapter))
  const find = (isFirst: boolean) => {
    const ways = follow(path)
    isHere = true
    const isOfRoute = isFirst && hangsOnRoute(ways, follow)
    const isHeeding = ways.some(({ way }) => keptFor(way).isHeeding)
    const isAsking = isHeeding && ways.some(({ how }) => how === 'refused')
    const passes = !isAsking && judgeMiddleware(tracer, goLanguage, ways).does === 'passes'
    // Someone is let through without a look, and others are kept out for reasons of another kind.
    const looksForNobody =
      !isHeeding && ways.every(({ way }) => way.looked.length === 0 && way.missedAfter === undefined)
    const isBlind =
      looksForNobody &&
      passes &&
      ways.some(({ how, way }) => how === 'passed' && !way.isShown && !way.isUnsure)
    // It has so many reasons of its own that we haven't seen it let anybody through.
    const isLong = looksForNobody && ways.isCut === true && !speaksOfSignIn.test(sourceOf(tracer, one))
    // `if settings.IsDemo { router.Use(refuse) }`: it isn't there if anybody is to be answered.
    const isWall = ways.every(
      ({ how, status, way }) =>
        how === 'refused' && !/^40[13]$/.test(status ?? '') && way.looked.length === 0,
    )
    const isStrict = ways.some(
      ({ how, status }) => how !== 'passed' && !/^(?:3..|404|405|429|5..)$/.test(status ?? ''),
    )
    return { passes, isBlind: isBlind || isLong, isStrict, isWall, isOfRoute }
  }
  const found = onceFor(tracer, `middleware of Go: ${contract.method}`, one, () => find(true))
  if (isHere || !found.isOfRoute) return found
  const here = onceFor(tracer, `middleware of Go: ${contract.method} ${path}`, one, () => find(false))
  return { ...here, isOfRoute: true }
}
