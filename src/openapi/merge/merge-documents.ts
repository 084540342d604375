import { fromMembers, membersOf } from '../../base/members'
import { isRecord } from '../../base/record'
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
  // Both may have begun the same list.
  const [was, mine, theirs] = [base ?? {}, own, other].map(entriesOf)
  if (!was || !mine || !theirs || Array.isArray(own) !== Array.isArray(other)) throw new Clash()
  const merged = mergeEntries(...withSameNames(was, mine, theirs))
  return Array.isArray(own) ? [...merged.values()] : fromMembers(merged)
}

/**
 * Whether a merged document has the changes of both: lines alone may put one into the neighbour of what was meant, as
 * endpoints read alike.
 *
 * @param chosen whose text stands wherever lines couldn't tell
 */
export function holdsBoth(
  base: unknown,
  own: unknown,
  other: unknown,
  merged: unknown,
  chosen?: 'own' | 'other',
): boolean {
  if (chosen && sameValue(merged, chosen === 'own' ? own : other, false)) return true
  const isOwnOld = sameValue(own, base, false) || sameValue(own, other, false)
  const isClear = isOwnOld || sameValue(other, base, false)
  if (isClear && sameValue(merged, isOwnOld ? other : own, false)) return true
  if (isClear && !chosen) return false
  const now = entriesOf(merged)
  const [ownEntries, otherEntries] = [own, other].map(entriesOf)
  if (ownEntries && otherEntries && now) {
    const [was, mine, theirs] = withSameNames(entriesOf(base) ?? new Map(), ownEntries, otherEntries)
    const names = new Set([...mine.keys(), ...theirs.keys(), ...now.keys()])
    return [...names].every((name) =>
      holdsBoth(was.get(name), mine.get(name), theirs.get(name), now.get(name), chosen),
    )
  }
  // Lines know more of a long text, which both may have changed in different places.
  return !isClear && typeof merged === 'string' && merged !== own && merged !== other
}

type Entries = Map<string, unknown>

/** Members by their names; items by theirs, or by all they say. */
function entriesOf(value: unknown): Entries | undefined {
  if (isRecord(value)) return membersOf(value)
  if (!Array.isArray(value)) return undefined
  const entries = new Map(value.map((item) => [itemKey(item) ?? JSON.stringify(item), item]))
  // Nothing tells twins apart.
  return entries.size < value.length ? undefined : entries
}

/** What one of both has only renamed has its new name everywhere: the other's changes belong to the same thing. */
function withSameNames(base: Entries, own: Entries, other: Entries): [Entries, Entries, Entries] {
  const names = new Map([...newNames(base, own, other), ...newNames(base, other, own)])
  const renamed = (entries: Entries): Entries =>
    new Map([...entries].map(([name, value]) => [names.get(name) ?? name, value]))
  return names.size > 0 ? [renamed(base), renamed(own), renamed(other)] : [base, own, other]
}

/** The names that somebody has given to things in which the other has changed something. */
function newNames(base: Entries, by: Entries, other: Entries): [string, string][] {
  const gone = [...base].filter(([name]) => !by.has(name))
  const isChanged = ([name, value]: [string, unknown]) =>
    other.has(name) && !sameValue(other.get(name), value, false)
  return gone.filter(isChanged).flatMap(([name, value]) => {
    const isSame = ([, another]: [string, unknown]) => sameValue(another, value, false)
    const now = [...by].filter((entry) => !base.has(entry[0]) && !other.has(entry[0]) && isSame(entry))
    // Nothing tells twins apart.
    return now.length === 1 && gone.filter(isSame).length === 1 ? [[name, now[0]![0]]] : []
  })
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
