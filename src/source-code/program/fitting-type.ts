import type { Type, TypeCode } from '../code'
import type { Meaning } from './meanings'
import type { Tracing } from './natives'
import { allOf, isNothing, type Scope, typedIn, type Value } from './values'

// Programs in Go ask what a value is before they write it: `if text, ok := body.([]byte); ok { w.Write(text) }`.

const isPlain = /^(?:string|bool|byte|rune|u?int\d*|float\d+|\[\]byte)$/

/** Whether a value may be of one of these types, as far as we know it. */
export function mayBeOf(tracer: Tracing, value: Value, types: readonly Type[], scope: Scope): boolean {
  const all = allOf(value)
  return all.length === 0 || types.some((type) => all.some((one) => mayBe(tracer, one, type, scope)))
}

function mayBe(tracer: Tracing, one: Value, type: Type, scope: Scope): boolean {
  if (isNothing(one)) return type.is === 'named' && type.name === 'nil'
  const asked = withoutPointer(type)
  const isOfGo = asked.is === 'named' && (isPlain.test(asked.name) || asked.name === 'error')
  if (one.is === 'text') return !isOfGo || asked.name === 'string'
  if (one.is === 'list') return !isOfGo
  const own = definedAs(tracer, one)
  if (!own) return true
  if (asked.is !== 'named') return asked.is === 'unknown'
  if (isPlain.test(asked.name)) return false
  if (asked.name === 'error')
    return tracer.names.methods.methodOf(own.module, `${own.code.name}.Error`) !== undefined
  const other = tracer.meanings.of(typedIn(scope, asked))
  if (other.is !== 'defined') return true
  if (other.code.sort === 'class') return other.code === own.code
  // What it has of the types within it isn't looked for.
  return own.code.bases.length > 0 || keeps(tracer, own, other.code)
}

type Defined = Meaning & { is: 'defined' }

/** Whether a type has all the methods that an interface asks for. */
const keeps = (tracer: Tracing, { code, module }: Defined, { bases, methods }: TypeCode): boolean =>
  bases.length > 0 ||
  methods.every(({ name }) => tracer.names.methods.methodOf(module, `${code.name}.${name}`) !== undefined)

/** `any(out).(Coder)`, where `out` is of a type that the function was made for: it surely has what that asks for. */
export function surelyKeeps(tracer: Tracing, value: Value, [type]: readonly Type[], scope: Scope): boolean {
  const other = type && tracer.meanings.of(typedIn(scope, type))
  const isPromise =
    other?.is === 'defined' && other.code.sort === 'interface' && other.code.bases.length === 0
  return (
    isPromise &&
    allOf(value).every((one) => {
      const own = definedAs(tracer, one)
      return own !== undefined && keeps(tracer, own, other.code)
    })
  )
}

function definedAs(tracer: Tracing, one: Value): Defined | undefined {
  const said = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  const meaning = said && tracer.meanings.of({ ...said, type: withoutPointer(said.type) })
  return meaning?.is === 'defined' && meaning.code.sort === 'class' ? meaning : undefined
}

const withoutPointer = (type: Type): Type => (type.is === 'nullable' ? type.of : type)
