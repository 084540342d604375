/*
 * Merges two changes of one value by comparing both with their common start. mergeEdit walks down
 * records member by member and hands lists to mergeItems, which calls it again for items that both
 * sides kept.
 */
import { fromMembers, membersOf } from '../../base/members'
import { isRecord } from '../../base/record'
import { originsOfItems } from '../../openapi/text/arrange'
import { sameValue } from '../../openapi/text/same-value'

/** What an edit made of `before`, while others made `now` of it. Where both changed the same, the edit counts. */
export function mergeEdit(before: unknown, after: unknown, now: unknown): unknown {
  if (sameValue(before, now, false)) return after
  if (Array.isArray(before) && Array.isArray(after) && Array.isArray(now))
    return mergeItems(before, after, now)
  if (!isRecord(before) || !isRecord(after) || !isRecord(now)) return sameValue(before, after) ? now : after
  const members = membersOf(after)
  for (const [name, value] of members) {
    // A member that the others removed goes too, unless the edit changed it.
    if (Object.hasOwn(now, name)) members.set(name, mergeEdit(before[name], value, now[name]))
    else if (Object.hasOwn(before, name) && sameValue(before[name], value)) members.delete(name)
  }
  // A name that before had and the edit lacks was deleted by the edit, so it does not come back.
  for (const [name, value] of membersOf(now))
    if (!Object.hasOwn(before, name) && !members.has(name)) members.set(name, value)
  return fromMembers(members)
}

/** In the order of the edit; what others have added follows the item that it stands behind. */
function mergeItems(before: unknown[], after: unknown[], now: unknown[]): unknown[] {
  const places = originsOfItems(before, now)
  const edited = originsOfItems(before, after).map((origin, place) => ({ origin, value: after[place] }))
  const merged = edited.flatMap(({ origin, value }): { origin?: number; value: unknown }[] => {
    if (origin === undefined) return [{ value }]
    const place = places.indexOf(origin)
    if (place !== -1) return [{ origin, value: mergeEdit(before[origin], value, now[place]) }]
    return sameValue(before[origin], value) ? [] : [{ origin, value }]
  })
  let behind = 0
  for (const [place, origin] of places.entries()) {
    // Without the check for undefined, an item new in now would match one that the edit added, as
    // neither has an origin. For before [cash], after [cash, card] and now [bank, cash], bank goes
    // in at 0 and cash then moves behind to 2.
    const at = origin === undefined ? -1 : merged.findIndex((each) => each.origin === origin)
    if (at !== -1) behind = at + 1
    else if (origin === undefined) merged.splice(behind++, 0, { value: now[place] })
  }
  return merged.map(({ value }) => value)
}
