import { fromMembers, membersOf } from '../../base/members'
import { isRecord } from '../../base/record'
import { valueAt } from '../json-pointer'
import { schemaHome } from '../schema-home'
import { findPlace, rootPlace } from './find-place'
import { readNotation } from './notation'
import { placeOf, readCollection } from './read-collection'

/**
 * `after`, where the aliases of a named schema stand for its new value: whoever wrote "*address" for it meant whatever an
 * address is. Any other anchor only saves typing, and an edit concerns one place of it.
 *
 * @param text holds `before`
 */
export function followAnchors<Document>(text: string, before: Document, after: Document): Document {
  if (readNotation(text).json || !/ &[^\s&]/.test(text)) return after
  const home = schemaHome(before)
  const [old, now] = [valueAt(before, home), valueAt(after, home)]
  const place = isRecord(old) && isRecord(now) && findPlace(text, rootPlace(text), home)
  const schemas = place && readCollection(text, place)
  if (!schemas) return after
  /** What becomes of each object; one that many places share stays shared. */
  const values = new Map<unknown, unknown>()
  for (const entry of schemas.entries) {
    const [was, is] = [old, now].map((all) => valueAt(all, [entry.key!]))
    const isChanged = is !== undefined && is !== was
    if (isChanged && readCollection(text, placeOf(schemas, entry))?.anchor) values.set(was, is)
  }
  if (values.size === 0) return after

  function follow(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value
    if (!values.has(value)) values.set(value, followInside(value))
    return values.get(value)
  }
  function followInside(value: object): unknown {
    if (Array.isArray(value)) {
      const items = value.map(follow)
      return items.some((item, index) => item !== value[index]) ? items : value
    }
    if (!isRecord(value)) return value
    const members = [...membersOf(value)]
    const followed = members.map(([name, member]) => [name, follow(member)] as const)
    return followed.some(([, member], index) => member !== members[index]![1]) ? fromMembers(followed) : value
  }
  return follow(after) as Document
}
