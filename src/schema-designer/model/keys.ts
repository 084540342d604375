import { fromMembers, memberNames, membersOf } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'

/** Puts a key to a place, counted in the new order; beyond either end it is the end. */
export function moveKey<Value>(object: Value, key: string, target: number): Value | JsonObject {
  if (!isRecord(object) || !Object.hasOwn(object, key)) return object
  const names = memberNames(object)
  const place = Math.max(0, Math.min(target, names.length - 1))
  const from = names.indexOf(key)
  if (place === from) return object
  const order = names.toSpliced(from, 1).toSpliced(place, 0, key)
  return fromMembers(order.map((name) => [name, object[name]]))
}

/** Gives a key another name at its place; nothing changes when that name is taken. */
export function renameKey<Value>(object: Value, old: string, name: string): Value | JsonObject {
  if (!isRecord(object) || !Object.hasOwn(object, old) || Object.hasOwn(object, name)) return object
  return fromMembers([...membersOf(object)].map(([key, value]) => [key === old ? name : key, value]))
}

/** Without an anchor the new key comes last. */
export function insertAfter(
  object: unknown,
  anchor: string | undefined,
  key: string,
  value: unknown,
): JsonObject {
  const members = isRecord(object) ? [...membersOf(object)] : []
  const at = members.findIndex(([name]) => name === anchor)
  return fromMembers(members.toSpliced(at < 0 ? members.length : at + 1, 0, [key, value]))
}
