import { fromMembers, memberNames } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { sameValue } from '../text/same-value'
import { itemKey } from './item-key'

/** Both have changed the same thing, each in another way. */
export class Clash extends Error {}

/**
 * What two people have made of one document, member by member: both may add an endpoint in the same place, and another
 * program may have written all of it anew. Fails with a `Clash`.
 */
export function mergeDocuments(base: unknown, own: unknown, other: unknown): unknown {
  if (sameValue(own, base) || sameValue(own, other)) return other
  if (sameValue(other, base)) return own
  if (isRecord(base) && isRecord(own) && isRecord(other)) {
    const named = (value: JsonObject) => new Map(memberNames(value).map((name) => [name, value[name]]))
    return fromMembers(mergeEntries(named(base), named(own), named(other)))
  }
  if (Array.isArray(base) && Array.isArray(own) && Array.isArray(other)) {
    const [was, mine, theirs] = [base, own, other].map(named) as [Entries, Entries, Entries]
    return [...mergeEntries(was, mine, theirs).values()]
  }
  throw new Clash()
}

type Entries = Map<string, unknown>

/** Items that nothing tells apart have changed as a whole. */
function named(items: unknown[]): Entries {
  const entries = new Map(items.map((item) => [itemKey(item) ?? '', item]))
  if (entries.size < items.length || entries.has('')) throw new Clash()
  return entries
}

/** In the other's order, as that is what the file has; what is new here stands behind its neighbour, and what came there. */
function mergeEntries(base: Entries, own: Entries, other: Entries): Entries {
  if (isReordered(base, own) || areRenamed(base, own, other)) throw new Clash()
  const merged: [string, unknown][] = []
  for (const [name, theirs] of other) {
    if (own.has(name)) merged.push([name, mergeDocuments(base.get(name), own.get(name), theirs)])
    else if (!base.has(name)) merged.push([name, theirs])
    // Deleted here: that would take back what the other has done to it.
    else if (!sameValue(theirs, base.get(name))) throw new Clash()
  }
  let before: string | undefined
  for (const [name, mine] of own) {
    if (!other.has(name)) {
      if (base.has(name)) {
        if (!sameValue(mine, base.get(name))) throw new Clash()
        continue
      }
      let place = merged.findIndex(([neighbour]) => neighbour === before) + 1
      while (place < merged.length && !own.has(merged[place]![0])) place++
      merged.splice(place, 0, [name, mine])
    }
    before = name
  }
  return new Map(merged)
}

function isReordered(base: Entries, own: Entries): boolean {
  const kept = [...base.keys()].filter((name) => own.has(name))
  const now = [...own.keys()].filter((name) => base.has(name))
  return kept.some((name, index) => name !== now[index])
}

/** Both have given the same thing a name, each another one: it would be there twice. */
function areRenamed(base: Entries, own: Entries, other: Entries): boolean {
  const isGone = [...base.keys()].some((name) => !own.has(name) && !other.has(name))
  const hasNew = (entries: Entries, others: Entries) =>
    [...entries.keys()].some((name) => !base.has(name) && !others.has(name))
  return isGone && hasNew(own, other) && hasNew(other, own)
}
