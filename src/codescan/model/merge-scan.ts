import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember, setMember } from '../../openapi/document'
import { groupBy } from '../../openapi/import/group-by'
import { fragmentKeys } from '../../openapi/json-pointer'
import { getOperation, isStandardMethod, listOperations, withOperation } from '../../openapi/path-item'
import { inOneSpelling, type Paths, withoutReferences } from './spelled-paths'

/**
 * Brings a new scan into a document that an earlier one was made into. What the code has changed since then comes in,
 * unless somebody has changed the same by hand; whatever the code no longer has stays.
 *
 * @param base what the earlier scan found
 */
export function mergeScan(
  current: OpenApiDocument,
  scanned: OpenApiDocument,
  base: OpenApiDocument,
): OpenApiDocument {
  const { paths: spelledOut, asReferences } = withoutReferences(current)
  const [ours, theirs, before] = inOneSpelling({ ...current, paths: spelledOut }, scanned, base)
  const components: JsonObject = { ...recordOf(current.components) }
  for (const [section, entries] of Object.entries(recordOf(scanned.components))) {
    const merged = mergeMap(components[section], entries, recordOf(base.components)[section], mergeValue)
    if (Object.keys(merged).length > 0) components[section] = merged
  }
  const merged = mergeMap(ours, theirs, before, mergePathItem) as Paths
  const paths = asReferences(withOwnIds(merged, { ours, theirs, before }))
  bringBack(components, scanned, paths)
  return { ...current, paths, ...(Object.keys(components).length > 0 && { components }) }
}

/**
 * A route that has moved in the code stands at its old place, too: its operationId goes with it. One that the user has
 * given to another operation stays there.
 */
function withOwnIds(
  merged: Paths,
  { ours, theirs, before }: Record<'ours' | 'theirs' | 'before', Paths>,
): Paths {
  const at = (paths: Paths, path: string, method: string) => getOperation(ownMember(paths, path), method)
  const operations = Object.entries(merged).flatMap(([path, item]) =>
    listOperations(item).map(([method, operation]) => {
      const isOld = at(ours, path, method)?.operationId === operation.operationId
      const isGone = isOld && at(before, path, method) && !at(theirs, path, method)
      return { path, method, operation, claim: isGone ? 'gone' : isOld ? 'old' : 'new' }
    }),
  )
  const paths = { ...merged }
  for (const [id, named] of groupBy(operations, ({ operation }) => operation.operationId)) {
    if (id === undefined || !named.some(({ claim }) => claim === 'new')) continue
    const yielding = named.some(({ claim }) => claim === 'old') ? ['gone', 'new'] : ['gone']
    for (const { path, method, operation, claim } of named) {
      if (!yielding.includes(claim)) continue
      const { operationId: _, ...others } = operation
      setMember(paths, path, withOperation(paths[path], method, others))
    }
  }
  return paths
}

/** What the user took out stays out, but for what a new operation needs. */
function bringBack(components: JsonObject, scanned: OpenApiDocument, paths: Paths): void {
  const places = [{ paths, components } as unknown]
  for (const place of places) {
    for (const [, pointer] of JSON.stringify(place).matchAll(/"\$ref":"#(\/components\/[^"]+)"/g)) {
      const [, section, name] = fragmentKeys(pointer!) as [string, string, string]
      const found = ownMember(ownMember(scanned.components, section), name)
      const known = recordOf(components[section])
      if (found === undefined || Object.hasOwn(known, name)) continue
      components[section] = { ...known, [name]: found }
      places.push(found)
    }
  }
}

type Merge = (ours: unknown, theirs: unknown, base: unknown) => unknown

const isSame = (one: unknown, other: unknown) => canonicalJson(one) === canonicalJson(other)

/** Entries that only one side has stay; one that the user took out stays out. */
function mergeMap(ours: unknown, theirs: unknown, base: unknown, merge: Merge): JsonObject {
  const [own, old] = [recordOf(ours), recordOf(base)]
  const merged: JsonObject = { ...own }
  for (const [name, value] of Object.entries(recordOf(theirs))) {
    if (Object.hasOwn(own, name)) setMember(merged, name, merge(own[name], value, old[name]))
    else if (!Object.hasOwn(old, name)) setMember(merged, name, value)
  }
  return merged
}

/** Operations that have left the code stay beside the others; what a path says beside them is the user's. */
const mergePathItem: Merge = (ours, theirs, base) => {
  if (!isRecord(ours) || !isRecord(theirs)) return ours
  const merged = { ...ours }
  const old = recordOf(base)
  for (const [name, value] of Object.entries(theirs)) {
    if (name === 'additionalOperations') {
      merged[name] = mergeMap(ours[name], value, old[name], mergeValue)
    } else if (!isStandardMethod(name)) continue
    else if (Object.hasOwn(ours, name)) merged[name] = mergeValue(ours[name], value, old[name])
    else if (!Object.hasOwn(old, name)) merged[name] = value
  }
  return merged
}

/** The code's value where only the code has changed; else the user's, member by member. */
const mergeValue: Merge = (ours, theirs, base) => {
  if (isSame(theirs, base) || isSame(ours, theirs)) return ours
  if (isSame(ours, base)) return theirs
  if (isRecord(ours) && isRecord(theirs)) return mergeMembers(ours, theirs, recordOf(base))
  if (Array.isArray(ours) && Array.isArray(theirs)) return mergeList(ours, theirs, listOf(base))
  return ours
}

function mergeMembers(ours: JsonObject, theirs: JsonObject, base: JsonObject): JsonObject {
  const merged: JsonObject = {}
  for (const [name, value] of Object.entries(ours)) {
    const isGone = !Object.hasOwn(theirs, name) && Object.hasOwn(base, name) && isSame(value, base[name])
    if (!isGone)
      setMember(
        merged,
        name,
        Object.hasOwn(theirs, name) ? mergeValue(value, theirs[name], base[name]) : value,
      )
  }
  for (const [name, value] of Object.entries(theirs)) {
    if (!Object.hasOwn(ours, name) && !Object.hasOwn(base, name)) setMember(merged, name, value)
  }
  return merged
}

/** What tells the items of a list apart: a parameter its place and name, a text itself. */
const keyOf = (item: unknown): string | undefined => {
  if (typeof item === 'string' || typeof item === 'number') return JSON.stringify(item)
  return isRecord(item) && typeof item.name === 'string' && typeof item.in === 'string'
    ? `${item.in} ${item.name}`
    : undefined
}

function mergeList(ours: unknown[], theirs: unknown[], base: unknown[]): unknown[] {
  const byKey = (items: unknown[]) => new Map(items.map((item) => [keyOf(item), item]))
  const [own, other, old] = [ours, theirs, base].map(byKey) as [
    Map<string | undefined, unknown>,
    Map<string | undefined, unknown>,
    Map<string | undefined, unknown>,
  ]
  // Items without a name can't be told apart: the list as a whole is the user's.
  if ([own, other, old].some((map) => map.has(undefined))) return ours
  const kept = ours.flatMap((item) => {
    const key = keyOf(item)
    if (other.has(key)) return [mergeValue(item, other.get(key), old.get(key))]
    return old.has(key) && isSame(item, old.get(key)) ? [] : [item]
  })
  const added = theirs.filter((item) => !own.has(keyOf(item)) && !old.has(keyOf(item)))
  return [...kept, ...added]
}
