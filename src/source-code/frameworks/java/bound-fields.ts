import type { Field, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Typed } from '../../program/values'
import { isPrimitive } from '../../types/java-inclusion'

// `void find(Filter filter)`: Spring fills an object with what an address or a form has of the names of its fields.

const mostAbove = 10

/** The classes that a type is made of; undefined if a package has one of them. */
function classesOf(tracer: Tracing, typed: Typed, depth = 0): TypeCode[] | undefined {
  const { meanings } = tracer
  const meaning = meanings.of(typed)
  if (meaning.is !== 'defined' || depth > mostAbove) return undefined
  const above = meanings.bases(meaning).map((base) => {
    const { type } = base
    return type.is === 'named' && /^(?:Serializable|Cloneable|Object)$/.test(type.name)
      ? []
      : classesOf(tracer, base, depth + 1)
  })
  return above.includes(undefined) ? undefined : [meaning.code, ...above.flatMap((some) => some ?? [])]
}

const hasSetters = ({ marks }: { marks: readonly { name: string }[] }) =>
  marks.some(({ name }) => /^(?:Data|Setter|Value|AllArgsConstructor|Builder)$/.test(name))

/** What a class is made with, if there is no other way: `new Range(from, to)` */
function madeWith({ program }: Tracing, { code, module }: { code: TypeCode; module: { path: string } }) {
  const makers = code.methods.filter(
    ({ name, parameters }) => name === 'constructor' && parameters.length > 0,
  )
  const isRecord = new RegExp(`\\brecord\\s+${code.name}\\b`).test(
    program.excerpt(module.path, code.line, code.lastLine),
  )
  if (isRecord) return code.fields.filter(({ fixed }) => !fixed)
  const all = code.methods.filter(({ name }) => name === 'constructor')
  return all.length === 1 ? makers.flatMap(({ parameters }) => parameters) : []
}

export interface Binding {
  /** Whether a request can say anything of a field. */
  isBound(name: string): boolean
  /** A number that an object is made with can't be left out, and neither can a flag. */
  isNeeded(name: string): boolean
}

export function bindingOf(tracer: Tracing, typed: Typed): Binding {
  const meaning = tracer.meanings.of(typed)
  const classes = classesOf(tracer, typed)
  const made = meaning.is === 'defined' ? madeWith(tracer, meaning) : []
  const isSet = (name: string, type: TypeCode): boolean => {
    const setter = `set${name}`.toLowerCase()
    const isOne = (one: Field) => one.name === name && (hasSetters(type) || hasSetters(one))
    return type.methods.some((one) => one.name.toLowerCase() === setter) || type.fields.some(isOne)
  }
  return {
    isBound: (name) =>
      classes === undefined ||
      made.some((one) => one.name === name) ||
      classes.some((type) => isSet(name, type)),
    isNeeded: (name) => made.some((one) => one.name === name && isPrimitive(one.type)),
  }
}
