import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import type { Parameter } from '../../openapi/document'
import { namedSchemas } from '../../openapi/example-value/kinds'
import { localKeys, resolveLocalPointer } from '../../openapi/references/local-reference'
import { besideReference, isReference } from '../../openapi/references/resolve-reference'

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
    if (!done.has(schema)) {
      const inner = new Set(path).add(schema)
      done.set(schema, withOnlyAlternative(resolveAnew(schema, inner), inner))
    }
    return done.get(schema)
  }

  /** "A pet or null" says all that is said about a pet. */
  function withOnlyAlternative(schema: JsonObject | undefined, path: Set<unknown>): JsonObject | undefined {
    if (!schema || hasFields(schema)) return schema
    const kind = listOf(schema.oneOf).length > 0 ? 'oneOf' : 'anyOf'
    const { [kind]: members, ...beside } = schema
    const others = listOf(members).filter((member) => !isNull(member))
    const only = others.length === 1 && resolve(others[0], path)
    if (!only) return schema
    const merged = mergeSchemas(only, beside)
    return others.length < listOf(members).length ? orNull(merged) : merged
  }

  function resolveAnew(schema: JsonObject, path: Set<unknown>): JsonObject | undefined {
    const known = withHeirs(schema)
    const { $ref, allOf, ...others } = known
    if (typeof $ref === 'string') {
      if (path.has($ref)) return undefined
      const target = resolve(resolveLocalPointer($ref, document), path.add($ref))
      const beside = besideReference(schema, document)
      return target && Object.keys(beside).length > 0 ? mergeSchemas(target, beside) : target
    }
    if (!Array.isArray(allOf) || allOf.length === 0) return known
    return [...allOf.map((member) => resolve(member, path)), others].reduce<JsonObject>(
      (merged, part) => (part ? mergeSchemas(merged, withoutKind(part, schema)) : merged),
      {},
    )
  }

  /** Without a list, the kinds of a schema are those that build on it, each under its own name. */
  function withHeirs(schema: JsonObject): JsonObject {
    const { discriminator, oneOf, anyOf } = schema
    if (!isRecord(discriminator) || oneOf || anyOf || isFilled(discriminator.mapping)) return schema
    const heirs = namedSchemas(document).heirsOf(schema)
    if (heirs.length === 0) return schema
    const mapping = Object.fromEntries(
      heirs.map(({ $ref }) => [localKeys(document, $ref)?.at(-1) ?? $ref, $ref]),
    )
    return { ...schema, discriminator: { ...discriminator, mapping } }
  }

  /** `Pet` may be oneOf `Cat` and `Dog`, and `Cat` allOf `Pet` and more: which pets there are is no matter of a cat. */
  function withoutKind({ oneOf, discriminator, ...parent }: JsonObject, child: JsonObject): JsonObject {
    const kinds = [...listOf(oneOf), ...subtypes({ discriminator }).map(({ written }) => written)]
    const isKind = (member: unknown) =>
      isReference(member) && resolveLocalPointer(member.$ref, document) === child
    if (kinds.some(isKind)) return parent
    return {
      ...parent,
      ...(oneOf !== undefined && { oneOf }),
      ...(discriminator !== undefined && { discriminator }),
    }
  }
  return resolve
}

/** What a discriminator can tell from each other, by the values that stand for them. */
export const subtypes = ({ discriminator }: JsonObject): { value: string; written: { $ref: string } }[] =>
  Object.entries(recordOf(recordOf(discriminator).mapping)).map(([value, target]) => {
    const name = textOf(target)
    return { value, written: { $ref: name.includes('/') ? name : `#/components/schemas/${name}` } }
  })

const mergeSchemas = (first: JsonObject, second: JsonObject): JsonObject => ({
  ...first,
  ...second,
  properties: { ...recordOf(first.properties), ...recordOf(second.properties) },
  required: [...new Set([...listOf(first.required), ...listOf(second.required)])],
})

const isFilled = (value: unknown): value is JsonObject => Object.keys(recordOf(value)).length > 0

export const hasFields = ({ properties, patternProperties }: JsonObject): boolean =>
  isFilled(properties) || isFilled(patternProperties)

/** What each value of a map holds; undefined for an object with fields of its own. */
export const mapValueSchema = (schema: JsonObject): JsonObject | undefined =>
  isFilled(schema.additionalProperties) && !hasFields(schema) ? schema.additionalProperties : undefined

export const isList = ({ type }: JsonObject): boolean =>
  type === 'array' || (Array.isArray(type) && type.includes('array'))

/** What each entry of a list or a map holds, or the text of a document within the document. */
export function heldSchema(schema: JsonObject): unknown {
  if (listOf(schema.prefixItems).length > 0) return undefined
  if (isFilled(schema.contentSchema)) return schema.contentSchema
  return isList(schema) ? schema.items : mapValueSchema(schema)
}

export const isNull = (schema: unknown): boolean => recordOf(schema).type === 'null'

export const allowsNull = ({ type, nullable }: JsonObject): boolean =>
  nullable === true || listOf(type).includes('null')

const orNull = (schema: JsonObject): JsonObject =>
  schema.type === undefined
    ? { ...schema, nullable: true }
    : { ...schema, type: [...new Set([schema.type, 'null'].flat())] }

/** What a reader sees on opening a schema: what lists and maps hold, however deep. */
export function innerSchema(schema: unknown, document: unknown): JsonObject | undefined {
  const visited = new Set<unknown>()
  let inner = resolveViewSchema(schema, document)
  while (inner) {
    const held = heldSchema(inner)
    if (held === undefined) return inner
    if (visited.has(inner) || visited.size >= longestChain) return undefined
    visited.add(inner)
    inner = resolveViewSchema(held, document)
  }
  return undefined
}

/** The fields that a reader can open: an object's properties, or those of what a list or a map holds. */
export function schemaFields(schema: unknown, document: unknown): SchemaField[] {
  const inner = innerSchema(schema, document)
  return inner
    ? writtenFields(inner).map((field) => ({
        ...field,
        schema: resolveViewSchema(field.schema, document) ?? field.schema,
      }))
    : []
}

/** The fields of a resolved object, or the places of a tuple, each with its schema as it stands there. */
export function writtenFields(schema: JsonObject): SchemaField[] {
  const places = listOf(schema.prefixItems).map((item, at) => ({
    name: `[${at}]`,
    schema: item,
    required: false,
  }))
  if (places.length > 0) {
    const others = { name: `[${places.length}…]`, schema: schema.items, required: false }
    return isFilled(schema.items) ? [...places, others] : places
  }
  if (!hasFields(schema)) return []
  const required = new Set(listOf(schema.required))
  const { properties, patternProperties, additionalProperties } = schema
  return Object.entries({
    ...recordOf(properties),
    ...recordOf(patternProperties),
    ...(isFilled(additionalProperties) && { '*': additionalProperties }),
  }).map(([name, property]) => ({ name, schema: property, required: required.has(name) }))
}

/** A parameter says what it holds in its `schema`, else under a media type. */
export function parameterSchema(parameter: Parameter, document: unknown): JsonObject | undefined {
  if ('schema' in parameter) return resolveViewSchema(parameter.schema, document)
  return Object.values(recordOf(parameter.content))
    .map((media) => resolveViewSchema(recordOf(media).schema, document))
    .find((schema) => schema !== undefined)
}
