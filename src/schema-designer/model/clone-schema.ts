import { fromMembers, membersOf } from '../../base/members'
import type { JsonObject } from '../../base/record'

const maxDepth = 512

/** A deep copy; what is shared in the original, cycles included, is shared in the copy. */
export function cloneSchema<Value>(value: Value): Value {
  const copies = new Map<object, unknown>()
  function copy(original: unknown, depth: number): unknown {
    if (typeof original !== 'object' || original === null) return original
    if (copies.has(original)) return copies.get(original)
    if (depth > maxDepth) throw new RangeError(`Schema exceeds maximum clone depth of ${maxDepth}`)
    if (Array.isArray(original)) {
      const list: unknown[] = []
      copies.set(original, list)
      for (const item of original) list.push(copy(item, depth + 1))
      return list
    }
    // Known before it is filled, so that a cycle finds it.
    const members = membersOf(original as JsonObject)
    const object = fromMembers(members)
    copies.set(original, object)
    for (const [key, child] of members) {
      const value = copy(child, depth + 1)
      if (value !== child) Object.defineProperty(object, key, { value })
    }
    return object
  }
  return copy(value, 0) as Value
}
