import { isRecord } from '../../base/record'
import { resolveViewSchema } from './schema-fields'

const deepest = 32

/**
 * A few words on what a schema holds: "string (uuid)[]", "object", "oneOf (3)". The schema itself is resolved by the
 * caller; with its document, what a list holds is found out too.
 */
export function schemaTypeLabel(schema: unknown, document?: unknown, depth = 0): string {
  if (depth >= deepest || !isRecord(schema)) return 'unknown'
  const { type, format } = schema
  if (type === 'array') {
    const items = resolveViewSchema(schema.items, document) ?? schema.items
    return isRecord(items) && !('$ref' in items)
      ? `${schemaTypeLabel(items, document, depth + 1)}[]`
      : 'array'
  }
  if (typeof type === 'string') return typeof format === 'string' ? `${type} (${format})` : type
  if (Array.isArray(type)) {
    // "string (date) | null": the other keywords say nothing of null.
    const labels = type
      .filter((name) => typeof name === 'string')
      .map((name) => (name === 'null' ? name : schemaTypeLabel({ ...schema, type: name }, document, depth)))
    return labels.join(' | ') || 'unknown'
  }
  if (schema.properties) return 'object'
  if (isFilled(schema.enum)) return 'enum'
  if (isFilled(schema.oneOf)) return `oneOf (${schema.oneOf.length})`
  if (isFilled(schema.anyOf)) return `anyOf (${schema.anyOf.length})`
  return isFilled(schema.allOf) ? 'allOf' : 'unknown'
}

const isFilled = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0
