import { isRecord, type JsonObject } from '../../base/record'

/** Changes the objects that a map holds. */
export const mapMembers = (map: unknown, change: (member: JsonObject, key: string) => unknown): JsonObject =>
  Object.fromEntries(
    Object.entries(map ?? {}).map(([key, member]) => [key, isRecord(member) ? change(member, key) : member]),
  )
