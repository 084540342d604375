/*
 * Walks two values in step from the root and lists the old objects, with their key paths, whose
 * counterpart is missing or no longer alike.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { isAlike, mostCompared } from './arrange'

export interface GoneObject {
  keys: string[]
  value: JsonObject
}

/** The objects of `before` that `after` has no longer, or not in the same place. */
export function goneObjects(before: unknown, after: unknown): GoneObject[] {
  const found: GoneObject[] = []
  const compare = (old: unknown, now: unknown, keys: string[]) => {
    // Parts shared by both versions end the walk at once.
    if (old === now || typeof old !== 'object' || old === null || found.length > mostCompared) return
    if (isRecord(old) && keys.length > 0 && !isAlike(old, now)) found.push({ keys, value: old })
    if (typeof now !== 'object' || now === null) return
    for (const [name, member] of Object.entries(old)) {
      compare(member, Object.hasOwn(now, name) ? (now as JsonObject)[name] : undefined, [...keys, name])
    }
  }
  compare(before, after, [])
  // Past the limit the list would be incomplete, so none is given.
  return found.length > mostCompared ? [] : found
}
