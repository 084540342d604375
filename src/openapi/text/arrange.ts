import { isNumber, isOrderKnown } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import type { Entries, Entry } from './entry'
import { onlyByHand } from './only-by-hand'
import { sameValue } from './same-value'
import { memberNames } from './write-value'

/** An entry of the new text: one of the old text, comments included, or a new one. */
export interface Part {
  /** Place in the old text; undefined for a new entry. */
  index?: number
  /** The member's name, which may differ from the one in the old text. */
  key?: string
  before?: unknown
  after?: unknown
}

/** With more differences than this it is another document: looking for what moved would take too long. */
export const mostCompared = 300

/**
 * How old entries, changed or not, and new ones make up `after`. Undefined when they can't: then the whole value has
 * to be written anew.
 *
 * @param losesMerged whether a merge key can't bring in what it did before
 */
export function arrange(
  old: Entries,
  before: unknown,
  after: unknown,
  losesMerged: boolean,
): Part[] | undefined {
  const { kind, entries } = old
  if (kind === 'map' && isRecord(before) && isRecord(after))
    return arrangeMembers(entries, before, after, losesMerged)
  if (kind === 'list' && Array.isArray(before) && Array.isArray(after))
    return arrangeItems(entries, before, after)
  return undefined
}

function arrangeMembers(
  entries: Entry[],
  before: JsonObject,
  after: JsonObject,
  losesMerged: boolean,
): Part[] | undefined {
  const oldNames = new Set(memberNames(before))
  const order = new Map(memberNames(after).map((name, place) => [name, place]))
  // Of several members with one name, JSON.parse takes the last.
  const places = new Map(entries.map(({ key }, index) => [key!, index]))
  const isMerge = (key?: string) => key === '<<' && !oldNames.has(key)
  const inherited = [...oldNames].filter((name) => !places.has(name))
  const understood =
    [...places.keys()].every((key) => oldNames.has(key) || isMerge(key)) &&
    (inherited.length === 0 || [...places.keys()].some(isMerge))
  if (!understood) return undefined

  const newNames = renamedMembers(before, after)
  // What a merge key brings in can be overridden, but not removed: then the rest of it takes the key's place.
  const merges = !losesMerged && inherited.every((name) => order.has(name))
  const firstInherited = inherited.find((name) => order.has(name))
  if (!merges && firstInherited !== undefined) newNames.set('<<', firstInherited)
  const parts: Part[] = []
  entries.forEach(({ key: old }, index) => {
    const key = newNames.get(old) ?? old!
    if (order.has(key) && places.get(old!) === index) {
      parts.push({ index, key, before: before[old!], after: after[key] })
    } else if (order.has(key) || (merges && isMerge(key))) parts.push({ index, key })
  })
  const isPlaced = (name: string) => order.has(name) && (!isNumber(name) || isOrderKnown(after))
  const stays = [...places.keys()].map((name) => newNames.get(name) ?? name).filter(isPlaced)
  const isMoved = (name: string, index: number) =>
    index > 0 && order.get(name)! < order.get(stays[index - 1]!)!
  if (stays.some(isMoved)) parts.sort((a, b) => (order.get(a.key!) ?? -1) - (order.get(b.key!) ?? -1))

  const known = new Set(parts.map(({ key }) => key))
  let previous: string | undefined
  for (const name of order.keys()) {
    if (!known.has(name)) {
      const isInherited = merges && oldNames.has(name) && sameValue(before[name], after[name])
      if (isInherited) continue
      // A new member follows the one that stands before it in `after`.
      const place = previous === undefined ? 0 : parts.findLastIndex(({ key }) => key === previous) + 1
      parts.splice(place, 0, { key: name, after: after[name] })
    }
    previous = name
  }
  return parts
}

/** The new names of members that went while others came, with the same value or one like it. */
function renamedMembers(before: JsonObject, after: JsonObject): Map<string | undefined, string> {
  const oldNames = new Set(memberNames(before))
  const names = new Set(memberNames(after))
  const added = [...names].filter((name) => !oldNames.has(name))
  const removed = [...oldNames].filter((name) => !names.has(name))
  const newNames = new Map<string | undefined, string>()
  if (removed.length > mostCompared) return newNames
  const isOnlyChange = added.length === 1 && removed.length === 1
  for (const name of added) {
    const fits = (old: string) =>
      isAlike(before[old], after[name]) || (isOnlyChange && sameValue(before[old], after[name]))
    const place = removed.findIndex(fits)
    if (place !== -1) newNames.set(removed.splice(place, 1)[0], name)
  }
  return newNames
}

/** Whether `after` is `before` but for an edit: at least half of its members are the same, or alike in turn. */
export function isAlike(before: unknown, after: unknown): boolean {
  if (!isRecord(before) || !isRecord(after)) return false
  const names = memberNames(after)
  const kept = names.filter(
    (name) =>
      Object.hasOwn(before, name) &&
      (sameValue(before[name], after[name]) || isAlike(before[name], after[name])),
  )
  return kept.length > 0 && kept.length * 2 >= Math.max(names.length, memberNames(before).length)
}

function arrangeItems(entries: Entry[], before: unknown[], after: unknown[]): Part[] {
  // The parser takes what follows an empty last item ("- ", as people type) for more items of the inner list.
  if (entries.length !== before.length) throw onlyByHand()
  const origins = originsOfItems(before, after)
  return after.map((item, place) => {
    const index = origins[place]
    return index === undefined ? { after: item } : { index, before: before[index], after: item }
  })
}

/** Which item of the old list each one of the new list was. */
export function originsOfItems(before: unknown[], after: unknown[]): (number | undefined)[] {
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && sameValue(before[head], after[head])) head++
  let tail = 0
  while (tail < shorter - head && sameValue(before.at(-1 - tail), after.at(-1 - tail))) tail++

  // Between them, each item takes the place of an equal one, else of one like it, else of whatever is left.
  const old = [...before.keys()]
  const free = old.slice(head, before.length - tail)
  const changed = after.slice(head, after.length - tail)
  const taken: (number | undefined)[] = changed.map(() => undefined)
  const searches = free.length > mostCompared ? [] : [sameValue, isAlike]
  for (const fits of [...searches, () => true]) {
    for (const [place, item] of changed.entries()) {
      const found = taken[place] === undefined ? free.findIndex((index) => fits(before[index], item)) : -1
      if (found !== -1) taken[place] = free.splice(found, 1)[0]
    }
  }
  return [...old.slice(0, head), ...taken, ...old.slice(before.length - tail)]
}
