import { isRecord, type JsonObject } from '../../base/record'
import type { Parameter } from '../../openapi/document'
import { localTarget } from './local-reference'

export interface SchemaField {
  name: string
  /** Resolved where that is possible. */
  schema: unknown
  required: boolean
}

/** Longer chains of references and compositions are circles, or nothing that anybody can read. */
const longestChain = 64

/** Resolved schemas by document: many views ask for the same ones, and get the same object each time. */
const resolvedSchemas = new WeakMap<object, WeakMap<object, JsonObject | null>>()

/** The schema with its reference followed and its `allOf` merged; its fields stay as written. */
export function resolveViewSchema(schema: unknown, document: unknown): JsonObject | undefined {
  if (!isRecord(schema) || !isRecord(document)) return undefined
  const known = resolvedSchemas.get(document) ?? new WeakMap<object, JsonObject | null>()
  resolvedSchemas.set(document, known)
  if (!known.has(schema)) known.set(schema, createResolver(document)(schema, new Set()) ?? null)
  return known.get(schema) ?? undefined
}

function createResolver(document: JsonObject) {
  // Without it, compositions that share parts take exponential time.
  const done = new Map<unknown, JsonObject | undefined>()

  function resolve(schema: unknown, path: ReadonlySet<unknown>): JsonObject | undefined {
    if (!isRecord(schema) || path.has(schema) || path.size >= longestChain) return undefined
    if (!done.has(schema)) done.set(schema, resolveAnew(schema, new Set(path).add(schema)))
    return done.get(schema)
  }

  function resolveAnew(schema: JsonObject, path: Set<unknown>): JsonObject | undefined {
    const { $ref, allOf, ...others } = schema
    if (typeof $ref === 'string') {
      if (path.has($ref) || !$ref.startsWith('#/')) return undefined
      const target = resolve(localTarget(document, $ref), path.add($ref))
      const beside = allOf === undefined ? others : { ...others, allOf }
      return target && Object.keys(beside).length > 0 ? { ...target, ...beside } : target
    }
    if (!Array.isArray(allOf) || allOf.length === 0) return schema
    return [...allOf.map((member) => resolve(member, path)), others].reduce<JsonObject>(
      (merged, part) => (part ? mergeSchemas(merged, part) : merged),
      {},
    )
  }
  return resolve
}

const mergeSchemas = (first: JsonObject, second: JsonObject): JsonObject => ({
  ...first,
  ...second,
  properties: { ...asRecord(first.properties), ...asRecord(second.properties) },
  required: [...new Set([...asList(first.required), ...asList(second.required)])],
})

const asRecord = (value: unknown): JsonObject => (isRecord(value) ? value : {})
const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

const isList = ({ type }: JsonObject): boolean =>
  type === 'array' || (Array.isArray(type) && type.includes('array'))

/** The fields that a reader can open: an object's properties, or those of a list's items. */
export function schemaFields(schema: unknown, document: unknown): SchemaField[] {
  const visited = new Set<unknown>()
  let resolved = resolveViewSchema(schema, document)
  while (resolved && isList(resolved) && resolved.items !== undefined) {
    if (visited.has(resolved) || visited.size >= longestChain) return []
    visited.add(resolved)
    resolved = resolveViewSchema(resolved.items, document)
  }
  if (!isRecord(resolved?.properties)) return []
  const required = new Set(asList(resolved.required))
  return Object.entries(resolved.properties).map(([name, property]) => ({
    name,
    schema: resolveViewSchema(property, document) ?? property,
    required: required.has(name),
  }))
}

/** A parameter says what it holds in its `schema`, else under a media type. */
export function parameterSchema(parameter: Parameter, document: unknown): JsonObject | undefined {
  if ('schema' in parameter) return resolveViewSchema(parameter.schema, document)
  return Object.values(asRecord(parameter.content))
    .map((media) => resolveViewSchema(asRecord(media).schema, document))
    .find((schema) => schema !== undefined)
}
