import { isRecord, type JsonObject } from '../../base/record'
import { valueAt } from '../json-pointer'
import { isAlike, mostCompared } from './arrange'
import { sameValue } from './same-value'

interface GoneObject {
  keys: string[]
  value: JsonObject
}

/**
 * The objects of `before` that `after` has no longer, or not in the same place, and then what was in them: a piece of
 * something that went may live on elsewhere.
 */
function goneObjects(before: unknown, after: unknown): GoneObject[] {
  const found: GoneObject[] = []
  const compare = (old: unknown, now: unknown, keys: string[]) => {
    if (old === now || typeof old !== 'object' || old === null || found.length > mostCompared) return
    if (isRecord(old) && keys.length > 0 && !isAlike(old, now)) found.push({ keys, value: old })
    if (typeof now !== 'object' || now === null) return
    for (const [name, member] of Object.entries(old)) {
      compare(member, Object.hasOwn(now, name) ? (now as JsonObject)[name] : undefined, [...keys, name])
    }
  }
  compare(before, after, [])
  if (found.length > mostCompared) return []

  const known = new Set<unknown>(found.map(({ value }) => value))
  const add = (value: unknown, keys: string[]) => {
    if (Array.isArray(value)) for (const [index, item] of value.entries()) add(item, [...keys, String(index)])
    if (!isRecord(value) || known.has(value) || isAlike(value, valueAt(after, keys))) return
    known.add(value)
    found.push({ keys, value })
  }
  for (const { keys, value } of found) {
    if (found.length > mostCompared) break
    for (const [name, member] of Object.entries(value)) add(member, [...keys, name])
  }
  return found
}

/** Whether the object only changed, and has these keys in it now: then its text, comments included, stays with it. */
function staysAround({ keys, value }: GoneObject, inner: string[], after: unknown): boolean {
  if (keys.length >= inner.length || keys.some((key, index) => key !== inner[index])) return false
  const now = valueAt(after, keys)
  return isRecord(now) && Object.keys(value).some((name) => Object.hasOwn(now, name))
}

/** Where objects of `after` stood before, perhaps in another form; each text is taken along once, the largest first. */
export function findOrigins(before: unknown, after: unknown): Map<JsonObject, GoneObject> {
  const origins = new Map<JsonObject, GoneObject>()
  let gone = goneObjects(before, after)
  for (const { keys, value } of gone.length > 0 ? goneObjects(after, before) : []) {
    const free = gone.filter((object) => !staysAround(object, keys, after))
    const origin =
      free.find((object) => sameValue(object.value, value)) ??
      free.find((object) => isAlike(object.value, value))
    if (!origin) continue
    origins.set(value, origin)
    gone = gone.filter(({ keys }) => origin.keys.some((key, index) => key !== keys[index]))
  }
  return origins
}
