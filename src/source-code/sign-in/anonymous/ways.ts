import { statusNamed, statusOfError } from '../../frameworks/status'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { allOf, type Value } from '../../program/values'
import { refusal } from '../refusing'
import { End, Thrown } from './ends'
import { isSignIn, statusIn, wordsIn } from './responses'
import { native, started, type Thing, textIn } from './things'
import { Walk } from './walk'
import type { Asked, HandsOver, Incomplete, Language, Way } from './way'

// Follows middleware and handlers with an anonymous request, along one execution path after another.

/** Limits: execution paths that are tried, and steps in all of them. */
const [mostWays, mostSteps] = [32, 40_000]

/** A program that has taken so many steps has many routes: each of the others gets fewer, so that its scan ends soon. */
const [allSteps, fewSteps] = [3_000_000, 8000]
const spent = new WeakMap<Tracing, number>()

/** Middleware before a handler, or a function on its own. */
export interface Chain {
  language: Language
  handOver: HandsOver
  asked: Asked
  /** In the order in which a request meets them. */
  functions: readonly Value[]
  /** One of them that makes what those after it get, such as a context of the program's own. */
  adapter?: Value
  /** What each sees of the address, without the path it is mounted at. */
  below?: readonly string[]
  /** The last function answers all requests that reach it. */
  hasHandler: boolean
  /** It stands before several operations. */
  isForAll?: boolean
  /** The request is of somebody who has signed in. */
  incomplete?: Incomplete
}

/** What answers each operation, without the middleware that stands before several. */
export const handlers = new WeakMap<Contract, Chain>()
/** What its decorators do around a handler that would answer at once, and what it depends on. */
export const beside = new WeakMap<Contract, Chain[]>()

export interface Outcome {
  how: End['how']
  status: string | undefined
  /** What the function has returned, if that is all that it did. */
  value: Thing | undefined
  way: Way
  /** The request reached the last function. */
  isReached: boolean
}

/**
 * `isCut`: there are tests of which only one outcome was tried. `areMany`: of so many execution paths, those that were
 * tried may not show all that can happen.
 */
export type Outcomes = Outcome[] & { isCut?: boolean; areMany?: boolean }

/** @param isOver whether the outcomes so far settle the verdict */
export function waysThrough(
  tracer: Tracing,
  chain: Chain,
  isOver: (last: Outcome, all: Outcomes) => boolean = () => false,
): Outcomes {
  const { contract, thrown } = tracer
  tracer.contract = contract.anonymous()
  try {
    const last = chain.functions.length - 1
    const settled = chain.functions.map(
      (one, at) => at < last && allOf(one).every((each) => letsAllPass(tracer, chain, each, at)),
    )
    return allWays(tracer, (decisions) => follow(tracer, chain, settled, decisions), isOver)
  } finally {
    tracer.contract = contract
    tracer.thrown = thrown
  }
}

/** Limits for requests that lack an input, which only help to tell which of them are needed. */
const allOfThem = 1_000_000
/** Go tests the error of each call, and so has more execution paths. */
const limitsOf = ({ hasZeros }: Language) => (hasZeros ? [64, 10_000] : [16, 3000]) as [number, number]
const patience = 8
const spentOnThem = new WeakMap<Tracing, number>()

/** Follows a signed-in request that lacks something, until one of its execution paths ends well or can't be read. */
export function waysWithout(
  tracer: Tracing,
  chain: Chain & { incomplete: Incomplete },
  isOver: (last: Outcome) => boolean,
): Outcomes {
  const { contract, thrown } = tracer
  const ways: Outcomes = []
  const open: (readonly boolean[])[] = [[]]
  const tried = new Map<object, Set<boolean>>()
  let steps = spentOnThem.get(tracer) ?? 0
  const [mostIncomplete, fewerSteps] = limitsOf(chain.language)
  const start = steps
  /** Where all have failed so far for what is missing, a few more settle it. */
  const isPromising = () => ways.some(({ way }) => way.missedAfter !== undefined)
  const isLeft = () =>
    steps < allOfThem && steps - start < (isPromising() ? fewerSteps * patience : fewerSteps)
  tracer.contract = contract.anonymous()
  try {
    while (open.length > 0 && ways.length < mostIncomplete && isLeft()) {
      // What decides whether it fails may stand early or late.
      const decisions = (ways.length % 2 === 0 ? open.pop() : open.shift())!
      const one = follow(tracer, chain, [], decisions)
      ways.push(one)
      steps += one.way.steps
      if (isOver(one)) return ways
      const { taken, places, missedAfter = taken.length } = one.way
      for (let at = decisions.length; at < taken.length; at++) {
        // How a refusal is written is followed for both outcomes of each test, not for all their combinations.
        const place = chain.language.hasZeros && at >= missedAfter ? places[at] : undefined
        const outcomes = place && (tried.get(place) ?? new Set())
        if (outcomes?.has(!taken[at])) continue
        if (place) tried.set(place, outcomes!.add(!taken[at]).add(taken[at]!))
        open.push([...taken.slice(0, at), !taken[at]])
      }
    }
    ways.isCut = open.length > 0
    return ways
  } finally {
    spentOnThem.set(tracer, steps)
    tracer.contract = contract
    tracer.thrown = thrown
  }
}

/** Decisions that lead to an execution path that is still to be tried, and where the last of them is taken. */
interface Branch {
  decisions: readonly boolean[]
  place: object | undefined
}

/** Tries both outcomes of each test, but not all their combinations. */
function allWays(
  tracer: Tracing,
  follow: (decisions: readonly boolean[]) => Outcome,
  isOver: (last: Outcome, all: Outcomes) => boolean,
): Outcomes {
  const ways: Outcomes = []
  let open: Branch[] = [{ decisions: [], place: undefined }]
  const tried = new Map<object, Set<boolean>>()
  const isNew = ({ place, decisions }: Branch) => !place || tried.get(place)?.has(decisions.at(-1)!) !== true
  let [steps, left] = [0, 0]
  const before = spent.get(tracer) ?? 0
  const most = before > allSteps ? fewSteps : mostSteps
  while (open.length > 0 && ways.length < mostWays && steps < most) {
    // Late decisions are mostly the handler's, early ones the middleware's.
    const { decisions } = (ways.length % 3 === 2 ? open.shift() : open.pop())!
    const one = follow(decisions)
    ways.push(one)
    if (isOver(one, ways)) break
    steps += one.way.steps
    const { taken, places } = one.way
    for (const [at, place] of places.entries())
      if (place) tried.set(place, (tried.get(place) ?? new Set()).add(taken[at]!))
    for (let at = decisions.length; at < taken.length; at++)
      open.push({ decisions: [...taken.slice(0, at), !taken[at]], place: places[at] })
    const untried = open.filter(isNew)
    left += open.length - untried.length
    open = untried
  }
  spent.set(tracer, before + steps)
  ways.isCut = open.length > 0
  ways.areMany = ways.length + open.length + left > mostWays
  return ways
}

const passing = new WeakMap<Tracing, Map<unknown, Map<unknown, boolean>>>()

/** The same of what makes the context for all others, which stands in the chain of each of them, by address. */
const adapting = new WeakMap<Value, Map<string, boolean>>()

/** Whether a middleware always calls `next`, so that its decisions don't matter. */
function letsAllPass(tracer: Tracing, chain: Chain, one: Value, at: number): boolean {
  if (one.is !== 'function') return true
  const all = passing.get(tracer) ?? new Map()
  passing.set(tracer, all)
  const known = all.get(one.code) ?? new Map<unknown, boolean>()
  all.set(one.code, known)
  const below = chain.below?.slice(at, at + 1)
  const { adapter, functions, asked } = chain
  const there = one === adapter ? (adapting.get(one) ?? new Map<string, boolean>()) : undefined
  if (there) adapting.set(one, there)
  const address = `${asked.method} ${asked.path}`
  const found = known.get(one.scope) ?? there?.get(address)
  if (found !== undefined) return found
  const isBehind = adapter !== undefined && functions.indexOf(adapter) < at
  const alone: Chain = {
    ...chain,
    functions: isBehind ? [adapter, one] : [one],
    hasHandler: false,
    ...(below && { below }),
  }
  let isOfRoute = false
  const ways = allWays(
    tracer,
    (decisions) => {
      const found = follow(tracer, alone, [false], decisions)
      isOfRoute ||= found.way.isOfRoute
      return found
    },
    ({ how, isReached }) => how !== 'passed' && isReached,
  )
  const passes = ways.every(({ how, isReached }) => how === 'passed' || !isReached)
  if (isOfRoute) there?.set(address, passes)
  else known.set(one.scope, passes)
  return passes
}

function follow(
  tracer: Tracing,
  { language, handOver, asked, functions, below, hasHandler, incomplete }: Chain,
  settled: readonly boolean[],
  decisions: readonly boolean[],
): Outcome {
  const way = new Walk(tracer, language, decisions, incomplete)
  const { request, args, self, answer } = handOver(way, asked)
  way.request = request
  const last = functions.length - 1
  let at = 0
  // Errors of later handlers end the request here: a `catch` around `next()` doesn't see them.
  const handOn = (next: number): never => {
    throw endOf(() => run(next))
  }
  const run = (next: number): never => {
    if (next > last) throw new End('passed')
    at = next
    way.enterMiddleware()
    way.isSettled = settled[at] === true
    way.isLast = hasHandler && at === last
    // `isStrict ? refuse : check(options)`
    const all = allOf(functions[next])
    const one = all.find((_, index) => index === all.length - 1 || way.choose())!
    way.below = below?.[at] ?? asked.path
    const goOn = native(([error]) => {
      if (!error || way.isRequest(error) || (error.is === 'plain' && !error.value)) return handOn(next + 1)
      if (error.is === 'plain' && /^route/.test(String(error.value))) throw new End('open')
      throw new Thrown(error)
    })
    if (one.is !== 'function') {
      way.meet(one, way.isLast ? answers : goOn)
      throw new End('open')
    }
    const given = way.call(started(one, true), args(one, goOn), self)
    const end = answer?.(given)
    // `before_request` hands nothing on: what it lets pass meets the next one.
    if (end?.how === 'passed' && at === next && next < last) return handOn(next + 1)
    // Go answers what middleware has neither answered nor handed on.
    const isAnswered = way.isLast || (language.hasZeros && way.missedAfter !== undefined)
    throw end ?? new End(isAnswered && !way.isShown ? 'answered' : 'open', undefined, given)
  }
  const { how, status, value } = endOf(() => run(0))
  return { how, status, value, way, isReached: at === last }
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

/** The status of an error that a program throws. */
function statusOf(error: Thing): string | undefined {
  if (error.is === 'started') return statusOfError(error.value)
  if (error.is !== 'object') return undefined
  for (const name of ['status', 'statusCode', 'status_code', 'code', 'httpStatus']) {
    const status = statusIn(error.members.get(name))
    if (status && status >= '400') return status
  }
  const name = error.type?.code.name ?? textIn(error.members.get('name')) ?? ''
  const message = error.members.get('message')
  // `raise Redirect(url_for('authenticate'))`
  if (/redirect/i.test(name) && isSignIn.test(wordsIn(message))) return '401'
  if (refusal.test(`${name} ${message?.is === 'plain' ? message.value : ''}`)) return '401'
  return statusNamed(name) ?? '500'
}
