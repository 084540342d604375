import type { FunctionCode } from '../code'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { type Located, oneOf, type Value } from '../program/values'
import { anonymousAt, onceFor } from '../sign-in/anonymous-requests'
import { asksForSignIn, demands, isLenient, meansAnonymous } from '../sign-in/names'
import { sourceOf } from './handler-code'
import type { Reading } from './routes'
import { statusOfError } from './status'
import { nameOf, noteGuard, noteLooked, noteSignIn, readsWho } from './ways-to-sign-in'

// Whether middleware asks for a sign-in, where its framework doesn't say what it does with an anonymous request: its
// name, its source and its answers tell.

/**
 * Follows one, and notes whether it asks for a sign-in.
 * @param leave what to do once it has been followed
 */
export function judgeByWords(
  reading: Reading,
  one: Value,
  args: () => Value[],
  steps: number,
  leave: () => void,
): 'passed' | undefined {
  const { tracer, contract, route } = reading
  const replies = contract.replies.length
  const signedIn = contract.security.size
  const statuses = () => [
    ...contract.replies.slice(replies).map(({ status }) => status),
    ...tracer.thrown.map(statusOfError),
  ]
  let isUnclear = false
  if (one.is === 'function') {
    tracer.limited(steps, () => tracer.call(one, args(), route.module))
    const refuses = statuses().find((status) => /^40[13]$/.test(status ?? ''))
    const isKnown = contract.security.size > signedIn
    const outcome = isKnown ? undefined : outcomeFor(reading, one, refuses, args, steps)
    if (outcome === 'passed') {
      letPass(reading, one, replies)
      return 'passed'
    }
    isUnclear = outcome === 'unclear'
    if (isUnclear) noteLooked(reading, one.scope.module)
    else if (!meansAnonymous.test(nameOf(one)) && !asksIfSet.test(sourceOf(tracer, one)))
      noteSignIn(reading, one)
  } else if (one.is === 'outside') tracer.call(one, args(), route.module)
  leave()
  noteWhetherItAsks(reading, one, statuses(), isUnclear)
  if (one.is === 'function' && (contract.security.size > signedIn || contract.gaps.has('auth-unknown')))
    asking(tracer).add(one.code)
  return undefined
}

/** What becomes of an anonymous request there, as far as code says it that is here. */
function outcomeFor(
  reading: Reading,
  one: Located<'function'>,
  refuses: string | undefined,
  args: () => Value[],
  steps: number,
): 'passed' | 'unclear' | undefined {
  const { contract, route } = reading
  const name = nameOf(one)
  const asks = asksForSignIn(name)
  if (route.module.language !== 'javascript') return undefined
  // A name like `connectAdminDatabase` alone may mean something else.
  if (refuses !== '401' && !readsWho(contract.header) && !(asks && !demands.test(name))) return undefined
  const outcome = outcomeOf(reading, one, args(), steps)
  // A CSRF token protects a form, but doesn't identify the sender.
  if (outcome === 'passed' || /[cx]srf/i.test(name)) return 'passed'
  return outcome !== 'refused' && refuses && !(refuses === '401' && asks) ? 'unclear' : undefined
}

/** Middleware that reads the address may act differently for each one. */
function outcomeOf(
  reading: Reading,
  guard: Located<'function'>,
  args: Value[],
  steps: number,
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

function noteWhetherItAsks(
  reading: Reading,
  one: Value,
  statuses: readonly (string | undefined)[],
  isUnclear: boolean,
): void {
  const { tracer, contract } = reading
  const name = nameOf(one)
  const asks = asksForSignIn(name)
  // Whether it refuses anonymous requests, and doesn't only look for a user.
  const isStrict =
    (one.is !== 'function' && !/optional|maybe|anonymous/i.test(name)) || statuses.includes('403')
  const isOptional = isUnclear || (one.is === 'function' && asksIfSet.test(sourceOf(tracer, one)))
  if (!isOptional && (statuses.includes('401') || demands.test(name) || (isStrict && asks)))
    noteGuard(reading, one)
  else if (isOptional || (asks && !isLenient(name))) contract.gaps.add('auth-unknown')
}

/** `if (!shop.signIn?.active) return next()`: a setting may turn the guard off. */
const asksIfSet =
  /\bif\s*\(\s*!\s*[\w.?]*(?:active|enabled?|require[ds]?)\s*\)\s*\{?\s*(?:return\s+|await\s+)*next\(\)/i

/** The middleware that was seen to ask for a sign-in. */
const asking = once((): Set<FunctionCode> => new Set<FunctionCode>())

export function asksPeople(tracer: Tracing, guard: Value): boolean {
  const one = oneOf(guard)
  return one.is === 'function' && asking(tracer).has(one.code)
}
