import type { Type } from '../code'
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
  const said = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  const own = said && tracer.meanings.of({ ...said, type: withoutPointer(said.type) })
  if (own?.is !== 'defined' || own.code.sort !== 'class') return true
  if (asked.is !== 'named') return asked.is === 'unknown'
  if (isPlain.test(asked.name)) return false
  if (asked.name === 'error') return tracer.names.methodOf(own.module, `${own.code.name}.Error`) !== undefined
  const other = tracer.meanings.of(typedIn(scope, asked))
  return other.is !== 'defined' || other.code.sort !== 'class' || other.code === own.code
}

const withoutPointer = (type: Type): Type => (type.is === 'nullable' ? type.of : type)
