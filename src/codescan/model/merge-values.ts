import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf } from '../../base/record'
import { setMember } from '../../openapi/document'
import { itemKey } from '../../openapi/merge/item-key'

export const isSame = (one: unknown, other: unknown) => canonicalJson(one) === canonicalJson(other)

/** Their members have names that somebody has chosen: none of them is a keyword. */
export const maps = ['properties', 'patternProperties', '$defs', 'schemas', 'content', 'responses', 'headers']
/** Data, which means something only as a whole. */
const data = ['example', 'examples', 'default', 'value', 'enum', 'const']
/** These say what kind of thing stands there; what stands beside them belongs to that kind. */
const kindWords = ['$ref', 'type', 'format', 'enum', 'const', 'oneOf', 'anyOf', 'allOf', 'not']
/** What people write about a thing, whatever it is. */
const isWord = (name: string) =>
  name.startsWith('x-') ||
  ['title', 'summary', 'description', 'example', 'examples', 'externalDocs', 'deprecated'].includes(name)

/** An array and an object are two things, and so are a reference and a schema; no member of one fits the other. */
export const isOneKind = (ours: JsonObject, theirs: JsonObject): boolean =>
  kindWords.every((word) => isSame(ours[word], theirs[word]))

/**
 * What the code says where only the code has changed, else what the user says. Where both have changed the same thing,
 * that goes member by member; of two different things the user's stays, as a whole.
 *
 * @param name the member that the value is; empty for one that somebody has named
 */
export function mergeValue(ours: unknown, theirs: unknown, base: unknown, name = ''): unknown {
  if (isSame(theirs, base) || isSame(ours, theirs)) return ours
  if (isSame(ours, base)) return theirs
  if (data.includes(name)) return ours
  if (Array.isArray(ours) && Array.isArray(theirs)) return mergeList(ours, theirs, listOf(base))
  if (!isRecord(ours) || !isRecord(theirs)) return ours
  const old = isRecord(base) ? base : {}
  const isMap = maps.includes(name)
  if (isMap || isOneKind(ours, theirs)) return mergeMembers(ours, theirs, old, isMap)
  const [words, thing] = [wordsOf(ours), thingOf(ours)]
  if (!isSame(thing, thingOf(old))) return ours
  // Only words were written about it, and they hold of what the code has there now.
  return { ...thingOf(theirs), ...mergeMembers(words, wordsOf(theirs), wordsOf(old), false) }
}

const pick = (value: JsonObject, isWanted: (name: string) => boolean): JsonObject =>
  Object.fromEntries(Object.entries(value).filter(([name]) => isWanted(name)))
const wordsOf = (value: JsonObject) => pick(value, isWord)
const thingOf = (value: JsonObject) => pick(value, (name) => !isWord(name))

function mergeMembers(ours: JsonObject, theirs: JsonObject, base: JsonObject, isMap: boolean): JsonObject {
  const merged: JsonObject = {}
  for (const [name, value] of Object.entries(ours)) {
    const isThere = Object.hasOwn(theirs, name)
    if (!isThere && Object.hasOwn(base, name) && isSame(value, base[name])) continue
    const next = isThere ? mergeValue(value, theirs[name], base[name], isMap ? '' : name) : value
    setMember(merged, name, next)
  }
  for (const [name, value] of Object.entries(theirs)) {
    if (!Object.hasOwn(ours, name) && !Object.hasOwn(base, name)) setMember(merged, name, value)
  }
  return merged
}

function mergeList(ours: unknown[], theirs: unknown[], base: unknown[]): unknown[] {
  const [own, other, old] = [ours, theirs, base].map(
    (items) => new Map(items.map((item) => [itemKey(item), item])),
  ) as [Items, Items, Items]
  // Items without a name can't be told apart: the list as a whole is the user's.
  if ([own, other, old].some((items) => items.has(undefined))) return ours
  const kept = ours.flatMap((item) => {
    const key = itemKey(item)
    if (other.has(key)) return [mergeValue(item, other.get(key), old.get(key))]
    return old.has(key) && isSame(item, old.get(key)) ? [] : [item]
  })
  const added = theirs.filter((item) => !own.has(itemKey(item)) && !old.has(itemKey(item)))
  return [...kept, ...added]
}

type Items = Map<string | undefined, unknown>
