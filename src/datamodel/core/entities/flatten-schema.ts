import { isRecord, type JsonObject } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import { fragmentKeys } from '../../../openapi/json-pointer'
import { localKeys, resolveLocalPointer } from '../../../openapi/references/local-reference'
import { besideReference } from '../../../openapi/references/resolve-reference'

/** Levels of references, allOf and choices that are followed. */
const deepest = 8
/** Schemas that one document may have read: a few lines of allOf can ask for billions. */
const mostSchemas = 100_000

interface FlatSchema {
  schema: JsonObject
  /** The name at the end of the references. */
  refId?: string
}

export type FlattenSchema = (schema: unknown) => FlatSchema

export const namedSchemas = (doc: unknown): unknown => ownMember(ownMember(doc, 'components'), 'schemas')

/** The named schema that a reference points to. */
export function componentName({ $ref: ref }: JsonObject): string | undefined {
  const name = typeof ref === 'string' && /^#\/components\/schemas\/(.+)/s.exec(ref)?.[1]
  return name ? fragmentKeys(`/${name}`).join('/') : undefined
}

/** Reads schemas of the document without their references, and with their allOf merged into them. */
export function schemaFlattener(doc: unknown): FlattenSchema {
  let left = mostSchemas

  function flatten(schema: unknown, depth: number, met: readonly string[]): FlatSchema {
    if (!isRecord(schema) || depth > deepest || left-- <= 0) return { schema: {} }
    const { $ref: ref } = schema
    if (typeof ref === 'string') {
      const target = met.includes(ref) ? undefined : resolveLocalPointer(ref, doc)
      if (!isRecord(target)) return { schema: {} }
      const flat = flatten(target, depth + 1, [...met, ref])
      const named = { schema: flat.schema, refId: flat.refId ?? localKeys(doc, ref)?.at(-1) }
      const beside = besideReference(schema, doc)
      return Object.keys(beside).length > 0 ? merge(beside, [named]) : named
    }
    const parts = Array.isArray(schema.allOf) ? schema.allOf.filter(isRecord) : []
    if (parts.length > 0) {
      const { allOf: _, ...own } = schema
      return merge(
        own,
        parts.map((part) => flatten(part, depth + 1, met)),
      )
    }
    const choices = schema.oneOf ?? schema.anyOf
    if (!Array.isArray(choices)) return { schema }
    const { oneOf: _, anyOf: __, ...own } = schema
    const members = choices.filter(isRecord)
    const object = members.find(isObject)
    if (object) {
      const chosen = flatten(object, depth + 1, met)
      // What all alternatives have in common stands beside them.
      return isRecord(own.properties) ? merge(own, [chosen]) : chosen
    }
    // "A text or null" is a text.
    const [value, ...others] = members.filter(({ type }) => type !== 'null')
    if (!value || others.length > 0) return { schema }
    return merge(own, [flatten(value, depth + 1, met)])
  }

  return (schema) => flatten(schema, 0, [])
}

function merge(own: JsonObject, parts: FlatSchema[]): FlatSchema {
  const merged = { ...own }
  const properties: JsonObject = {}
  const required = new Set<string>()
  for (const { schema } of [{ schema: own }, ...parts]) {
    const { properties: more, required: names, allOf: _, ...rest } = schema
    if (isRecord(more)) {
      Object.assign(properties, more)
      merged.properties = properties
    }
    if (Array.isArray(names)) for (const name of names) if (typeof name === 'string') required.add(name)
    for (const [key, value] of Object.entries(rest)) merged[key] ??= value
  }
  return {
    schema: { ...merged, required: [...required] },
    refId: parts.find(({ refId }) => refId !== undefined)?.refId,
  }
}

export const typesOf = ({ type }: JsonObject): unknown[] => (Array.isArray(type) ? type : [type])

const isObject = (schema: JsonObject): boolean =>
  '$ref' in schema || isRecord(schema.properties) || typesOf(schema).includes('object')
