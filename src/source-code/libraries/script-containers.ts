import { named } from '../code'
import type { Call, Knowledge, Native } from '../program/natives'
import { once } from '../program/once'
import { type Located, oneOf, outside, plainTextOf, text, unknown, type Value } from '../program/values'
import { each } from '../types/basics'

// Containers make what a program consists of, and hand it out by its type or by a name.

const container = 'inversify.Container'

/** What a name stands for: `bind(TYPES.Users).to(UserRoutes)`. */
const bound = once((): Map<string, Located<'type'>> => new Map<string, Located<'type'>>())

const resolved: Native = ({ tracer, args, types }) => {
  const one = oneOf(args[0])
  const type = one.is === 'type' ? one : bound(tracer).get(plainTextOf(one) ?? '')
  if (type) return tracer.instance({ type: named(type.code.name), module: type.module })
  return types[0] ? tracer.instance(types[0]) : unknown
}

const binding: Native = ({ args }) => outside('inversify.Binding', { data: plainTextOf(args[0]) ?? '' })

const tied: Native = ({ tracer, self, args }) => {
  const name = oneOf(self)
  const type = oneOf(args[0])
  if (name.is === 'outside' && typeof name.data === 'string' && type.is === 'type')
    bound(tracer).set(name.data, type)
  return self
}

const filled: Native = ({ tracer, args, module }) => {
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
    ...each('inversify.Binding.inSingletonScope', ({ self }: Call): Value => self ?? unknown),
    ...each('inversify.ContainerModule inversify.AsyncContainerModule', filled),
    // Names that are no texts are told apart by theirs.
    ...each('Symbol Symbol.for', (({ args }) => text(plainTextOf(args[0]) ?? 'symbol')) as Native),
  },
}
