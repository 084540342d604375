/*
 * Turns the errors that tracing collected in `tracer.thrown` into replies of the contract. For
 * each error it weighs the response the error carries, the handlers for its type, and the status
 * that its class, a base or its name implies. The list is emptied at the end, so it must be filled
 * by tracing an operation before this runs for it.
 */
import type { Type } from '../../code'
import type { Contract } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { membersOf, oneOf } from '../../program/values'
import { Marks } from '../marks'
import type { Reading } from '../routes'
import { statusNamed, statusOf } from '../status'
import { type Built, builtIn } from './built-responses'
import { handledAs } from './exception-handlers'

// What exceptions are answered with.

/** Exceptions become answers where their type or an exception handler gives them a status. */
export function replyToExceptions(reading: Reading): void {
  const { tracer, contract } = reading
  // Asking a handler may trace more code, so the loop runs over a copy; whatever joins the list
  // meanwhile is discarded with it.
  for (const error of [...tracer.thrown]) {
    const one = oneOf(error)
    // `class Missing extends WebApplicationException { Missing() { super(NOT_FOUND) } }`
    const built = builtIn(one) ?? builtIn(membersOf(one).get('super'))
    const typed =
      one.is === 'object' || one.is === 'instance' ? (one.is === 'object' ? one.type : one.typed) : undefined
    const meaning = typed && tracer.meanings.of(typed)
    const type = meaning?.is === 'defined' ? meaning : undefined
    // An error from a package has no class to inspect, so its name alone finds handlers and a
    // status.
    const name = one.is === 'outside' ? (one.maker ?? one.path.replace('()', '')) : ''
    const handled = handledAs(reading, one, type ?? name)
    const mark = type?.code.marks.find(({ name }) => name === 'ResponseStatus')
    // The annotation is evaluated in the module of the error's class, where its names have their
    // meaning.
    const said = type && mark && statusOf(new Marks(tracer, type.module).value(mark, 'value', 'code'))
    // A status the error carries comes first. Handlers come next and bring their own, so the
    // annotation, the bases and the name count only when no handler answers.
    const status =
      built?.status ??
      (handled.length > 0 ? undefined : (said ?? (type && statusOfBase(tracer, type)) ?? statusNamed(name)))
    // An error that carries 409 but no body, with a handler answering 400 and a body, gives 409
    // with the handler's body. A body of its own would replace the handler's.
    for (const answer of status ? [{ ...handled[0], status }] : handled)
      reply(contract, { ...answer, ...(built?.value && { ...built, status: answer.status }) })
  }
  tracer.thrown = []
}

function reply({ replies }: Contract, { status, value, mediaType = 'application/json' }: Built): void {
  if (!status) return
  // The first reply of a status is added even without a body. Later ones need a value not yet
  // listed, compared by identity, so two bare 404s make one reply.
  const alike = replies.filter((one) => one.status === status)
  if (alike.length === 0 || (value && alike.every((one) => one.value !== value)))
    replies.push({ status, ...(value && { value, mediaType }) })
}

/** Those of JAX-RS have the names of their statuses. */
const usualErrors =
  /^(?:BadRequest|Forbidden|InternalServerError|Not(?:Acceptable|Allowed|Authorized|Found|Supported)|ServiceUnavailable)Exception$/

/** `class Taken extends ErrorResponseException { Taken() { super(HttpStatus.CONFLICT) } }`, and those below it */
function statusOfBase(tracer: Tracing, type: Meaning, depth = 0): string | undefined {
  // The depth limit also ends the walk should classes extend each other in a circle.
  if (type.is !== 'defined' || depth > 5) return undefined
  const { code, module } = type
  const ofPackage = code.bases.map(typeName).find((name) => usualErrors.test(name))
  // Other packages use names like `NotFoundException` too, so the name counts only where the file
  // imports from `ws.rs`.
  if (ofPackage && module.code.imports.some(({ from }) => from.endsWith('ws.rs')))
    return statusNamed(ofPackage)
  if (code.bases.some((one) => /^(?:ErrorResponse|ResponseStatus)Exception$/.test(typeName(one)))) {
    // The status is read from the text of the class: `super(HttpStatus.CONFLICT)` and
    // `super(CONFLICT)` both give `CONFLICT`. The search ends here, whether or not a status is
    // found.
    const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
    return statusNamed(/\bsuper\(\s*(?:HttpStatus\.)?([A-Z_]+)\b/.exec(source)?.[1] ?? '')
  }
  for (const base of tracer.meanings.bases(type)) {
    const found = statusOfBase(tracer, tracer.meanings.of(base), depth + 1)
    if (found) return found
  }
  return undefined
}

const typeName = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')
