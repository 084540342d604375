import { contentOf } from '../program/content'
import type { Contract, Reply } from '../program/contract'
import type { Call, Tracing } from '../program/natives'
import { once } from '../program/once'
import { keyOf, object, oneOf, outside, type Value } from '../program/values'
import { isEmpty } from '../types/left-open'
import { followedApart } from './followed-apart'
import type { Reading } from './routes'
import { statusOf, statusOfError } from './status'

/** What answers errors: all, or those of one class, told by its key. */
interface ErrorHandler {
  of?: string
  answer(error: Value): void
  /** What it has said to errors so far, by all that is known of each. */
  said: Map<string, readonly Reply[]>
}

const errorHandlers = once((): ErrorHandler[] => [])

/** `app.onError((error, context) => …)`, which answers what handlers throw. */
export function noteErrorHandler({ tracer, module }: Call, handler: Value, given: readonly string[]): void {
  const args = given.map((one) => outside(one))
  errorHandlers(tracer).push({
    answer: (error) => tracer.call(handler, [error, ...args], module),
    said: new Map(),
  })
}

/** `@app.exception_handler(NotHere)` answers errors of that class, and of those below it. */
export const noteHandlerOf = (tracer: Tracing, of: string, answer: ErrorHandler['answer']): void =>
  void errorHandlers(tracer).push({ of, answer, said: new Map() })

function handlerFor(tracer: Tracing, error: Value): ErrorHandler | undefined {
  const all = errorHandlers(tracer)
  const one = oneOf(error)
  let typed = all.length > 0 && one.is === 'object' && one.type ? [one.type] : []
  for (let depth = 0; typed.length > 0 && depth < 10; depth++) {
    const classes = typed.flatMap((type) => {
      const meaning = tracer.meanings.of(type)
      return meaning.is === 'defined' ? [meaning] : []
    })
    const keys = classes.map(({ code, module }) => keyOf({ is: 'type', code, module, statics: new Map() }))
    const found = all.findLast(({ of }) => of !== undefined && keys.includes(of))
    if (found) return found
    typed = classes.flatMap((meaning) => tracer.meanings.bases(meaning))
  }
  const [only, ...others] = all
  return others.length === 0 && only?.of === undefined ? only : undefined
}

/** What the program's own handler answers to an error, if it has one status for it. */
function saidBy(tracer: Tracing, { answer, said }: ErrorHandler, error: Value): readonly Reply[] {
  const key = contentOf(tracer, error)
  const known = said.get(key)
  if (known) return known
  const { contract: own } = followedApart(tracer, tracer.contract.anonymous(), mostSteps, () => answer(error))
  const isOne = !own.isStatusOpen && new Set(own.replies.map(({ status }) => status)).size === 1
  const replies = isOne ? own.replies : []
  if (!own.asksMethod && !own.isSeen) said.set(key, replies)
  return replies
}
const mostSteps = 2000

/** Errors with a status are answers, too. */
export function replyToErrors({ tracer, contract }: Pick<Reading, 'tracer' | 'contract'>): void {
  for (const error of tracer.thrown) {
    const handler = handlerFor(tracer, error)
    const said = handler ? saidBy(tracer, handler, error) : []
    const [first] = said
    // `{ code: 401, message: 'Who?' }` with the usual status is an answer like any other.
    const isWhole =
      first && (handler?.of !== undefined ? first.status !== 'default' : first.status.startsWith('2'))
    if (isWhole) contract.replies.push(...said)
    const own = isWhole ? undefined : (statusOfClass(tracer, error) ?? statusOfError(error))
    const status = own && (first?.status ?? own)
    if (status && !contract.replies.some((reply) => reply.status === status))
      contract.replies.push({ status })
  }
  tracer.thrown = []
}

/** `class Taken(APIException): status_code = 409` */
function statusOfClass(tracer: Tracing, error: Value): string | undefined {
  const one = oneOf(error)
  const module = one.is === 'object' ? one.type?.module : undefined
  if (module?.language !== 'python') return undefined
  return ['status_code', 'code'].map((name) => statusOf(tracer.member(one, name, module))).find(Boolean)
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
 * the schema allows anything, or there is none.
 */
export function keepPromises({ replies, gaps }: Contract, follow: () => void): void {
  const promises = [...replies]
  const firm = promises.filter(({ schema }) => schema && !isEmpty(schema))
  const isKnown = !gaps.has('response-schema-unknown') && firm.some(({ status }) => /^2/.test(status))
  follow()
  if (isKnown) gaps.delete('response-schema-unknown')
  const told = replies.slice(promises.length)
  const isTold = (one: Reply) => told.some(({ status, mediaType }) => mediaType && status === one.status)
  // `reply.type('text/xml').send(map)`: a schema only says that this is a text.
  const typeOf = ({ status, mediaType }: Reply) =>
    told.find((one) => one.status === status && one.mediaType && one.mediaType !== 'application/json')
      ?.mediaType ?? mediaType
  const kept = promises
    .filter((one) => firm.includes(one) || !isTold(one))
    .map((one) => (one.mediaType ? { ...one, mediaType: typeOf(one)! } : one))
  const promised = new Set(kept.map(({ status }) => status))
  replies.splice(0, replies.length, ...kept, ...told.filter(({ status }) => !promised.has(status)))
}
