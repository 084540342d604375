import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember, type PathItem, setMember } from '../../openapi/document'
import { fragmentKeys } from '../../openapi/json-pointer'
import { isStandardMethod, listOperations, withOperation } from '../../openapi/path-item'
import { templateNames } from '../../openapi/path-template'
import { dereference, isReference } from '../../openapi/references/resolve-reference'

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
  const paths = asReferences(mergeMap(ours, theirs, before, mergePathItem) as Paths)
  bringBack(components, scanned, paths)
  return { ...current, paths, ...(Object.keys(components).length > 0 && { components }) }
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

/** Where only the names of variables in a path have changed, it is the same path. */
export const pathShape = (path: string): string => path.replace(/\{[^}]*\}/g, '{}')

type Paths = Record<string, PathItem>

/** The paths of all three, each as the user spells it where he has renamed its variables, else as the code does now. */
function inOneSpelling(...documents: [OpenApiDocument, OpenApiDocument, OpenApiDocument]) {
  const [ours, theirs, before] = documents.map(spellings) as [Spellings, Spellings, Spellings]
  return documents.map((document) => {
    const paths: Paths = {}
    for (const [path, item] of Object.entries(document.paths ?? {})) {
      const shape = pathShape(path)
      const [own, old] = [ours.get(shape), before.get(shape)]
      const wanted = own && own !== old ? own : theirs.get(shape)
      // Two of one shape are told apart by these names alone.
      const isClear = [ours, theirs, before].every((each) => each.get(shape) !== null)
      if (wanted && isClear) setMember(paths, wanted, withVariables(item, path, wanted))
      else setMember(paths, path, item)
    }
    return paths
  })
}

/** The path of each shape; null where there are several. */
type Spellings = Map<string, string | null>

function spellings({ paths = {} }: OpenApiDocument): Spellings {
  const found: Spellings = new Map()
  for (const path of Object.keys(paths)) {
    const shape = pathShape(path)
    found.set(shape, found.has(shape) ? null : path)
  }
  return found
}

/** The paths with the parameters themselves where references to them stand, and the way back for those that are still the same. */
function withoutReferences(document: OpenApiDocument) {
  const references = new Map<string, unknown>()
  const keyFor = (path: string, parameter: unknown) => `${pathShape(path)} ${canonicalJson(parameter)}`
  const paths = changeParameters(document.paths, (parameter, path) => {
    const found = isReference(parameter) ? dereference(parameter, document) : undefined
    if (!isRecord(found)) return parameter
    references.set(keyFor(path, found), parameter)
    return found
  })
  const asReferences = (merged: Paths) =>
    references.size === 0
      ? merged
      : changeParameters(merged, (parameter, path) => references.get(keyFor(path, parameter)) ?? parameter)
  return { paths, asReferences }
}

type Change = (parameter: unknown, path: string) => unknown

function changeParameters(paths: Paths = {}, change: Change): Paths {
  const changed: Paths = {}
  for (const [path, item] of Object.entries(paths)) {
    setMember(changed, path, isRecord(item) ? withParameters(item, (each) => change(each, path)) : item)
  }
  return changed
}

/** A path with each parameter changed, its operations' included. */
function withParameters(item: PathItem, change: (parameter: unknown) => unknown): PathItem {
  const changed = <Part extends JsonObject>(part: Part): Part =>
    Array.isArray(part.parameters) ? { ...part, parameters: part.parameters.map(change) } : part
  return listOperations(item).reduce(
    (copy, [method, operation]) => withOperation(copy, method, changed(operation)),
    changed(item),
  )
}

/** What a path says, with the variables of another spelling of it. */
function withVariables(item: PathItem, path: string, wanted: string): PathItem {
  if (path === wanted || !isRecord(item)) return item
  const names = new Map(templateNames(path).map((name, place) => [name, templateNames(wanted)[place]]))
  return withParameters(item, (parameter) =>
    isRecord(parameter) && parameter.in === 'path' && names.has(String(parameter.name))
      ? { ...parameter, name: names.get(String(parameter.name)) }
      : parameter,
  )
}
