import type { signIns } from '../program/contract'
import { allOf, type Located, oneOf, outside, type Value } from '../program/values'
import type { Reading } from './routes'
import { statusNamed, statusOf } from './status'

/** What frameworks whose handlers are plain functions have in common. */

const asksForSignIn =
  /auth|login|signed|protect|jwt|token|permission|guard|session|role|admin|require.?user|verify/i

const nameOf = (value: Value): string => {
  const one = oneOf(value)
  if (one.is === 'function') return one.code.name
  return one.is === 'outside' ? one.path : one.is === 'type' ? one.code.name : ''
}

/** A guard of a package that asks for this sign-in. */
export const signIn = (name: keyof typeof signIns): Value => outside('sign-in', { data: name })

/** Follows handlers, those that only look at a request first, with what the framework hands them. */
export function followHandlers(
  reading: Reading,
  args: () => Value[],
  /** What a handler gives back, where that is an answer. */
  answer?: (value: Value) => void,
): void {
  const { tracer, contract, route, guards } = reading
  for (const handler of [...guards, ...route.handlers]) {
    const before = contract.security.size
    const one = oneOf(handler)
    const isLast = handler === route.handlers.at(-1)
    tracer.thrown = []
    if (one.is === 'function') {
      const value = tracer.call(one, args(), route.module)
      if (isLast) for (const part of allOf(value)) answer?.(part)
      noteSignIn(reading, one)
    } else if (one.is === 'outside' && one.path === 'sign-in')
      contract.signedIn(one.data as keyof typeof signIns)
    if (isLast) {
      contract.endStatus()
      if (one.is === 'function') contract.isFollowed = true
    } else {
      // What a guard answers is for requests that never reach the handler; only refusals are worth a word.
      if (
        asksForSignIn.test(nameOf(handler)) &&
        contract.security.size === before &&
        contract.security.size === 0
      ) {
        contract.gaps.add('auth-unknown')
      }
    }
    replyToErrors(reading)
  }
  if (contract.security.size > 0) contract.gaps.delete('auth-unknown')
}

/** Code that reads who sends a request says how: a bearer's token, or a name and a password. */
export function noteSignIn(
  { tracer, contract }: Pick<Reading, 'tracer' | 'contract'>,
  handler: Located<'function'>,
): void {
  const names = [...contract.header.members.keys()]
  if (contract.security.size > 0 || !names.some((name) => name.toLowerCase() === 'authorization')) return
  const { path } = handler.scope.module
  const source = tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  if (/\bbearer\b|jwt/i.test(source)) contract.signedIn('bearerAuth')
  else if (/\bbasic\b/i.test(source)) contract.signedIn('basicAuth')
  else contract.gaps.add('auth-unknown')
}

/** Errors with a status are answers, too. */
export function replyToErrors({ tracer, contract }: Pick<Reading, 'tracer' | 'contract'>): void {
  for (const error of tracer.thrown) {
    const status = statusOfError(error)
    if (status && !contract.replies.some((reply) => reply.status === status))
      contract.replies.push({ status })
  }
  tracer.thrown = []
}

export function statusOfError(error: Value): string | undefined {
  const one = oneOf(error)
  if (one.is === 'object') {
    for (const name of ['status', 'statusCode', 'status_code', 'code', 'httpStatus']) {
      const status = statusOf(one.members.get(name))
      if (status) return status
    }
    return one.type?.type.is === 'named' ? statusNamed(one.type.type.name) : undefined
  }
  return one.is === 'outside' ? statusNamed(one.path.replace(/\(\)$/, '').split('.').at(-1) ?? '') : undefined
}

/** Where an error is a result like any other, one with a status is an answer. */
export const answerToError =
  ({ contract }: Pick<Reading, 'contract'>) =>
  (value: Value): void => {
    const status = oneOf(value).is === 'object' ? statusOfError(value) : undefined
    if (status) contract.replies.push({ status })
  }

/** Functions among values, lists of them opened. */
export const handlersIn = (values: readonly Value[]): Value[] =>
  values.flatMap((value) => (value.is === 'list' ? handlersIn(value.items) : [value]))

/** The code that answers, for its name, its words and its place. */
export function codeOf(handlers: readonly Value[]): Located<'function'> | undefined {
  for (const handler of [...handlers].reverse()) {
    const one = oneOf(handler)
    if (one.is === 'function') return one
  }
  return undefined
}
