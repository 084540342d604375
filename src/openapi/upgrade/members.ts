import { isRecord, type JsonObject } from '../../base/record'

/** The object without the members that are undefined: no writer of JSON or YAML knows these. */
export const present = (object: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(object).filter(([, member]) => member !== undefined))

/** Changes the objects that a map holds. */
export const mapMembers = (map: unknown, change: (member: JsonObject, key: string) => unknown): JsonObject =>
  Object.fromEntries(
    Object.entries(map ?? {}).map(([key, member]) => [key, isRecord(member) ? change(member, key) : member]),
  )
