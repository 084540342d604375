import { templateNames } from '../../../../openapi/path-template'
import type { Contract, Guard } from '../../../program/contract'
import type { Tracing } from '../../../program/natives'
import { allOf, outside, type Value } from '../../../program/values'
import { wraps } from '../../../sign-in/names'
import { refusal } from '../../../sign-in/refusing'
import { followHandlers, guardFor } from '../../follow-handlers'
import { isBlind } from '../../handler-code'
import type { Reading } from '../../routes'
import { statusNamed } from '../../status'
import { keyParameter } from '../../ways-to-sign-in'
import { filled, isToken } from './express-request'
import { signInsOf } from './sign-ins'
import { native, started, type Thing } from './things'
import { Walk } from './walk'
import { End, type HandsOver, Thrown } from './way'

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
    const all = allOf(one).flatMap((each) => guardFor(each, path) ?? [])
    const guard: Value | undefined = all.length > 1 ? { is: 'either', of: all } : all[0]
    return guard ? [{ guard, below: reading.below[at]! }] : []
  })
  const chain = [...before.map(({ guard }) => guard), ...route.handlers]
  const below = before.map((one) => one.below)
  const guard = whoMayCall({ ...reading, below }, chain, handOver)
  contract.guards.push(guard)
  // What middleware sets, such as `res.reply`, is there for later handlers.
  const handed = args()
  const again = () => {
    for (const one of handed) for (const name of partsOfRequest) reading.tracer.put(one, name, undefined)
    forgetKeys(contract)
    return handed
  }
  followHandlers(reading, again, answer)
  // `?token=…` may be for something else, but not where the route also answers 401.
  const isKey = keyParameter(contract) && contract.replies.some(({ status }) => status === '401')
  if (guard.does === 'answers' && isKey) guard.does = 'unknown'
  contract.gaps.delete('auth-unknown')
  contract.security.clear()
  for (const [name, one] of described) contract.security.set(name, one)
  if (described.length > 0) contract.guards.length = 0
}

/** `request.body.api_key`, read by middleware, is a credential and no part of the described body. */
function forgetKeys({ body, bodyTypes }: Contract): void {
  const keys = [...body.members.keys()].filter((name) => isToken.test(name))
  for (const name of keys) body.members.delete(name)
  if (keys.length > 0 && !body.isUsed) bodyTypes.clear()
}

/** Validating middleware may assign these anew; handlers still read what the client sent. */
const partsOfRequest = 'body query params headers cookies file files method url path session'.split(' ')

/** Limits: execution paths that are tried, and steps in all of them. */
const [mostWays, mostSteps] = [32, 40_000]

interface Outcome {
  how: End['how']
  status: string | undefined
  walk: Walk
  /** The request reached the handler. */
  isReached: boolean
}

/** `isCut`: there are more execution paths than were tried. */
type Outcomes = Outcome[] & { isCut?: boolean }

/** Judges what the middleware and the handler do with an anonymous request. */
function whoMayCall(reading: Reading, chain: readonly Value[], handOver: HandsOver): Guard {
  const { tracer } = reading
  const { contract, thrown } = tracer
  tracer.contract = contract.anonymous()
  try {
    const settled = chain.map(
      (one, at) =>
        at < chain.length - 1 && allOf(one).every((each) => letsAllPass(reading, each, at, handOver)),
    )
    const ways = waysThrough(
      (decisions) => follow(reading, chain, settled, decisions, handOver),
      (_, all) => isUntold(all),
    )
    return judged(tracer, ways)
  } finally {
    tracer.contract = contract
    tracer.thrown = thrown
  }
}

/** @param isOver whether the outcomes so far settle the verdict */
function waysThrough(
  follow: (decisions: readonly boolean[]) => Outcome,
  isOver: (last: Outcome, all: Outcomes) => boolean,
): Outcomes {
  const ways: Outcomes = []
  const open: boolean[][] = [[]]
  let steps = 0
  while (open.length > 0 && ways.length < mostWays && steps < mostSteps) {
    // Late decisions are mostly the handler's, early ones the middleware's.
    const decisions = (ways.length % 3 === 2 ? open.shift() : open.pop())!
    const way = follow(decisions)
    ways.push(way)
    if (isOver(way, ways)) break
    steps += way.walk.steps
    const { taken } = way.walk
    for (let at = decisions.length; at < taken.length; at++) open.push([...taken.slice(0, at), !taken[at]])
  }
  ways.isCut = open.length > 0
  return ways
}

const passing = new WeakMap<Tracing, Map<unknown, Map<unknown, boolean>>>()

/** Whether a middleware always calls `next`, so that its decisions don't matter. */
function letsAllPass(reading: Reading, one: Value, at: number, handOver: HandsOver): boolean {
  if (one.is !== 'function') return true
  const all = passing.get(reading.tracer) ?? new Map()
  passing.set(reading.tracer, all)
  const known = all.get(one.code) ?? new Map<unknown, boolean>()
  all.set(one.code, known)
  const found = known.get(one.scope)
  if (found !== undefined) return found
  let isOfAddress = false
  const ways = waysThrough(
    (decisions) => {
      const way = follow(reading, [one], [false], decisions, handOver, at)
      isOfAddress ||= way.walk.isOfAddress
      return way
    },
    ({ how }) => how !== 'passed',
  )
  const passes = ways.every(({ how }) => how === 'passed')
  if (!isOfAddress) known.set(one.scope, passes)
  return passes
}

function judged(tracer: Tracing, ways: Outcomes): Guard {
  const answered = ways.filter(({ how, isReached }) => how === 'answered' && isReached)
  // `if (req.user) return next(); throw …` refuses an anonymous request, in middleware or a handler.
  const missed = ways.filter(
    ({ how, status, isReached, walk }) =>
      (walk.missedAfter !== undefined || /^40[13]$/.test(status ?? '')) &&
      (isReached ? how === 'refused' : how !== 'open'),
  )
  const isOpen = ways.some(({ how }) => how === 'open')
  // If some execution paths of the handler weren't tried, one of them may answer.
  const isTold =
    !ways.isCut || missed.every(({ isReached, walk }) => !isReached || walk.isForWho) || isTriedOut(ways)
  if (answered.length === 0 && !isOpen && isTold && missed.length > 0) {
    const [by, ...or] = signInsOf(
      tracer,
      missed.map(({ walk }) => walk),
    )
    return { does: 'asks', ...(by && { by, or }) }
  }
  // Where an unknown value decides between refusal and answer, as for a wrong password, no sign-in is missing.
  const isForWho = missed.some((one) =>
    answered.every((other) => parted(one, other) < (one.walk.missedAfter ?? 0)),
  )
  // A handler that reads no credentials is public, even if it only answers errors such as 404.
  const asksNobody =
    !ways.isCut &&
    ways.every(
      ({ how, status, isReached, walk }) =>
        isReached && how !== 'open' && walk.looked.length === 0 && !/^40[135]$/.test(status ?? ''),
    )
  const isPublic = (answered.length > 0 || asksNobody) && !isForWho && !isUntold(ways)
  return { does: isPublic ? 'answers' : 'unknown' }
}

/**
 * The first execution path answers 401 or 403, and reversing any of its decisions still ends with an error:
 * `catch (error) { return error instanceof Unavailable ? response.status(503) : … }`
 */
const isTriedOut = (ways: Outcomes): boolean =>
  /^40[13]$/.test(ways[0]!.status ?? '') &&
  ways.every(({ how }) => how === 'refused') &&
  ways[0]!.walk.taken.every((decision, at) => ways.some(({ walk }) => walk.taken[at] === !decision))

/** Some execution paths answer, while unreadable code or an unknown value may refuse the request. */
function isUntold(ways: Outcomes): boolean {
  const answered = ways.filter(({ how, isReached }) => how === 'answered' && isReached)
  const isKept = ({ status, isReached, walk }: Outcome) =>
    !isReached && !walk.isSigningIn && /^40[13]$/.test(status ?? '')
  return answered.length > 0 && (ways.some(isKept) || answered.some(({ walk }) => walk.isUnsure))
}

/** The number of decisions that two execution paths share. */
function parted(one: Outcome, other: Outcome): number {
  const at = one.walk.taken.findIndex((decision, index) => decision !== other.walk.taken[index])
  return at < 0 ? one.walk.taken.length : at
}

/** @param from the index of the first of these in the whole chain */
function follow(
  reading: Reading,
  chain: readonly Value[],
  settled: readonly boolean[],
  decisions: readonly boolean[],
  handOver: HandsOver,
  from?: number,
): Outcome {
  const { tracer, contract, path } = reading
  const walk = new Walk(tracer, decisions)
  const { things, answer } = handOver(walk, { method: contract.method, path })
  walk.handed = things
  let at = 0
  // Errors of later handlers end the request here: a `catch` around `next()` doesn't see them.
  const handOn = (next: number): never => {
    throw endOf(() => run(next))
  }
  const run = (next: number): never => {
    if (next >= chain.length) throw new End('passed')
    at = next
    walk.missedAfter = undefined
    walk.isSettled = settled[at] === true
    walk.isLast = from === undefined && at === chain.length - 1
    // `isStrict ? refuse : check(options)`
    const all = allOf(chain[next])
    const one = all.find((_, index) => index === all.length - 1 || walk.choose())!
    walk.below = filled(reading.below[(from ?? 0) + at] ?? path)
    const goOn = native(([error]) => {
      if (!error || (error.is === 'plain' && !error.value)) return handOn(next + 1)
      if (error.is === 'plain' && /^route/.test(String(error.value))) throw new End('open')
      throw new Thrown(error)
    })
    // `cors((request, give) => …)`: the function only provides settings.
    const around = one.is === 'function' && next < chain.length - 1 ? one.within?.split(' ')[0] : undefined
    const met = around && !wraps.test(around) ? outside(around) : one
    if (met.is !== 'function') {
      walk.meet(met, at === chain.length - 1 ? answers : goOn)
      throw new End('open')
    }
    // A CSRF token protects a form, but doesn't identify the sender.
    if (/[cx]srf/i.test(met.name ?? met.code.name) && next < chain.length - 1) return run(next + 1)
    if (next < chain.length - 1 && isBlind(tracer, met)) return run(next + 1)
    // Express calls middleware with four parameters only for errors.
    if (met.code.parameters.length === 4 && things.length === 2) return run(next + 1)
    walk.call(started(met, true), [...things, goOn])
    const said = answer?.()
    if (said) throw said
    throw new End(from === undefined && next === chain.length - 1 && !walk.isShown ? 'answered' : 'open')
  }
  const { how, status } = endOf(() => run(0))
  return { how, status, walk, isReached: at === chain.length - 1 }
}

const answers = native(() => {
  throw new End('answered')
})

function endOf(run: () => void): End {
  try {
    run()
  } catch (error) {
    if (error instanceof End) return error
    if (error instanceof Thrown) return new End('refused', statusOf(error.error))
    // An unexpected failure leaves the outcome open, and the route is still described.
  }
  return new End('open')
}

function statusOf(error: Thing): string | undefined {
  if (error.is !== 'object') return undefined
  for (const name of ['status', 'statusCode', 'code', 'httpStatus']) {
    const value = error.members.get(name)
    if (value?.is === 'plain' && /^[45]\d\d$/.test(String(value.value))) return String(value.value)
  }
  const name = error.type?.code.name ?? ''
  const message = error.members.get('message')
  if (refusal.test(`${name} ${message?.is === 'plain' ? message.value : ''}`)) return '401'
  return statusNamed(name) ?? '500'
}
