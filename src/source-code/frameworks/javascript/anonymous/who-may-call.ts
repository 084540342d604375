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

// Who may call a route of a script: its middleware and its handler are followed with an anonymous request, on one way
// after another.

/**
 * Follows what a route does, and judges who may call it.
 * @param args what the framework hands over, for those who describe the request
 */
export function followScript(
  reading: Reading,
  args: () => Value[],
  handOver: HandsOver,
  /** What a handler gives back, where that is an answer. */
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
  // What middleware puts there, such as `res.reply`, those that come after it find.
  const handed = args()
  const again = () => {
    for (const one of handed) for (const name of partsOfRequest) reading.tracer.put(one, name, undefined)
    forgetKeys(contract)
    return handed
  }
  followHandlers(reading, again, answer)
  // `?token=…` may be for something else, but not where its lack is refused like that.
  const isKey = keyParameter(contract) && contract.replies.some(({ status }) => status === '401')
  if (guard.does === 'answers' && isKey) guard.does = 'unknown'
  contract.gaps.delete('auth-unknown')
  contract.security.clear()
  for (const [name, one] of described) contract.security.set(name, one)
  if (described.length > 0) contract.guards.length = 0
}

/** `request.body.api_key`, which middleware has looked for, is no part of what the handler is sent. */
function forgetKeys({ body, bodyTypes }: Contract): void {
  const keys = [...body.members.keys()].filter((name) => isToken.test(name))
  for (const name of keys) body.members.delete(name)
  if (keys.length > 0 && !body.isUsed) bodyTypes.clear()
}

/** Whoever tidies or checks these puts them back: what they hold still came with the request. */
const partsOfRequest = 'body query params headers cookies file files method url path session'.split(' ')

/** So many ways are tried, and no more once that has taken so many steps. */
const [mostWays, mostSteps] = [32, 40_000]

interface Outcome {
  how: End['how']
  status: string | undefined
  walk: Walk
  /** It came to the handler. */
  isReached: boolean
}

/** All of them, unless there are too many. */
type Outcomes = Outcome[] & { isCut?: boolean }

/** What becomes of an anonymous request in all of its middleware, and in the handler. */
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

/** @param isOver whether no other way can change what the last one has told */
function waysThrough(
  follow: (decisions: readonly boolean[]) => Outcome,
  isOver: (last: Outcome, all: Outcomes) => boolean,
): Outcomes {
  const ways: Outcomes = []
  const open: boolean[][] = [[]]
  let steps = 0
  while (open.length > 0 && ways.length < mostWays && steps < mostSteps) {
    // Late decisions tell what a handler does, early ones what stands before it.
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

/** Whether a middleware hands on whatever comes: then nothing that it decides matters. */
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
  // `if (req.user) return next(); throw …` in middleware refuses whoever is not there, and so may a handler.
  const missed = ways.filter(
    ({ how, status, isReached, walk }) =>
      (walk.missedAfter !== undefined || /^40[13]$/.test(status ?? '')) &&
      (isReached ? how === 'refused' : how !== 'open'),
  )
  const isOpen = ways.some(({ how }) => how === 'open')
  // Of a handler that has more ways than these, one may answer.
  const isTold =
    !ways.isCut || missed.every(({ isReached, walk }) => !isReached || walk.isForWho) || isTriedOut(ways)
  if (answered.length === 0 && !isOpen && isTold && missed.length > 0) {
    const [by, ...or] = signInsOf(
      tracer,
      missed.map(({ walk }) => walk),
    )
    return { does: 'asks', ...(by && { by, or }) }
  }
  // A wrong password is refused, too: there, the same request would have been answered but for what isn't known.
  const isForWho = missed.some((one) =>
    answered.every((other) => parted(one, other) < (one.walk.missedAfter ?? 0)),
  )
  // A handler that never looks who sends a request, and finds nothing to answer it with, refuses nobody for that.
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
 * The first way is refused for who isn't there. Whatever it decided is decided otherwise on another one, and none of
 * them gets an answer: `catch (error) { return error instanceof Unavailable ? response.status(503) : … }`
 */
const isTriedOut = (ways: Outcomes): boolean =>
  /^40[13]$/.test(ways[0]!.status ?? '') &&
  ways.every(({ how }) => how === 'refused') &&
  ways[0]!.walk.taken.every((decision, at) => ways.some(({ walk }) => walk.taken[at] === !decision))

/** Some get their answer, and something that can't be read, or isn't known, may refuse others. */
function isUntold(ways: Outcomes): boolean {
  const answered = ways.filter(({ how, isReached }) => how === 'answered' && isReached)
  const isKept = ({ status, isReached, walk }: Outcome) =>
    !isReached && !walk.isSigningIn && /^40[13]$/.test(status ?? '')
  return answered.length > 0 && (ways.some(isKept) || answered.some(({ walk }) => walk.isUnsure))
}

/** After how many decisions two ways have parted. */
function parted(one: Outcome, other: Outcome): number {
  const at = one.walk.taken.findIndex((decision, index) => decision !== other.walk.taken[index])
  return at < 0 ? one.walk.taken.length : at
}

/** @param from where the first of these stands in the whole chain */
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
  // Who catches the errors of all that comes after him answers them, and changes nothing.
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
    // `cors((request, give) => …)`: the function is asked for settings.
    const around = one.is === 'function' && next < chain.length - 1 ? one.within?.split(' ')[0] : undefined
    const met = around && !wraps.test(around) ? outside(around) : one
    if (met.is !== 'function') {
      walk.meet(met, at === chain.length - 1 ? answers : goOn)
      throw new End('open')
    }
    // A token of a form shows that it is ours, and not who sends it.
    if (/[cx]srf/i.test(met.name ?? met.code.name) && next < chain.length - 1) return run(next + 1)
    if (next < chain.length - 1 && isBlind(tracer, met)) return run(next + 1)
    // Express hands errors to those with one parameter more.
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
    // What nobody here thought of costs what it tells, and not the route.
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
