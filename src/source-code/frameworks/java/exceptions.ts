import type { Type, TypeCode } from '../../code'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { allOf, type Module, membersOf, oneOf, unknown, type Value } from '../../program/values'
import { Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { statusNamed, statusOf } from '../status'
import { type Built, builtIn } from './built-responses'

// What exceptions are answered with.

/** Exceptions become answers where their type or an exception handler gives them a status. */
export function replyToExceptions({ tracer, contract }: Reading): void {
  for (const error of [...tracer.thrown]) {
    const one = oneOf(error)
    // `class Missing extends WebApplicationException { Missing() { super(NOT_FOUND) } }`
    const built = builtIn(one) ?? builtIn(membersOf(one).get('super'))
    const typed =
      one.is === 'object' || one.is === 'instance' ? (one.is === 'object' ? one.type : one.typed) : undefined
    const meaning = typed && tracer.meanings.of(typed)
    const type = meaning?.is === 'defined' ? meaning : undefined
    const handler = errorsHandled(tracer).get(
      type?.code.name ?? (one.is === 'outside' ? one.path.replace('()', '') : ''),
    )
    const mark = type?.code.marks.find(({ name }) => name === 'ResponseStatus')
    const said = type && mark && statusOf(new Marks(tracer, type.module).value(mark, 'value', 'code'))
    const isAsked = !built?.status && !said && handler?.isTold
    const handled = isAsked ? handler.answer(one) : handler?.usual
    const status =
      built?.status ??
      said ??
      handled?.status ??
      (type ? statusOfBase(tracer, type) : undefined) ??
      (one.is === 'outside' ? statusNamed(one.path.replace('()', '')) : undefined)
    if (!status || contract.replies.some((reply) => reply.status === status)) continue
    const { value, mediaType = 'application/json' } = (built?.value ? built : handled) ?? {}
    contract.replies.push({ status, ...(value && { value, mediaType }) })
  }
  tracer.thrown = []
}

/** Those of JAX-RS have the names of their statuses. */
const usualErrors =
  /^(?:BadRequest|Forbidden|InternalServerError|Not(?:Acceptable|Allowed|Authorized|Found|Supported)|ServiceUnavailable)Exception$/

/** `class Taken extends ErrorResponseException { Taken() { super(HttpStatus.CONFLICT) } }`, and those below it */
function statusOfBase(tracer: Tracing, type: Meaning, depth = 0): string | undefined {
  if (type.is !== 'defined' || depth > 5) return undefined
  const { code, module } = type
  const ofPackage = code.bases.map(typeName).find((name) => usualErrors.test(name))
  if (ofPackage && module.code.imports.some(({ from }) => from.endsWith('ws.rs')))
    return statusNamed(ofPackage)
  if (code.bases.some((one) => /^(?:ErrorResponse|ResponseStatus)Exception$/.test(typeName(one)))) {
    const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
    return statusNamed(/\bsuper\(\s*(?:HttpStatus\.)?([A-Z_]+)\b/.exec(source)?.[1] ?? '')
  }
  for (const base of tracer.meanings.bases(type)) {
    const found = statusOfBase(tracer, tracer.meanings.of(base), depth + 1)
    if (found) return found
  }
  return undefined
}

/** What an error is answered with, which may depend on what that says. */
interface Handler {
  usual: Built | undefined
  /** `ResponseEntity.status(error.getStatus())` */
  isTold: boolean
  answer(error: Value): Built | undefined
}

/** `@ExceptionHandler(NotFound.class)`: what an error of that type is answered with. */
const errorsHandled = once((): Map<string, Handler> => new Map())

export function noteHandlers(tracer: Tracing, type: TypeCode, module: Module): void {
  const marks = new Marks(tracer, module)
  const known = errorsHandled(tracer)
  for (const code of type.methods) {
    const mark = marks.find(code, 'ExceptionHandler')
    if (!mark) continue
    const handled = marks.value(mark, 'value', 'exception')
    const names = (handled?.is === 'list' ? handled.items : [handled ?? unknown]).flatMap((one) =>
      one.is === 'type' ? [one.code.name] : one.is === 'outside' ? [typeName(one.types?.[0]?.type)] : [],
    )
    if (names.length === 0) names.push(typeName(code.parameters[0]?.type))
    let isTold = false
    const [parameter] = code.parameters
    const usualError = parameter?.type ? tracer.instance({ type: parameter.type, module }) : unknown
    const answer = (error?: Value): Built | undefined => {
      // Several handlers may have one name: which of them is meant depends on what they are given.
      const errors = parameter ? [error ?? usualError] : []
      const value = tracer.call(methodOf(code, type, module), errors, module)
      const response = allOf(value).map(builtIn).find(Boolean)
      if (!error) isTold = response?.isUntold === true
      const status =
        response?.status ?? statusOf(marks.value(marks.find(code, 'ResponseStatus'), 'value', 'code'))
      const body = response ? response.value : value
      return status ? { status, ...(body && { value: body }) } : undefined
    }
    const usual = answer()
    for (const name of names) if (usual || !known.has(name)) known.set(name, { usual, isTold, answer })
  }
}

const typeName = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')
