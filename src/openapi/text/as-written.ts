/*
 * Walks a parsed value together with its keys and rebuilds objects in the order of the text where
 * number-like names may have lost it. Whatever needs no change is returned as the same object, so
 * each level can tell by identity whether something below it was rebuilt.
 */
import { fromMembers, isNumber, membersOf } from '../../base/members'
import { isRecord } from '../../base/record'
import { findPlace, rootPlace } from './find-place'
import { readCollection } from './read-collection'

/**
 * A part of the document that the text holds, with all members in the order of the text: the parser has lost it for
 * names like "10".
 */
export function asWritten(text: string, value: unknown, keys: readonly string[]): unknown {
  if (Array.isArray(value)) {
    const items = value.map((item, at) => asWritten(text, item, [...keys, String(at)]))
    return items.some((item, at) => item !== value[at]) ? items : value
  }
  if (!isRecord(value)) return value
  const members = membersOf(value)
  const isLost = members.size > 1 && [...members.keys()].some(isNumber)
  // An object with a single member has no order to lose, so the text isn't searched for it.
  const names = isLost ? namesAt(text, keys).filter((name) => members.has(name)) : []
  let isChanged = isLost && names.length === members.size
  for (const [name, member] of members) {
    const changed = asWritten(text, member, [...keys, name])
    if (changed !== member) isChanged = true
    members.set(name, changed)
  }
  if (!isChanged) return value
  // When the text doesn't name every member here, the parsed order stays, and only rebuilt values
  // go in.
  return fromMembers(names.length === members.size ? names.map((name) => [name, members.get(name)]) : members)
}

function namesAt(text: string, keys: readonly string[]): string[] {
  const place = findPlace(text, rootPlace(text), keys)
  const entries = (place && readCollection(text, place)?.entries) ?? []
  return [...new Set(entries.map(({ key }) => key ?? ''))]
}
