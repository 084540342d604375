import type { Knowledge, Native } from '../program/natives'
import { asOne, oneOf, unknown, wholeIn } from '../program/values'
import { each } from '../types/basics'

// What an `Optional` or the like holds is handed over as a whole, a list, too.

export const javaOptionals: Knowledge['calls'] = {
  ...each('Optional.of Optional.ofNullable Mono.just Uni.createFrom().item', (({ args: [held = unknown] }) =>
    asOne(held)) as Native),
  // `cars.collectList()` of a stream that comes bit by bit, and `cars.collect().asList()`
  ...each('list.collectList list.asList', (({ self = unknown }) => asOne(oneOf(self))) as Native),
  ...each('any.ifPresent any.ifPresentOrElse', (({ self = unknown, args: [use, other], tracer, module }) => {
    if (module.language !== 'java' || !use) return undefined
    tracer.call(use, [wholeIn(self)], module)
    if (other) tracer.call(other, [], module)
    return unknown
  }) as Native),
  // What an `Optional`, a `Future` or a `Supplier` holds.
  'any.get': ({ self = unknown, args, tracer, module }) => {
    if (args.length > 0 || module.language !== 'java') return undefined
    const one = oneOf(self)
    return one.is === 'function' ? tracer.call(one, [], module) : wholeIn(self)
  },
}
