import { isRecord } from '../../base/record'

/** A copy as a text would hold it, but without list elements that are undefined, too. */
export function dropAbsentMembers<T>(value: T): T
export function dropAbsentMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter((item) => item !== undefined).map(dropAbsentMembers)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, member]) => member !== undefined)
      .map(([key, member]) => [key, dropAbsentMembers(member)]),
  )
}
