import { once } from './once'
import { isKnown, type Value } from './values'

// `if cached: return {'id': 1}; return service.load()`: what a function gives on one way may be all that we know.

export const partlyKnown = once((): WeakSet<Value> => new WeakSet<Value>())

/** Whether a function gives something on some ways alone that we know. */
export const isPartlyKnown = (returned: readonly Value[]): boolean =>
  returned.some(isKnown) && !returned.every((one) => isKnown(one) || isAbove(one))

/** `return super().destroy(request)` does what frameworks usually do. */
const isAbove = (one: Value): boolean => one.is === 'outside' && one.path.startsWith('super')
