import { fromMembers, membersOf } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { renameKey } from './keys'

/** A schema's own words about a property that has another name now, those of its conditions and parts included. */
export function followName(schema: JsonObject, old: string, name: string): JsonObject {
  const renamed = (value: unknown) => (value === old ? name : value)
  const inList = (list: unknown) => {
    // The new name may be listed already, without a property of that name: it must not stand there twice.
    return Array.isArray(list) && list.includes(old) ? [...new Set(list.map(renamed))] : list
  }
  const inside = (part: unknown) => (isRecord(part) ? followName(part, old, name) : part)
  const each = (value: unknown, change: (member: unknown) => unknown): unknown => {
    if (Array.isArray(value)) return shared(value, value.map(change))
    if (!isRecord(value)) return value
    const members = [...membersOf(value)]
    const changed = members.map(([key, member]) => [key, change(member)] as const)
    return changed.every(([, member], at) => member === members[at]![1]) ? value : fromMembers(changed)
  }
  const changes: Record<string, (value: unknown) => unknown> = {
    required: inList,
    properties: (value) => renameKey(value, old, name),
    dependentRequired: (value) => each(renameKey(value, old, name), inList),
    dependentSchemas: (value) => each(renameKey(value, old, name), inside),
    // Version 2.0 has no more than the name there.
    discriminator: (value) => (isRecord(value) ? each(value, renamed) : renamed(value)),
    allOf: (value) => each(value, inside),
    anyOf: (value) => each(value, inside),
    oneOf: (value) => each(value, inside),
    not: inside,
    if: inside,
    // biome-ignore lint/suspicious/noThenProperty: the keyword's name
    then: inside,
    else: inside,
  }
  const members = [...membersOf(schema)]
  const next = members.map(([key, value]) => [key, changes[key]?.(value) ?? value] as const)
  return next.every(([, value], at) => value === members[at]![1]) ? schema : fromMembers(next)
}

const shared = (list: unknown[], changed: unknown[]) =>
  changed.every((item, at) => item === list[at]) ? list : changed
