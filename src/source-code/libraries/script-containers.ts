/*
 * Follows containers, so that a class asked for by its type or by a name is found. `bind` gives a
 * binding that carries the name, `to` and its kin store a class under that name in the map that
 * `bound` gives for the tracer, and `get` makes an instance of it. A binding has to be traced
 * before the `get` that needs it. Symbols become texts, because the map has texts as keys.
 */
import { named } from '../code'
import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import { once } from '../program/once'
import { type Located, oneOf, outside, plainTextOf, text, unknown, type Value } from '../program/values'
import { each } from '../types/basics'

// Containers make what a program consists of, and hand it out by its type or by a name.

const container = 'inversify.Container'

/** What a name stands for: `bind(TYPES.Users).to(UserRoutes)`. */
const bound = once((): Map<string, Located<'type'>> => new Map<string, Located<'type'>>())

const resolved: Native = ({ tracer, args, types }) => {
  const one = oneOf(args[0])
  // A class given directly needs no binding. The type argument, as in `get<Users>(name)`, is used
  // only if nothing is bound, since a bound class is the one really made.
  const type = one.is === 'type' ? one : bound(tracer).get(plainTextOf(one) ?? '')
  if (type) return tracer.instance({ type: named(type.code.name), module: type.module })
  return types[0] ? tracer.instance(types[0]) : unknown
}

const binding: Native = ({ args }) => outside('inversify.Binding', { data: plainTextOf(args[0]) ?? '' })

/**
 * Looks up the class without making an instance; it is undefined as long as nothing is bound to
 * the name.
 */
export const boundTo = (tracer: Tracing, name: Value): Located<'type'> | undefined =>
  bound(tracer).get(plainTextOf(name) ?? '')

/** `toConstantValue(new SignedIn(tokens))`, `toDynamicValue(() => new SignedIn(tokens))` */
const madeFor: Native = (call) => {
  const { tracer, module, args } = call
  const said = oneOf(args[0])
  // A factory is called with an unknown context and its result counts; any other value is taken as
  // it is.
  const made = said.is === 'function' ? oneOf(tracer.call(said, [unknown], module)) : said
  const typed = made.is === 'instance' ? made.typed : made.is === 'object' ? made.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined') return call.self
  // The class is handed to `tied` in place of the value. Without a defined class nothing is
  // stored, but the binding is still returned above, so the chain goes on.
  return tied({ ...call, args: [{ ...meaning, is: 'type', statics: new Map() }] })
}

/**
 * The receiver is what `binding` made, with the name as its data. A later class for the same name
 * replaces the earlier one. `toSelf()` brings no class and stores nothing, as `resolved` takes a
 * class without a binding.
 */
const tied: Native = ({ tracer, self, args }) => {
  const name = oneOf(self)
  const type = oneOf(args[0])
  if (name.is === 'outside' && typeof name.data === 'string' && type.is === 'type')
    bound(tracer).set(name.data, type)
  return self
}

const filled: Native = ({ tracer, args, module }) => {
  // The function of a module runs as soon as the module is made, with `bind` as its first
  // argument, so its bindings don't wait for a container to load it.
  tracer.call(args[0] ?? unknown, [outside(`${container}.bind`)], module)
  return unknown
}

export const containerLibrary: Knowledge = {
  calls: {
    ...each('tsyringe.container.resolve typedi.Container.get typedi.default.get', resolved),
    ...each(`${container}.get ${container}.resolve`, resolved),
    [container]: () => outside(container),
    [`${container}.bind`]: binding,
    ...each('inversify.Binding.to inversify.Binding.toSelf', tied),
    ...each('inversify.Binding.toConstantValue inversify.Binding.toDynamicValue', madeFor),
    ...each('inversify.Binding.inSingletonScope', ({ self }: Call): Value => self ?? unknown),
    ...each('inversify.ContainerModule inversify.AsyncContainerModule', filled),
    // Names that are no texts are told apart by theirs.
    ...each('Symbol Symbol.for', (({ args }) => text(plainTextOf(args[0]) ?? 'symbol')) as Native),
  },
}
