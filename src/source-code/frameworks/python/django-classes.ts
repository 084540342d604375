import type { Mark, TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  allOf,
  itemsOf,
  type Located,
  type Module,
  object,
  sure,
  textOf,
  type Value,
} from '../../program/values'

// The classes of a program, and what each says of itself.

export type View = Located<'type'>

/** The classes of packages that one builds on, with their whole names. */
export const foreignBases = (
  tracer: Tracing,
  { code, module }: { code: TypeCode; module: Module },
): string[] =>
  code.bases.flatMap((type) => {
    const meaning = tracer.meanings.of({ type, module })
    if (meaning.is === 'defined') return meaning.code === code ? [] : foreignBases(tracer, meaning)
    return meaning.is === 'foreign' ? [meaning.name] : []
  })

/** One that is made of a class of the program. */
export const thingOf = ({ code, module }: Pick<View, 'code' | 'module'>): Located<'instance'> => ({
  is: 'instance',
  typed: { type: { is: 'named', name: code.name, of: [] }, module },
})

export const basesOf = (tracer: Tracing, type: { code: TypeCode; module: Module }): string[] =>
  foreignBases(tracer, type).map((name) => name.split('.').at(-1)!)

/** What a view says of itself, or one that it builds on. */
export function attribute(tracer: Tracing, view: View, name: string): Value | undefined {
  const value = tracer.member(view, name, view.module)
  return value.is === 'outside' && value.self ? undefined : value
}

/** The view as it answers this. */
export const viewAt = ({ method }: Contract, view: View, action: string): Located<'object'> => ({
  ...(object([
    ['action', sure(action)],
    ['request', object([['method', sure(method)]])],
  ]) as Located<'object'>),
  type: { type: { is: 'named', name: view.code.name, of: [] }, module: view.module },
})

/** Those of a class, and of the classes of the project that it builds on. */
export function marksAbove(
  tracer: Tracing,
  { code, module }: { code: TypeCode; module: Module },
): readonly Mark[] {
  const inner = code.bases.flatMap((type) => {
    const meaning = tracer.meanings.of({ type, module })
    return meaning.is === 'defined' && meaning.code !== code ? marksAbove(tracer, meaning) : []
  })
  return [...code.marks, ...inner]
}

/** `UserView().as_view()` says no more than `UserView.as_view()`. */
export function typeOf(tracer: Tracing, value: Value): Value {
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  return meaning?.is === 'defined'
    ? { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
    : value
}

export const namesIn = (value: Value | undefined): string[] =>
  itemsOf(value).map((one) => allOf(one).map(nameOf).join('&'))

export const nameOf = (one: Value): string =>
  one.is === 'outside' ? one.path : one.is === 'type' ? one.code.name : (textOf(one) ?? '')
