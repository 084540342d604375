import type { Mark, Type, TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { type Module, oneOf, type Typed } from '../../program/values'
import { markOf } from '../../types/basics'
import { Marks } from '../marks'
import { isSwitchedOn, isThird } from './json-habits'
import { mapperCode } from './json-mapper'
import { settingNamed } from './settings'

// Types that Jackson reads or writes as something else than what they hold.

/** `@JsonView(Views.Long.class)` shows what belongs to that view, and to those that it builds on. */
export function viewsOf(
  tracer: Tracing,
  marks: Marks,
  mark: Mark | undefined,
): ReadonlySet<string> | undefined {
  const view = oneOf(marks.value(mark, 'value'))
  if (view.is !== 'type') return undefined
  const above = (code: TypeCode, module: Module, depth = 0): string[] => [
    code.name,
    ...tracer.meanings.bases({ is: 'defined', code, module, bound: new Map() }).flatMap((base) => {
      const of = tracer.meanings.of(base)
      return of.is === 'defined' && depth < mostAbove ? above(of.code, of.module, depth + 1) : []
    }),
  ]
  return new Set(above(view.code, view.module))
}
const mostAbove = 10

/** A mapper of the program's own doesn't know the names of parameters, unless it is told to look for them. */
const hasOwnMapper = (tracer: Tracing, file: string): boolean => {
  const code = mapperCode(tracer, file)
  return (
    /\bnew\s+ObjectMapper\(/.test(code) && !/\bParameterNamesModule\b|\bfindAndRegisterModules\b/.test(code)
  )
}

/** `@JsonCreator Names(List<String> all)`: what comes in place of such an object. */
export function sentInstead(tracer: Tracing, typed: Typed): Typed | undefined {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined') return undefined
  const { code, module, bound } = meaning
  const maker = code.methods.find((one) => markOf(one, 'JsonCreator'))
  const [only, another] = maker?.parameters ?? []
  if (!only?.type || another || markOf(only, 'JsonProperty')) return undefined
  const isDelegate = /"DELEGATING"/.test(JSON.stringify(markOf(maker!, 'JsonCreator')))
  const isField = code.fields.some(({ name }) => name === only.name)
  return isDelegate || !isField || hasOwnMapper(tracer, typed.module.path)
    ? { type: only.type, module, bound }
    : undefined
}

/** From its third version on, Jackson makes no record without its numbers and flags. */
export function noteNumbers(tracer: Tracing, { needed }: Contract, typed: Typed): void {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined' || !isThird(tracer, typed.module.path)) return
  const { code, module } = meaning
  const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
  if (!new RegExp(`\\brecord\\s+${code.name}\\b`).test(source)) return
  const names = code.fields.flatMap(({ name, type, fixed }) =>
    !fixed && type?.is === 'named' && /^(?:int|long|short|byte|double|float|boolean|char)$/.test(type.name)
      ? [name]
      : [],
  )
  if (names.length > 0) needed.set(code.fields, new Set([...(needed.get(code.fields) ?? []), ...names]))
}
/** `@JsonTypeInfo(use = NAME, include = WRAPPER_OBJECT)` puts all that a type has below its name: `{ "car": { … } }`. */
export function wrapperOf(tracer: Tracing, type: Type | undefined, module: Module): string | undefined {
  const meaning = type && tracer.meanings.of({ type, module })
  if (meaning?.is !== 'defined') return undefined
  const { code } = meaning
  const marks = new Marks(tracer, meaning.module)
  const isWrapped = /"WRAPPER_OBJECT"/.test(JSON.stringify(marks.find(code, 'JsonTypeInfo')?.args ?? []))
  if (isWrapped) return marks.text(marks.find(code, 'JsonTypeName'), 'value') ?? code.name
  return isSwitchedOn(tracer, module.path, 'WRAP_ROOT_VALUE')
    ? (marks.text(marks.find(code, 'JsonRootName'), 'value') ?? code.name)
    : undefined
}

/** With `UNWRAP_ROOT_VALUE`, all bodies stand below the name of their type. */
export function rootOf(tracer: Tracing, type: Type | undefined, module: Module): string | undefined {
  const meaning = type && tracer.meanings.of({ type, module })
  if (meaning?.is !== 'defined') return undefined
  const wrapper = wrapperOf(tracer, type, module)
  const setting = 'spring.jackson.deserialization.unwrap-root-value'
  if (wrapper !== undefined || settingNamed(tracer.program, setting, module.path) !== 'true') return wrapper
  const { code } = meaning
  const marks = new Marks(tracer, meaning.module)
  return marks.text(marks.find(code, 'JsonRootName'), 'value') ?? code.name
}
