import type { Contract, Guard, SignIn } from '../../../program/contract'
import type { Tracing } from '../../../program/natives'
import type { Located } from '../../../program/values'
import { End } from '../../../sign-in/anonymous/ends'
import { judgeHandler, judgeMiddleware } from '../../../sign-in/anonymous/judge'
import { keptFor } from '../../../sign-in/anonymous/kept'
import { endWith } from '../../../sign-in/anonymous/responses'
import { isOfPermission } from '../../../sign-in/anonymous/settings'
import { signInsOf } from '../../../sign-in/anonymous/sign-ins'
import {
  elseMissed,
  isMissed,
  isMissing,
  mayMiss,
  missing,
  something,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { HandsOver, Incomplete } from '../../../sign-in/anonymous/way'
import {
  beside,
  type Chain,
  handlers,
  type Outcomes,
  waysThrough,
  waysWithout,
} from '../../../sign-in/anonymous/ways'
import { refusal } from '../../../sign-in/refusing'
import { signInWithCookie, signInWithHeader, signInWithQuery } from '../../../sign-in/sign-ins'
import { sourceOf } from '../../handler-code'
import { ofVisitor } from '../foreign-decorators'
import { showsWho } from '../words'
import { python } from './language'
import { type Answers, type Facts, type Found, isVisitor, putInto, requestFor, rightsIn } from './requests'

// An anonymous request as frameworks of Python hand it to functions, and what Python and its packages do with it.

/** What something that a handler depends on does with an anonymous request, and what it gives back. */
export interface Outcome {
  guard: Guard
  gives: Found
}

export const outcomeOf = (tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Outcome =>
  keptFor(
    tracer,
    one,
    `outcome ${keyOf(given)}`,
    () => waysOf(tracer, one, (way) => requestFor(way, given, passesOn)),
    (ways) => ({ guard: judgeMiddleware(tracer, python, ways), gives: givenBack(ways) }),
  )

/** The same for middleware, and for what stands around a handler: what these return is the answer. */
export function guardOf(tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Guard {
  const chain = chainOf(tracer, one, (way) => requestFor(way, given, passesNothing), false)
  const { guard, usual, isHeeded } = keptFor(
    tracer,
    one,
    `guard ${keyOf(given)}`,
    () => waysThrough(tracer, chain),
    (ways) => ({
      guard: judged(tracer, ways, chain),
      usual: ways.flatMap(givenToAll),
      isHeeded: ways.some(({ way }) => rightsIn(way.request).length > 0),
    }),
  )
  for (const name of usual) tracer.contract.usualUsers.add(name)
  if (isHeeded) heeded.set(tracer.contract, [...(heeded.get(tracer.contract) ?? []), one])
  return { ...guard }
}

/** Middleware that notes in a request what its sender may do. Handlers ask that. */
const heeded = new WeakMap<Contract, Located<'function'>[]>()

/** Where middleware has put a user there, if the program is set so, not all have to sign in. */
function unlessGiven({ contract }: Tracing, guard: Guard, ways: Outcomes): Guard {
  const isGiven = ways.some(({ way }) =>
    way.looked.some(({ place, name }) => place === 'user' && contract.usualUsers.has(name)),
  )
  return guard.does === 'asks' && isGiven ? { ...guard, does: 'asks some' } : guard
}

/** `if not settings.has_users: request.user = {'name': 'local'}`: what middleware puts there without credentials. */
function givenToAll({ how, way }: Outcomes[number]): string[] {
  const isGiven = ([name, value]: [string, Thing]) => showsWho(name) && isThere(value)
  return how === 'passed'
    ? putInto(way.request)
        .filter(isGiven)
        .map(([name]) => name)
    : []
}

/** `if not settings.is_enabled: return abort(404)`: what lets nothing through as it is set here may ask when it is on. */
function judged(tracer: Tracing, ways: Outcomes, chain: Chain): Guard {
  const passed = ways.some(({ how }) => how === 'passed')
  const telling: Outcomes = ways.filter((one) => !passed || !isAboutOthers(one))
  if (ways.isCut) telling.isCut = true
  const guard = judgeMiddleware(tracer, python, telling)
  // `503` is for when the program can't work, not for strangers.
  const isShut = guard.does === 'passes' && ways.every(({ status }) => /^[45](?!03$)|^403/.test(status ?? ''))
  if (isShut) return { ...guard, does: 'unknown' }
  const isStrict = guard.does === 'passes' && ways.some(({ status }) => status === '401')
  return (isStrict && askedByAnyName(tracer, chain)) || guard
}

/** `if not request.args.get('visit'): abort(401)`: this shows who sends a request, whatever it is called. */
function askedByAnyName(tracer: Tracing, chain: Chain): Guard | undefined {
  const read = new Map<string, SignIn>()
  const incomplete: Incomplete = {
    lacks(place, name) {
      const signIn = {
        header: signInWithHeader,
        query: signInWithQuery,
        cookie: signInWithCookie,
        body: undefined,
      }[place]
      if (signIn) read.set(`${place} ${name}`, signIn(name))
      return signIn !== undefined
    },
  }
  const ways = waysWithout(tracer, { ...chain, incomplete }, ({ status }) => status !== '401')
  const [by, ...or] = read.values()
  return by && !ways.isCut && ways.every(({ status }) => status === '401')
    ? { does: 'asks', by, or }
    : undefined
}

/** `if is_revoked(user): return 'Sign in again', 401`, where nothing has looked for credentials that are missing. */
const isAboutOthers = ({ how, way }: Outcomes[number]): boolean =>
  how === 'refused' &&
  way.missedAfter === undefined &&
  way.looked.length + way.signIns.length === 0 &&
  !way.isShown &&
  !way.isUnsure &&
  !isOfPermission(way)

/**
 * The same for a rule, which says yes or no: `has_object_permission(request, view, order)`.
 * @param about what the answer hangs on besides
 */
export const ruleOf = (tracer: Tracing, one: Located<'function'>, given: Facts, about: string): Guard =>
  keptFor(
    tracer,
    one,
    `rule ${about}`,
    () => waysOf(tracer, one, (way) => requestFor(way, given, saysYes)),
    (ways) => judgeMiddleware(tracer, python, ways),
  )

/** What a function looks for in a request to find out whose it is. */
export const lookedForBy = (
  tracer: Tracing,
  one: Located<'function'>,
  given: Facts,
): Pick<Guard, 'by' | 'or'> =>
  keptFor(
    tracer,
    one,
    'looked for',
    () => waysOf(tracer, one, (way) => requestFor(way, given, passesOn)),
    (ways) => {
      const looking = ways.filter(({ way }) => way.looked.length > 0)
      const found = signInsOf(tracer, python, looking)
      const isOfSession = looking.some(({ way }) => way.looked.some(({ place }) => place === 'session'))
      // A header whose name only a setting knows is none that we can tell.
      return found.by === ofVisitor && !isOfSession ? {} : found
    },
  )

const saysYes: Answers = (way, value) => {
  // `return abilities.get('change')`: what was found without a user may still be a yes.
  const isOfWho = value === unknown && way.missedAfter !== undefined
  return way.decide(isOfWho ? mayMiss : value) ? new End('passed') : new End('refused', '403')
}

const keyOf = (given: Facts): string =>
  [...given].map(([name, fact]) => `${name} ${typeof fact === 'string' ? fact : JSON.stringify(fact)}`).join()

/** Notes what answers, for whoever asks later what no request can do without. */
export function noteAnswerer(tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Chain {
  const chain = chainOf(tracer, one, (way) => requestFor(way, given, endWith), true)
  handlers.set(tracer.contract, chain)
  return chain
}

/** The same for a handler. */
export function answererOf(tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Guard {
  const chain = noteAnswerer(tracer, one, given)
  const before = heeded.get(tracer.contract) ?? []
  const handOver: HandsOver = (way) =>
    requestFor(way, given, (...all) => (way.isLast ? endWith : passesNothing)(...all))
  const ways = waysThrough(
    tracer,
    before.length > 0 ? { ...chain, handOver, functions: [...before, one] } : chain,
  )
  const guard = unlessGiven(tracer, judgeHandler(tracer, python, ways), ways)
  // One of the ways that were not tried may ask: `if not is_allowed: self.check_access()`.
  return guard.does === 'answers' && ways.isCut && mayAskElsewhere(tracer, ways) ? { does: 'unknown' } : guard
}

/** What decorators refuse, no request can do without either: `@param_required('code')`. */
export function noteAround({ contract }: Tracing, around: Located<'function'>): void {
  const chain = handlers.get(contract)
  if (chain) beside.set(contract, [...(beside.get(contract) ?? []), { ...chain, functions: [around] }])
}

/** The same for what a handler depends on, and what that is given. */
export function noteBeside(tracer: Tracing, one: Located<'function'>, given: Facts): void {
  const chain = chainOf(tracer, one, (way) => requestFor(way, given, passesOn), false)
  beside.set(tracer.contract, [...(beside.get(tracer.contract) ?? []), chain])
}

function mayAskElsewhere(tracer: Tracing, ways: Outcomes): boolean {
  // What was refused had other reasons, such as a wrong password.
  if (ways.some(({ status, way }) => /^40[13]$/.test(status ?? '') && way.missedAfter === undefined))
    return false
  const entered = new Map(ways.flatMap(({ way }) => [...way.entered]))
  return [...entered].some(([code, scope]) => refusal.test(sourceOf(tracer, { is: 'function', code, scope })))
}

const waysOf = (tracer: Tracing, one: Located<'function'>, handOver: HandsOver): Outcomes =>
  waysThrough(tracer, chainOf(tracer, one, handOver, false))

const chainOf = (
  { contract }: Tracing,
  one: Located<'function'>,
  handOver: HandsOver,
  hasHandler: boolean,
): Chain => ({
  language: python,
  handOver,
  asked: { method: contract.method, path: '' },
  functions: [one],
  hasHandler,
})

const passesOn: Answers = (way, value) => {
  const end = endWith(way, value)
  if (end.how === 'refused') return end
  // `return sso.check(request)` may refuse the request itself.
  way.isUnsure ||= way.isShown && isMissing(value)
  return new End('passed', undefined, value)
}

const passesNothing: Answers = (way, value) => {
  const isNothing = value.is === 'plain' && (value.value ?? undefined) === undefined
  // `app.before_request(lambda: connect())`
  return isNothing || (value === unknown && !way.isForWho) ? new End('passed') : endWith(way, value)
}

/** What a function gives back on all paths that go on. */
function givenBack(ways: Outcomes): Found {
  const all = ways.flatMap(({ how, value }) => (how === 'passed' ? (value ?? unknown) : []))
  const [first = unknown, ...others] = all
  // `if not settings.asks_all: return True`, and then `return user.is_authenticated`
  const isForWho = ways.every(
    ({ value, way }) =>
      value?.is === 'plain' && (value.value === true || value.isMissed || way.missedAfter !== undefined),
  )
  if (isForWho && all.some(isThere) && !all.every(isThere)) return elseMissed
  if (all.every(isNothing)) return first.is === 'object' || all.some(isMissed) ? missing : first
  // `return (request.user, None)` of a class that authenticates
  if (all.every((one) => isVisitor(one.is === 'list' ? one.items[0] : one))) return 'visitor'
  return others.length === 0 && first.is === 'plain' ? first : all.every(isThere) ? something : unknown
}

/** `except InvalidTokenError: return {}` */
const isNothing = (one: Thing) =>
  (one.is === 'plain' && !one.value) ||
  (one.is === 'object' && one.members.size === 0 && !one.type && !one.reads)

const isThere = (one: Thing) =>
  (one.is === 'object' && !isNothing(one)) ||
  (one.is === 'plain' && Boolean(one.value)) ||
  (one.is === 'unknown' && one.isThere === true)
