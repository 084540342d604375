import { recordOf } from '../../base/record'
import type { Tracing } from './natives'
import { once } from './once'
import { components, Shape } from './shape'
import { allOf, isKnown, type Value } from './values'

// `if cached: return {'id': 1}; return service.load()`: what a function gives on one way may be all that we know.

export const partlyKnown = once((): WeakSet<Value> => new WeakSet<Value>())

/** Whether a function gives something on some ways alone that we know. */
export const isPartlyKnown = (tracer: Pick<Tracing, 'found'>, returned: readonly Value[]): boolean =>
  returned.some((one) => partlyKnown(tracer).has(one)) ||
  (returned.some(isKnown) && !returned.every((one) => isKnown(one) || isAbove(one)))

/** `return super().destroy(request)` does what frameworks usually do. */
const isAbove = (one: Value): boolean => one.is === 'outside' && one.path.startsWith('super.')

/** What functions give on some ways, while on others they do what frameworks usually do. */
export const alsoUsual = once((): WeakMap<Value, Value> => new WeakMap<Value, Value>())

/** The same, noted as such. */
export function withUsual(tracer: Pick<Tracing, 'found'>, result: Value, returned: readonly Value[]): Value {
  const above = returned.find(isAbove)
  if (!above || !returned.some(isKnown)) return result
  const own = { ...result }
  alsoUsual(tracer).set(own, above)
  return own
}

/** `data = OrderSerializer(order).data; data['key'] = key`: there is more in it than its schema says. */
export function addsTo(tracer: Tracing, owner: Value, name: string | undefined): void {
  for (const one of allOf(owner)) {
    const schema = one.is === 'shaped' ? one.schema : Shape.in(one)?.schema
    const { properties } = recordOf(schema && (components.in(tracer)?.resolved(schema) ?? schema))
    const isOwn = name !== undefined && Object.hasOwn(recordOf(properties), name)
    if (schema && !isOwn) partlyKnown(tracer).add(one)
  }
}
