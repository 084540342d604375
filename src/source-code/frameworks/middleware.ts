import type { FunctionCode } from '../code'
import type { Contract, Reply } from '../program/contract'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { type Input, type Located, membersOf, oneOf, type Value } from '../program/values'
import { anonymousAt, onceFor } from '../sign-in/anonymous-requests'
import { asksForSignIn, demands, isHarmless, isLenient, meansAnonymous } from '../sign-in/names'
import { elsewhere, showAddress } from './addresses-seen'
import { isBlind, sourceOf } from './handler-code'
import { replyToErrors } from './replies'
import type { Reading } from './routes'
import { statusOfError } from './status'
import { nameOf, noteGuard, noteLooked, noteSignIn, readsWho } from './ways-to-sign-in'

// What stands before the handlers of frameworks whose handlers are plain functions: whether it asks for a sign-in.

/** A middleware must leave enough for the handler. */
const steps = 2000

/**
 * Follows one with what the framework hands it.
 * @param below what it sees of the address, if it stands before several
 */
export function followMiddleware(
  reading: Reading,
  handler: Value,
  below: string | undefined,
  args: () => Value[],
): void {
  const { tracer, contract, route } = reading
  if (isBlind(tracer, oneOf(handler))) return
  const { isCut } = contract
  showAddress(reading, below)
  tracer.thrown = []
  const replies = contract.replies.length
  const signedIn = contract.security.size
  const headers = new Set(contract.header.members.keys())
  const types = new Set(contract.bodyTypes)
  const before = [contract.query, contract.header, contract.body].map((input) => ({
    input,
    ...partsOf(input),
  }))
  // `app.use('/parcels/search', named)` is for one address, and what it wants is needed there.
  const isForMany = below !== undefined && !/^\/?$/.test(below)
  const forget = isForMany ? takenSoFar(contract) : undefined
  const one = oneOf(handler)
  const statuses = () => [
    ...contract.replies.slice(replies).map(({ status }) => status),
    ...tracer.thrown.map(statusOfError),
  ]
  // Some frameworks have said already what all of them do with an anonymous request.
  const isJudged = contract.guards.length > 0
  let isUnclear = false
  if (isJudged) {
    tracer.limited(steps, () => tracer.call(one, args(), route.module))
    // What it does for long is nothing that the handler answers.
    contract.isCut = isCut
    if (below !== undefined) for (const input of [contract.query, contract.body]) setRenewedAside(input)
  } else if (one.is === 'function') {
    tracer.limited(steps, () => tracer.call(one, args(), route.module))
    const outcome = outcomeFor(
      reading,
      one,
      statuses().find(isRefusal),
      contract.security.size > signedIn,
      args,
    )
    if (outcome === 'passed') {
      letPass(reading, one, replies)
      return
    }
    isUnclear = outcome === 'unclear'
    if (isUnclear) noteLooked(reading, one.scope.module)
    else if (!meansAnonymous.test(nameOf(one)) && !asksIfSet.test(sourceOf(tracer, one)))
      noteSignIn(reading, one)
  } else if (one.is === 'outside') tracer.call(one, args(), route.module)
  // It answers only those who have not signed in, with errors, or with what it would have said: `catch (error) { … }`.
  contract.endStatus()
  // `res.status(200).json({ next: '/consent' })` sends some away: what the operation gives, its handler says.
  const isOfOthers = ({ isUsual, status }: Reply) => isUsual || (isJudged && /^2/.test(status))
  const own = contract.replies.splice(replies).filter((one) => !isOfOthers(one))
  contract.replies.push(...own.map((one) => ({ ...one, isBefore: true, isByAddress: contract.isSeen })))
  if (contract.isSeen)
    for (const name of contract.header.members.keys())
      if (!headers.has(name)) contract.headersByAddress.add(name)
  // `if (!(await sso.check(req, res))) return`: code that isn't here may have refused it.
  const mayBeRefused = [...contract.handedTo].some((name) => !isHarmless(name))
  if (mayBeRefused && route.module.language === 'javascript') contract.gaps.add('auth-unknown')
  contract.handedTo.clear()
  // It hands the request on, whatever its method. What looks at the body of all of them does not mean that this one has any.
  contract.isHandedOn = false
  if (!takesBody(contract))
    for (const type of contract.bodyTypes) if (!types.has(type)) contract.bodyTypes.delete(type)
  // Middleware that cleans or logs all input requires none of it.
  for (const { input, ...parts } of before) Object.assign(input, parts)
  forget?.()
  if (isJudged) {
    replyToErrors(reading)
    return
  }
  noteWhetherItAsks(reading, one, { refuses: statuses(), isUnclear, isBefore: below !== undefined, args })
  if (one.is === 'function' && (contract.security.size > signedIn || contract.gaps.has('auth-unknown')))
    asking(tracer).add(one.code)
  replyToErrors(reading)
}

/**
 * `if (check(request.body, Owned).ok) …`: middleware for all routes checks whether a request has something, and the route
 * says what a body holds. Whether anybody has to send it is tried later.
 */
function takenSoFar({ query, body }: Contract): () => void {
  const { schema } = body
  const names = new Set(query.members.keys())
  return () => {
    if (schema) body.schema = schema
    else if (body.schema) {
      const { required: _, ...rest } = body.schema
      Object.assign(body, { schema: rest, takesMore: true })
    }
    for (const [name, one] of query.members)
      if (!names.has(name) && one.required) Object.assign(one, { required: undefined, isTested: true })
  }
}

/** `for (const name of ids) req.query[name] = Number(req.query[name])`: a route takes those that its handler reads. */
function setRenewedAside({ members, renewed, aside }: Input): void {
  for (const name of renewed) {
    const one = members.get(name)
    if (one?.required) continue
    if (one) aside.set(name, one)
    members.delete(name)
  }
  renewed.clear()
}

const partsOf = ({ isPassedOn, item, isMap }: Input) => ({ isPassedOn, item, isMap })

const isRefusal = (status: string | undefined) => /^40[13]$/.test(status ?? '')
const takesBody = ({ method }: Contract) => /^(?:POST|PUT|PATCH)$/.test(method)

/** What becomes of an anonymous request there, as far as code says it that is here. */
function outcomeFor(
  reading: Reading,
  one: Located<'function'>,
  refuses: string | undefined,
  isKnown: boolean,
  args: () => Value[],
): 'passed' | 'unclear' | undefined {
  const { contract, route } = reading
  if (route.module.language !== 'javascript' || isKnown) return undefined
  if (refuses !== '401' && !readsWho(contract.header) && !soundsLikeGuard(one)) return undefined
  const outcome = outcomeOf(reading, one, args())
  // A CSRF token protects a form, but doesn't identify the sender.
  if (outcome === 'passed' || /[cx]srf/i.test(nameOf(one))) return 'passed'
  const isToAsk = refuses === '401' && asksForSignIn(nameOf(one)) && !isToldOptional(one)
  return outcome !== 'refused' && refuses && !isToAsk ? 'unclear' : undefined
}

interface Met {
  refuses: readonly (string | undefined)[]
  isUnclear: boolean
  /** It stands before several addresses. */
  isBefore: boolean
  args: () => Value[]
}

function noteWhetherItAsks(reading: Reading, one: Value, { refuses, isUnclear, isBefore, args }: Met): void {
  const { tracer, contract, route } = reading
  const name = nameOf(one)
  const leads = refuses.some((status) => /^30[237]$/.test(status ?? '')) && leadsToSignIn(reading, one)
  const asks = asksForSignIn(name) || asksForSignIn(homeOf(one))
  // Whether it refuses anonymous requests, and doesn't only look for a user.
  const isStrict =
    (one.is !== 'function' && !/optional|maybe|anonymous/i.test(name)) ||
    refuses.includes('403') ||
    (leads && !isLenient(name))
  const isAsked =
    demands.test(name) || (isStrict && (asks || (refuses.includes('403') && looksAtPeople(reading, one))))
  const source = one.is === 'function' ? sourceOf(tracer, one) : ''
  if (meansAnonymous.test(name)) {
    contract.gaps.add('auth-unknown')
    contract.header.members.clear()
  } else if (isUnclear || asksIfSet.test(source)) contract.gaps.add('auth-unknown')
  else if (refuses.includes('401') || isAsked) noteGuard(reading, one)
  else if (isBefore && contract.isSeen && asksElsewhere(reading, one, args())) contract.isOpen = true
  else if (asks && !isLenient(name)) {
    // A middleware before it has read who sends the request. Of code that is here, what it does says more than its name.
    const isRead = route.module.language === 'javascript' && one.is === 'function'
    if (contract.lookedAt && !isRead) noteGuard(reading, one)
    else contract.gaps.add('auth-unknown')
  } else if (leads) contract.gaps.add('auth-unknown')
}

/** `if (!shop.signIn?.active) return next()`: a setting may turn the guard off. */
const asksIfSet =
  /\bif\s*\(\s*!\s*[\w.?]*(?:active|enabled?|require[ds]?)\s*\)\s*\{?\s*(?:return\s+|await\s+)*next\(\)/i

/** `auth.Middleware` is called by the file that it stands in. */
const homeOf = (value: Value): string => {
  const one = oneOf(value)
  const isNameless = one.is === 'function' && /^(?:middleware|handler?|use)$/i.test(one.name ?? one.code.name)
  return isNameless ? one.scope.module.path.split('/').slice(-2).join('/') : ''
}

/** `auth({ optional: true })` */
const isToldOptional = ({ scope }: Located<'function'>): boolean =>
  scope !== scope.module.scope &&
  [...scope.names.values()].some((told) =>
    [...membersOf(told)].some(
      ([name, { is, ...one }]) => /optional|anonymous/i.test(name) && 'value' in one && one.value === true,
    ),
  )

/** Such a name alone may mean something else: `connectAdminDatabase`. */
const soundsLikeGuard = (handler: Value): boolean =>
  asksForSignIn(nameOf(handler)) && !demands.test(nameOf(handler))

/** Middleware that reads the address may act differently for each one. */
function outcomeOf(
  reading: Reading,
  guard: Located<'function'>,
  args: Value[],
): ReturnType<typeof anonymousAt> {
  const find = () => anonymousAt(reading, guard, args, steps, true)
  return reading.contract.isSeen
    ? find()
    : onceFor(reading.tracer, `guards for all: ${reading.contract.method}`, guard, find)
}

/** It is no guard, though a later one may ask for what it has read. */
function letPass({ tracer, contract }: Reading, { scope }: Located<'function'>, replies: number): void {
  contract.endStatus()
  contract.replies.splice(replies)
  if (!/^(?:POST|PUT|PATCH)$/.test(contract.method)) contract.bodyTypes.clear()
  noteLooked({ tracer, contract }, scope.module)
}

/** Whether a middleware that let this address pass refuses others. */
function asksElsewhere(reading: Reading, guard: Value, args: Value[]): boolean {
  if (guard.is !== 'function') return false
  const { statuses, contract } = elsewhere(reading, guard, args, steps)
  return statuses.includes('401') || readsWho(contract.header)
}

/** The middleware that was seen to ask for a sign-in. */
const asking = once((): Set<FunctionCode> => new Set<FunctionCode>())

export function asksPeople(tracer: Tracing, guard: Value): boolean {
  const one = oneOf(guard)
  return one.is === 'function'
    ? asking(tracer).has(one.code)
    : one.is === 'outside' && /^(?:sign-in|passport\.authenticate\.named)$/.test(one.path)
}

/** Pages send people away to sign in, and don't answer 401. */
const leadsToSignIn = ({ tracer }: Reading, guard: Value): boolean =>
  guard.is === 'function' && /log_?in|sign_?in|session/i.test(sourceOf(tracer, guard))

/** A refusal for lack of a permission implies a signed-in user, unless guests are mentioned. */
function looksAtPeople({ tracer }: Reading, guard: Value): boolean {
  const source = guard.is === 'function' ? sourceOf(tracer, guard) : ''
  return (
    /user|session|role|claims|account|permission/i.test(source) && !/public|anonymous|guest/i.test(source)
  )
}
