import { noteTokenCookie } from '../libraries/script-sessions'
import { alsoUsual, partlyKnown } from '../program/partly-known'
import { allOf, type Located, oneOf, type Value } from '../program/values'
import { anonymousAt } from '../sign-in/anonymous-requests'
import { meansAnonymous } from '../sign-in/names'
import { guardFor } from './exceptional-guards'
import { sourceOf } from './handler-code'
import { followMiddleware } from './middleware'
import { followUnlessRepeated } from './repeated-middleware'
import { noteStatuses, replyToErrors } from './replies'
import type { Reading } from './routes'
import { statusOfError } from './status'
import { keyParameter, nameOf, noteSignIn, readsWho, signInAs } from './ways-to-sign-in'

/** Follows what a route does, where handlers are plain functions: first its middleware, then the one that answers. */
export function followHandlers(
  reading: Reading,
  /** What the framework hands to each; those before the last one may get less. */
  args: (isLast: boolean) => Value[],
  /** Takes the handler's return value, where that is the response. */
  answer?: (value: Value) => void,
): void {
  const { contract, route, path } = reading
  for (const one of args(true)) if (one.is === 'outside') contract.handed.add(one.path)
  const follow = (one: Value, below?: string) =>
    followUnlessRepeated(contract, one, () => followMiddleware(reading, one, below, () => args(false)))
  for (const [at, guard] of reading.guards.entries()) {
    const left = guardFor(guard, { path, method: contract.method, below: reading.below[at] ?? path })
    if (left) follow(left, reading.below[at])
  }
  for (const one of route.handlers.slice(0, -1)) follow(one)
  const last = route.handlers.at(-1)
  if (last) followAnswer(reading, last, args(true), answer)
  if (route.module.language === 'javascript') noteTokenCookie(reading)
  if (contract.security.size > 0) contract.gaps.delete('auth-unknown')
}

function followAnswer(
  reading: Reading,
  handler: Value,
  args: Value[],
  answer: ((value: Value) => void) | undefined,
): void {
  const { tracer, contract, route } = reading
  contract.seen = undefined
  contract.isSeen = false
  tracer.thrown = []
  const wasShown = contract.isShown
  contract.isShown = false
  const one = oneOf(handler)
  if (one.is === 'function') {
    const [replies, signedIn] = [contract.replies.length, contract.security.size]
    const value = tracer.call(one, args, route.module)
    if (answer) {
      const usual = alsoUsual(tracer).get(value)
      for (const part of [...allOf(value), ...(usual ? [usual] : [])]) answer(part)
      if (partlyKnown(tracer).has(value)) contract.gaps.add('response-schema-unknown')
      // No code that can be read has answered it.
      contract.isHandedOn ||=
        contract.replies.length === 0 || allOf(value).some((part) => isAnsweredElsewhere(reading, part))
    }
    // Some frameworks have said already what it does with an anonymous request.
    const isJudged = contract.guards.length > 0
    const isOptional =
      !isJudged &&
      signedIn === 0 &&
      contract.security.size === 0 &&
      mayBeAnonymous(reading, one, args, replies)
    if (!isJudged && !isOptional && !meansAnonymous.test(nameOf(one))) noteSignIn(reading, one)
    contract.isFollowed = true
  } else if (one.is === 'outside') tracer.call(one, args, route.module)
  contract.handedTo.clear()
  contract.endStatus()
  // Code that was passed the whole request may read its body.
  contract.isBodyElsewhere ||= contract.isShown
  contract.isShown ||= wasShown
  if (route.module.language === 'javascript') noteStatuses(reading)
  replyToErrors(reading)
}

const steps = 5000

/** Whether a handler that reads credentials may also answer anonymous requests; if not, notes the way to sign in. */
function mayBeAnonymous(reading: Reading, one: Located<'function'>, args: Value[], replies: number): boolean {
  const { tracer, contract, route } = reading
  const statuses = [
    ...contract.replies.slice(replies).map(({ status }) => status),
    ...tracer.thrown.map(statusOfError),
  ]
  const refuses = statuses.some((status) => /^40[13]$/.test(status ?? ''))
  if (route.module.language !== 'javascript' || !(refuses || readsWho(contract.header))) return false
  const key = keyParameter(contract)
  const outcome = anonymousAt(reading, one, args, steps)
  if (outcome === 'refused' && refuses)
    signInAs(contract, (key ? '' : contract.lookedAt) + sourceOf(tracer, one), key)
  const isOptional = outcome === 'answered' || !refuses
  if (isOptional) contract.gaps.add('auth-unknown')
  return isOptional
}

/** `return adapter.handle(request)`: code that can't be read gets the request, and answers it. */
const isAnsweredElsewhere = ({ contract }: Reading, value: Value): boolean =>
  value.is === 'outside' &&
  value.data === undefined &&
  !value.args?.some(({ is }) => is === 'function') &&
  (value.args ?? []).some((one) => one.is === 'outside' && contract.handed.has(one.path))
