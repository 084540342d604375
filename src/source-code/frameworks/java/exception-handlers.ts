import type { Type, TypeCode } from '../../code'
import { namesOf } from '../../program/caught'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { allOf, type Module, unknown, type Value } from '../../program/values'
import { namedArgument, plain } from '../../types/basics'
import { Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { type Built, builtIn } from './built-responses'
import { goTogether } from './modules'

// `@ExceptionHandler(NotFound.class)`: what errors of a type, and of those below it, are answered with.

interface Handler {
  file: string
  /** One within a controller is for that alone. */
  isOwn: boolean
  /** What it answers with, as far as that doesn't hang on what the error says. */
  usual: Built[]
  /** `ResponseEntity.status(error.getStatus())`, or several that it may choose from */
  isTold: boolean
  answer(error: Value): Built[]
}

/** By the names of the types that they are for. */
const handlersOf = once((): Map<string, Handler[]> => new Map())

const isController = ({ marks }: TypeCode): boolean =>
  marks.some(({ name }) => /^(?:(?:Rest)?Controller|Path)$/.test(name))

export function noteHandlers(tracer: Tracing, type: TypeCode, module: Module): void {
  const marks = new Marks(tracer, module)
  const known = handlersOf(tracer)
  for (const code of type.methods) {
    const mark = marks.find(code, 'ExceptionHandler', 'ServerExceptionMapper')
    if (!mark) continue
    const handled = marks.value(mark, 'value', 'exception')
    const names = (handled?.is === 'list' ? handled.items : [handled ?? unknown]).flatMap((one) =>
      one.is === 'type' ? [one.code.name] : one.is === 'outside' ? [typeName(one.types?.[0]?.type)] : [],
    )
    if (names.length === 0) names.push(typeName(code.parameters[0]?.type))
    let isTold = false
    const [parameter] = code.parameters
    const usualError = parameter?.type ? tracer.instance({ type: parameter.type, module }) : unknown
    const answer = (error?: Value): Built[] => {
      // Several handlers may have one name: which of them is meant depends on what they are given.
      const errors = parameter ? [error ?? usualError] : []
      const value = tracer.call(methodOf(code, type, module), errors, module)
      const responses = allOf(value).flatMap((one) => builtIn(one) ?? [])
      if (!error) isTold = responses.length > 1 || responses.some(({ isUntold }) => isUntold)
      const own = statusOf(marks.value(marks.find(code, 'ResponseStatus'), 'value', 'code'))
      return (responses.length > 0 ? responses : [{ value }]).flatMap((one: Built) => {
        const status = one.status ?? own
        return status ? [{ ...one, status }] : []
      })
    }
    const usual = answer()
    const isOwn = isController(type) && plain(namedArgument(mark.args, 'global')) !== true
    const one: Handler = { file: module.path, isOwn, usual, isTold, answer }
    for (const name of names) known.set(name, [...(known.get(name) ?? []), one])
  }
}

/** What an error is answered with by a handler for its type, or for the nearest one above that. */
export function handledAs({ tracer, route }: Reading, error: Value, type: Meaning | string): Built[] {
  const { path } = route.module
  const names = typeof type === 'string' ? [type] : namesOf(tracer.meanings, type)
  for (const name of [...names, 'RuntimeException', 'Exception', 'Throwable']) {
    const all = handlersOf(tracer).get(name) ?? []
    const found =
      all.find(({ file, isOwn }) => isOwn && file === path) ??
      all.findLast(({ file, isOwn }) => !isOwn && goTogether(tracer.program, file, path))
    const answers = (found?.isTold ? found.answer(error) : found?.usual) ?? []
    // What is answered to whatever nobody has thought of is no part of what an operation promises.
    const isLast = isAnyError.test(name) && answers.some(({ status }) => status?.startsWith('5'))
    if (answers.length > 0 && !isLast) return answers
  }
  return []
}
const isAnyError = /^(?:(?:Runtime)?Exception|Throwable)$/

const typeName = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')
