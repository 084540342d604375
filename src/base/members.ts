import type { JsonObject } from './record'

/**
 * JavaScript lists members with names like "10" before all others, whatever was written. Where such a member stands
 * elsewhere, the order is noted here, beside the object, which stays a plain one.
 */
const noted = new WeakMap<object, readonly string[]>()

/** Such members come first where JavaScript lists them. */
export const isNumber = (name: string): boolean => /^(?:0|[1-9]\d*)$/.test(name)

/** The names of all members in their order. */
export function memberNames(object: JsonObject): readonly string[] {
  const names = Object.keys(object)
  const order = noted.get(object)
  const isTrue = order?.length === names.length && order.every((name) => Object.hasOwn(object, name))
  return isTrue ? order : names
}

/** Whether the object tells where its members with numbers for names stand. */
export const isOrderKnown = (object: JsonObject): boolean => noted.has(object)

export const membersOf = (object: JsonObject): Map<string, unknown> =>
  new Map(memberNames(object).map((name) => [name, object[name]]))

/** An object with these members in this order, whatever their names. */
export function fromMembers(members: Iterable<readonly [string, unknown]>): JsonObject {
  const ordered = members instanceof Map ? members : new Map(members)
  const object: JsonObject = Object.fromEntries(ordered)
  const names = [...ordered.keys()]
  if (names.some(isNumber)) noted.set(object, names)
  return object
}

/** The object without the members that are undefined: no writer of JSON or YAML knows these. */
export const present = (object: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(object).filter(([, member]) => member !== undefined))
