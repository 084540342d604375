import { fromMembers, membersOf } from '../../base/members'
import { isRecord } from '../../base/record'
import { sameValue } from '../../openapi/text/same-value'

/** What an edit made of `before`, while others made `now` of it. Where both changed the same, the edit counts. */
export function mergeEdit(before: unknown, after: unknown, now: unknown): unknown {
  if (sameValue(before, now, false)) return after
  if (!isRecord(before) || !isRecord(after) || !isRecord(now)) return sameValue(before, after) ? now : after
  const members = membersOf(after)
  for (const [name, value] of members) {
    if (Object.hasOwn(now, name)) members.set(name, mergeEdit(before[name], value, now[name]))
    else if (Object.hasOwn(before, name) && sameValue(before[name], value)) members.delete(name)
  }
  for (const [name, value] of membersOf(now))
    if (!Object.hasOwn(before, name) && !members.has(name)) members.set(name, value)
  return fromMembers(members)
}
