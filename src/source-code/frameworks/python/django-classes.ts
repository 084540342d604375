import type { Mark, TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  allOf,
  instanceOf,
  itemsOf,
  type Located,
  type Module,
  object,
  oneOf,
  sure,
  textOf,
  type Value,
} from '../../program/values'
import { methodNamed } from '../marks'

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

/** One of the things that a view is about. */
export function foundBy(tracer: Tracing, contract: Contract, view: View): Value | undefined {
  const asked = methodNamed(tracer, view, 'get_queryset')
  const things = () => asked && tracer.call({ ...asked, self: viewAt(contract, view, '') }, [], view.module)
  return itemsOf(attribute(tracer, view, 'queryset'))[0] ?? itemsOf(things())[0] ?? namedIn(tracer, view)
}

/** `queryset = Order.objects.live()`, where a manager can't be read that has this */
function namedIn(tracer: Tracing, { code, module }: Pick<View, 'code' | 'module'>): Value | undefined {
  let one = code.fields.find(({ name }) => name === 'queryset')?.value
  while (one?.is === 'call' || (one?.is === 'member' && one.name !== 'objects'))
    one = one.is === 'call' ? one.to : one.of
  if (one?.is === 'member') {
    const model = oneOf(tracer.evaluate(one.of, module.scope))
    return model.is === 'type' ? instanceOf(model) : undefined
  }
  for (const type of code.bases) {
    const above = tracer.meanings.of({ type, module })
    const found = above.is === 'defined' && above.code !== code ? namedIn(tracer, above) : undefined
    if (found) return found
  }
  return undefined
}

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
