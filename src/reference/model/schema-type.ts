import { isRecord, type JsonObject } from '../../base/record'
import { valuesOf } from './constraint-text'
import { mapValueSchema, resolveViewSchema } from './schema-fields'

const deepest = 32
/** More of them are counted, not named. */
const mostNamed = 3

/**
 * A few words on what a schema holds: "string (uuid)[]", "object", "oneOf (3)". The schema itself is resolved by the
 * caller; with its document, what lists, maps and alternatives hold is found out too: "map<integer>", "object | null".
 */
export const schemaTypeLabel = (schema: unknown, document?: unknown): string =>
  label(schema, { document, depth: 0, isAlternative: false })

interface Place {
  document: unknown
  depth: number
  /** Alternatives within alternatives are only counted: nobody could read them, and there may be no end. */
  isAlternative: boolean
}

function label(schema: unknown, place: Place): string {
  if (place.depth >= deepest || !isRecord(schema)) return 'unknown'
  const { type, format } = schema
  if (type === 'array') {
    const items = partLabel(schema.items, place)
    if (!items) return 'array'
    return items.includes(' | ') ? `(${items})[]` : `${items}[]`
  }
  if (place.document && (type === 'object' || type === undefined)) {
    const value = partLabel(mapValueSchema(schema), place)
    if (value) return `map<${value}>`
  }
  if (typeof type === 'string') return typeof format === 'string' ? `${type} (${format})` : type
  if (Array.isArray(type)) {
    // "string (date) | null": the other keywords say nothing of null.
    const labels = type
      .filter((name) => typeof name === 'string')
      .map((name) => (name === 'null' ? name : label({ ...schema, type: name }, place)))
    return labels.join(' | ') || 'unknown'
  }
  if (isRecord(schema.properties) && Object.keys(schema.properties).length > 0) return 'object'
  const values = valuesOf(schema)
  if (values.length > 0) return place.document ? [...new Set(values.map(typeOf))].join(' | ') : 'enum'
  const alternatives = alternativesLabel(schema, 'oneOf', place) ?? alternativesLabel(schema, 'anyOf', place)
  if (alternatives) return alternatives
  if (isFilled(schema.allOf)) return 'allOf'
  if (schema.properties) return 'object'
  // Since version 3.1 a file has no type.
  return schema.contentMediaType ? 'binary' : 'unknown'
}

/** Undefined for what is missing, or known by its reference only. */
function partLabel(part: unknown, place: Place): string | undefined {
  const schema = resolveViewSchema(part, place.document) ?? part
  if (!isRecord(schema) || '$ref' in schema) return undefined
  return label(schema, { ...place, depth: place.depth + 1 })
}

function alternativesLabel(schema: JsonObject, kind: 'oneOf' | 'anyOf', place: Place): string | undefined {
  const members = schema[kind]
  if (!isFilled(members)) return undefined
  const counted = `${kind} (${members.length})`
  if (!place.document || place.isAlternative) return counted
  const labels = new Set(members.map((member) => partLabel(member, { ...place, isAlternative: true })))
  const isClear = labels.size <= mostNamed && !labels.has(undefined) && !labels.has('unknown')
  return isClear ? [...labels].join(' | ') : counted
}

const typeOf = (value: unknown): string =>
  value === null
    ? 'null'
    : Array.isArray(value)
      ? 'array'
      : Number.isInteger(value)
        ? 'integer'
        : typeof value

const isFilled = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0
