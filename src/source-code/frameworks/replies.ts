import type { Contract, Reply } from '../program/contract'
import type { Call, Tracing } from '../program/natives'
import { once } from '../program/once'
import { object, oneOf, outside, type Value } from '../program/values'
import { isEmpty } from '../types/left-open'
import { followedApart } from './followed-apart'
import type { Reading } from './routes'
import { statusOf, statusOfError } from './status'

const errorHandlers = once((): ((error: Value) => void)[] => [])

/** `app.onError((error, context) => …)`, which answers what handlers throw. */
export function noteErrorHandler({ tracer, module }: Call, handler: Value, given: readonly string[]): void {
  const args = given.map((one) => outside(one))
  errorHandlers(tracer).push((error) => tracer.call(handler, [error, ...args], module))
}

/** What the program's own handler answers to an error, if that is the only one and has one status for it. */
function saidOfError(tracer: Tracing, error: Value): readonly Reply[] {
  const [answer, ...others] = errorHandlers(tracer)
  if (!answer || others.length > 0) return []
  const { contract: own } = followedApart(tracer, tracer.contract.anonymous(), mostSteps, () => answer(error))
  const isOne = !own.isStatusOpen && new Set(own.replies.map(({ status }) => status)).size === 1
  return isOne ? own.replies : []
}
const mostSteps = 2000

/** Errors with a status are answers, too. */
export function replyToErrors({ tracer, contract }: Pick<Reading, 'tracer' | 'contract'>): void {
  for (const error of tracer.thrown) {
    const said = saidOfError(tracer, error)
    // `{ code: 401, message: 'Who?' }` with the usual status is an answer like any other.
    const isUsual = said[0]?.status.startsWith('2')
    if (isUsual) contract.replies.push(...said)
    const status = isUsual ? undefined : statusOfError(error) && (said[0]?.status ?? statusOfError(error))
    if (status && !contract.replies.some((reply) => reply.status === status))
      contract.replies.push({ status })
  }
  tracer.thrown = []
}

/** `const error = new Error('No such car'); error.statusCode = 404` */
export function noteStatuses({ tracer, route }: Reading): void {
  tracer.thrown = tracer.thrown.map((error) => {
    const one = oneOf(error)
    if (one.is !== 'outside' || !/Error\(\)$/.test(one.path) || statusOfError(one)) return error
    const said = ['statusCode', 'status'].map((name) => tracer.member(one, name, route.module))
    const status = said.find((value) => statusOf(value))
    return status ? object([['statusCode', status]]) : error
  })
}

/** Where an error is a result like any other, one with a status is an answer. */
export const answerToError =
  ({ contract }: Pick<Reading, 'contract'>) =>
  (value: Value): void => {
    const status = oneOf(value).is === 'object' ? statusOfError(value) : undefined
    if (status) contract.replies.push({ status })
  }

/**
 * What a schema promises is all there is to say of its statuses: the code only adds others, and says what is sent where
 * the schema allows anything.
 */
export function keepPromises({ replies, gaps }: Contract, follow: () => void): void {
  const promises = [...replies]
  const firm = promises.filter(({ schema }) => !schema || !isEmpty(schema))
  const isKnown = !gaps.has('response-schema-unknown') && firm.some(({ status }) => /^2/.test(status))
  follow()
  if (isKnown) gaps.delete('response-schema-unknown')
  const told = replies.slice(promises.length)
  const isTold = (one: Reply) => told.some(({ status, mediaType }) => mediaType && status === one.status)
  const kept = promises.filter((one) => firm.includes(one) || !isTold(one))
  const promised = new Set(kept.map(({ status }) => status))
  replies.splice(0, replies.length, ...kept, ...told.filter(({ status }) => !promised.has(status)))
}
