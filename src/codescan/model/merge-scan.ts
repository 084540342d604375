import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember, setMember } from '../../openapi/document'
import { groupBy } from '../../openapi/import/group-by'
import { fragmentKeys } from '../../openapi/json-pointer'
import { formatOperationRef } from '../../openapi/operation-ref'
import { getOperation, isStandardMethod, listOperations, withOperation } from '../../openapi/path-item'
import { differingPlaces } from './differing-places'
import { isSame, mergeValue } from './merge-values'
import { isReferredTo, movedInCode, withMoved } from './moved-routes'
import { namedSchemas } from './named-schemas'
import { markOf } from './scan-marks'
import { inOwnNames } from './schema-names'
import { inOneSpelling, type Paths, withoutReferences } from './spelled-paths'

export interface MergedScan {
  document: OpenApiDocument
  /** Where it still says something else than the code does lately, by operation: "GET /pets". */
  differences: Record<string, string[]>
  /** How many of its routes the code has elsewhere now. */
  moved: number
}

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
): MergedScan {
  const { paths: spelledOut, asReferences } = withoutReferences(current)
  const moved = isReferredTo(current) ? [] : movedInCode(base, scanned)
  const [ours, theirs, before] = inOneSpelling({ ...current, paths: withMoved(spelledOut, moved) }, scanned, {
    ...base,
    paths: withMoved(base.paths ?? {}, moved),
  })
  const own = { ...current, paths: ours }
  const [code, known] = inOwnNames(own, { ...scanned, paths: theirs }, { ...base, paths: before })
  const components: JsonObject = { ...recordOf(current.components) }
  for (const [section, entries] of Object.entries(recordOf(code.components))) {
    const merged = mergeMap(components[section], entries, recordOf(known.components)[section], mergeEntry)
    if (Object.keys(merged).length > 0) components[section] = merged
  }
  const merged = mergeMap(own.paths, code.paths, known.paths, mergePathItem) as Paths
  const paths = asReferences(
    withOwnIds(merged, { ours: own.paths, theirs: code.paths!, before: known.paths! }),
  )
  bringBack(components, code, paths)
  return {
    document: { ...current, paths, ...(Object.keys(components).length > 0 && { components }) },
    differences: differencesIn({ paths: merged, components }, code, known),
    moved: moved.length,
  }
}

/** A schema in which document and code differ counts for each operation that it belongs to. */
function differencesIn(
  merged: Pick<OpenApiDocument, 'paths' | 'components'>,
  scanned: OpenApiDocument,
  base: OpenApiDocument,
): Record<string, string[]> {
  const operations = Object.entries(merged.paths ?? {}).flatMap(([path, item]) =>
    listOperations(item).flatMap(([method, operation]) => {
      const [now, before] = [scanned, base].map(({ paths }) => getOperation(ownMember(paths, path), method))
      const told = markOf(operation)?.differences
      return now ? [{ reference: formatOperationRef(method, path), operation, now, before, told }] : []
    }),
  )
  const allTold = operations.flatMap(({ told = [] }) => told)
  const schemasOf = ({ components }: Pick<OpenApiDocument, 'components'>) => recordOf(components?.schemas)
  const withoutOld = withoutChanged(schemasOf(base), schemasOf(scanned))
  const schemas = new Map<string, string[]>()
  for (const [name, now] of Object.entries(schemasOf(scanned))) {
    const [own, before] = [merged, base].map((document) => ownMember(schemasOf(document), name))
    if (own === undefined) continue
    const places = differingPlaces(own, now, withoutOld(before), allTold, `.${name}`)
    if (places.length > 0) schemas.set(name, places)
  }
  return Object.fromEntries(
    operations.flatMap(({ reference, operation, now, before, told }) => {
      const shared = schemas.size > 0 ? namedSchemas(operation, schemasOf(merged)) : []
      const places = [
        ...differingPlaces(operation, now, withoutOld(before), told),
        ...shared.flatMap((name) => schemas.get(name) ?? []),
      ]
      return places.length > 0 ? [[reference, places]] : []
    }),
  )
}

/** Whoever refers to a schema says something new when that has changed, though the reference is the same. */
function withoutChanged(before: JsonObject, now: JsonObject): <Value>(value: Value) => Value {
  const changed = Object.keys(before).filter((name) => !isSame(before[name], now[name]))
  if (changed.length === 0) return (value) => value
  const all = new Set(
    Object.keys(before).filter((name) =>
      [name, ...namedSchemas(before[name], before)].some((one) => changed.includes(one)),
    ),
  )
  const references = /"#\/components\/schemas\/([^"]+)"/g
  return (value) =>
    value &&
    JSON.parse(JSON.stringify(value).replace(references, (own, name) => (all.has(name) ? '""' : own)))
}

/**
 * What the code has no more stands beside what it has lately: that gets the operationId. One that the user has given to
 * another operation stays there.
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

const mergeEntry: Merge = (ours, theirs, base) => mergeValue(ours, theirs, base)

/** Operations that have left the code stay beside the others; what a path says beside them is the user's. */
const mergePathItem: Merge = (ours, theirs, base) => {
  if (!isRecord(ours) || !isRecord(theirs)) return ours
  const merged = { ...ours }
  const old = recordOf(base)
  for (const [name, value] of Object.entries(theirs)) {
    if (name === 'additionalOperations') {
      merged[name] = mergeMap(ours[name], value, old[name], mergeEntry)
    } else if (!isStandardMethod(name)) continue
    else if (Object.hasOwn(ours, name)) merged[name] = mergeValue(ours[name], value, old[name])
    else if (!Object.hasOwn(old, name)) merged[name] = value
  }
  return merged
}
