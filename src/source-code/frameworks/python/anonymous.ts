import type { Expression, FunctionCode, Parameter, Statement, Way } from '../../code'
import { anyRequest } from '../../libraries/python-requests'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, Scope, typedIn, unknown } from '../../program/values'
import { statusOfError } from '../status'
import {
  byOfFile,
  type Fact,
  type Facts,
  factOf,
  holdsFor,
  isNothing,
  isOfUser,
  knownOf,
  nameOfCall,
  nothing,
  type Outcome,
  type Place,
  plainFact,
} from './anonymous-values'
import { isAside, leadsToSignIn, leaves, saysError, saysRefusal, saysUnauthorized } from './words'

// Middleware, dependencies, decorators and handlers of Python are followed here with an anonymous request: one without
// headers, cookies or a session that would show who sends it.

const deepest = 8
const mostSteps = 5000
const mostCalls = 300

interface Walk {
  tracer: Tracing
  /** So many functions may still be followed. */
  left: number
  /** The functions that we are in. */
  around: FunctionCode[]
}

/** @param given what the function is called with, by the names of its parameters */
export function anonymousIn(tracer: Tracing, one: Located<'function'>, given: Facts): Outcome {
  const { contract, thrown } = tracer
  tracer.contract = contract.anonymous()
  try {
    const walk: Walk = { tracer, left: mostCalls, around: [] }
    return tracer.limited(mostSteps, () => outcomeOf(walk, one, given))
  } finally {
    tracer.contract = contract
    tracer.thrown = thrown
  }
}

/** Outcomes are kept, since mostly one function reads the user for all handlers. */
const known = once((): Map<FunctionCode, Map<string, Outcome>> => new Map())

function outcomeOf(walk: Walk, one: Located<'function'>, given: Facts): Outcome {
  const { tracer, around } = walk
  // A closure may capture other values each time.
  const isShared = one.scope === one.scope.module.scope && one.self?.is !== 'object'
  const own = known(tracer).get(one.code) ?? new Map<string, Outcome>()
  known(tracer).set(one.code, own)
  const key = [...given].join()
  const before = isShared ? own.get(key) : undefined
  if (before) return before
  if (around.length > deepest || around.includes(one.code) || walk.left-- <= 0) return { askedOf: [] }
  const { contract } = tracer
  const { isSeen } = contract
  contract.isSeen = false
  around.push(one.code)
  const found = followed(walk, one, given)
  around.pop()
  // A function that reads the address may act differently for another one.
  if (!contract.isSeen) own.set(key, found)
  contract.isSeen ||= isSeen
  return found
}

function followed(walk: Walk, one: Located<'function'>, given: Facts): Outcome {
  const { tracer } = walk
  const { code, self } = one
  const scope = new Scope(one.scope.module, one.scope, self)
  if (code.receiver?.name && self) scope.names.set(code.receiver.name, self)
  const facts = new Map(code.parameters.map((one) => [one.name, given.get(one.name) ?? usualFact(one)]))
  for (const { name, type } of code.parameters) {
    const isRequest = facts.get(name) === 'request'
    const typed = isRequest ? anyRequest : type ? tracer.instance(typedIn(scope, type)) : unknown
    scope.names.set(name, isNothing(facts.get(name)) ? nothing : typed)
  }
  const place: Place = {
    enter: (other, given) => outcomeOf(walk, other, given),
    ...{ tracer, one, given, scope, facts, made: new Map(), ends: [], by: undefined },
    ...{ askedOf: new Set(), hasAsked: [...given.values()].some(isOfUser), isApart: false },
    ...{ isOfUser: false, isCaught: false, isOver: false },
  }
  if (!follow(place, bodyOf(code))) place.ends.push({ does: 'gives', fact: 'nothing', isCaught: false })
  return outcomeIn(place)
}

/** The parser wraps the body of a generator in a `return`. */
function bodyOf({ body }: FunctionCode): readonly Statement[] {
  const [only] = body
  return only?.is === 'return' && only.value?.is === 'block' && body.length === 1 ? only.value.body : body
}

function outcomeIn(place: Place): Outcome {
  const { ends, askedOf } = place
  const refusals = ends.filter(({ does }) => does === 'refuses')
  // `except InvalidToken: raise Unauthorized()`: a package was given nothing, and so has failed.
  const isAnswered = refusals.some(({ isCaught }) => isCaught)
  const gifts = ends.filter(({ does, fact }) => does === 'gives' && !(isAnswered && fact === 'vain'))
  const [first] = gifts
  const gives = gifts.every(({ fact }) => fact === first?.fact)
    ? first?.fact
    : gifts.every(({ fact }) => isNothing(fact))
      ? 'missing'
      : undefined
  const by = place.by ?? (refusals.length > 0 && gifts.length === 0 ? byOfFile(place) : undefined)
  return {
    ...(refusals.length > 0 && { refuses: gifts.length > 0 ? 'sometimes' : 'always' }),
    ...(ends.some(({ does }) => does === 'may refuse') && { mayRefuse: true }),
    ...(gives && { gives }),
    ...(by && { by }),
    askedOf: [...askedOf],
  }
}

/** A parameter without an argument: the request, by its name, or the default value. */
function usualFact({ name, type, value }: Parameter): Fact {
  const isRequest = !type || (type.is === 'named' && /(?:^|\.)(?:Http|WSGI|ASGI)?Request$/.test(type.name))
  return isRequest && /^_?(?:http_)?req(?:uest)?$/.test(name) ? 'request' : value && plainFact(value)
}

/** What a package returns for a variable is no refusal yet. */
function foundBy(place: Place, value: Expression): Fact {
  const { askedOf } = place
  place.askedOf = new Set()
  const fact = factOf(place, value)
  place.askedOf = askedOf
  return fact
}

/** Follows statements until all ways have ended; answers whether they have. */
function follow(place: Place, body: readonly Statement[]): boolean {
  const { facts, scope, ends, tracer } = place
  let isLeft = false
  for (const [at, one] of body.entries()) {
    // After a `return` within `try`, only what catches its errors is reached.
    if (isLeft && !isCatch(one)) return true
    if (tracer.isSpent) {
      ends.push({ does: 'gives', isCaught: false })
      return true
    }
    if (one.is === 'let' || (one.is === 'set' && one.to.is === 'name')) {
      const name = one.is === 'let' ? one.to : one.to.is === 'name' ? one.to.name : ''
      if (!one.value || typeof name !== 'string') continue
      const fact = foundBy(place, one.value)
      facts.set(name, fact)
      place.made.set(name, one.value)
      scope.names.set(name, isNothing(fact) ? nothing : unknown)
    } else if (one.is === 'do' || one.is === 'set') {
      if (one.is === 'set') foundBy(place, one.value)
      else factOf(place, one.value)
      if (one.is === 'do' && aborts.test(nameOfCall(one.value))) return end(place, one.value)
    } else if (one.is === 'return' || one.is === 'give') {
      const fact = one.value && factOf(place, one.value)
      if (place.isOver) return true
      const said = JSON.stringify(one.value ?? '')
      const isRefusal =
        (place.isApart && leadsToSignIn.test(said)) ||
        (place.hasAsked && one.value?.is !== 'name' && saysRefusal.test(said))
      const isMissing = fact === 'nothing' && place.hasAsked
      const gives = isMissing ? 'missing' : one.value ? fact : 'nothing'
      const does = isRefusal ? 'refuses' : saysError.test(said) ? 'fails' : 'gives'
      ends.push({ does, fact: gives, isCaught: place.isCaught })
      return true
    } else if (one.is === 'throw') return end(place, one.value)
    else if (one.is === 'ways') {
      if (choose(place, one.ways)) return true
    } else if (one.is === 'each') {
      // There may be nothing to go through.
      choose(place, [{ when: { is: 'other', parts: [] }, body: one.body }])
    } else if (one.is === 'block') {
      const { isCaught } = place
      place.isCaught ||= one.catches !== undefined
      const isOver = follow(place, one.body) || place.isOver
      place.isCaught = isCaught
      // What fails within `try` goes on in `except`.
      place.isOver = false
      isLeft ||= isOver && one.catches === undefined
      if (isLeft && !isCatch(body[at + 1])) return true
    }
    if (place.isOver) return true
  }
  return isLeft
}

const isCatch = (one: Statement | undefined) => one?.is === 'block' && one.catches !== undefined

/** `abort(401)`, `self.permission_denied(request)` */
const aborts = /^(?:abort|permission_denied|not_authenticated|handle_no_permission)$/

/** An error ends the way: it refuses the request for who sends it, or fails for something else. */
function end(place: Place, why: Expression | undefined): true {
  const { made, ends, hasAsked, isCaught } = place
  const error = why?.is === 'name' ? (made.get(why.name) ?? why) : why
  const said = JSON.stringify(error ?? '')
  const isRefusal = () =>
    saysRefusal.test(said) ||
    leadsToSignIn.test(said) ||
    (error !== undefined && /^40[13]$/.test(statusOfError(knownOf(place, error)) ?? ''))
  const does = hasAsked && isRefusal() ? 'refuses' : saysUnauthorized.test(said) ? 'may refuse' : 'fails'
  ends.push({ does, isCaught })
  return true
}

/** The way whose test holds is taken, or any of those that only the running program can tell apart. */
function choose(place: Place, ways: readonly Way[]): boolean {
  const { facts } = place
  const before = new Map(facts)
  const after: Map<string, Fact>[] = []
  let isTold = false
  for (const { when, body } of ways) {
    place.isOfUser = false
    const holds = when ? holdsFor(place, when) : true
    const { isApart, isOfUser: isAboutUser, hasAsked } = place
    if (place.isOver) return true
    if (holds === false) {
      // That branch has handled signed-in users.
      if (isAboutUser && leaves(body)) place.isApart = true
      continue
    }
    place.isApart ||= holds === true && isAboutUser
    const isForOthers = when !== undefined && isAside.test(JSON.stringify(when))
    if (isForOthers) place.hasAsked = false
    const isOver = follow(place, body)
    place.isOver = false
    place.isApart = isApart
    if (isForOthers) place.hasAsked = hasAsked
    if (!isOver) after.push(new Map(facts))
    restore(facts, before)
    isTold = holds === true
    if (isTold) break
  }
  if (!isTold) after.push(before)
  const [first, ...others] = after
  if (!first) return true
  restore(facts, first)
  for (const other of others)
    for (const [name, fact] of other) if (facts.get(name) !== fact) facts.set(name, undefined)
  return false
}

function restore(facts: Map<string, Fact>, from: ReadonlyMap<string, Fact>): void {
  facts.clear()
  for (const [name, fact] of from) facts.set(name, fact)
}
