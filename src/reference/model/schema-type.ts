import { isRecord } from '../../base/record'

const deepest = 32

/** A few words on what a schema holds: "string (uuid)[]", "object", "oneOf (3)". References are not followed. */
export function schemaTypeLabel(schema: unknown, depth = 0): string {
  if (depth >= deepest || !isRecord(schema)) return 'unknown'
  const { type, items, format } = schema
  if (type === 'array') {
    return isRecord(items) && !('$ref' in items) ? `${schemaTypeLabel(items, depth + 1)}[]` : 'array'
  }
  if (typeof type === 'string') return typeof format === 'string' ? `${type} (${format})` : type
  if (Array.isArray(type)) {
    // "string (date) | null": the other keywords say nothing of null.
    const names = type.filter((name) => typeof name === 'string')
    const labels = names.map((name) =>
      name === 'null' ? name : schemaTypeLabel({ ...schema, type: name }, depth),
    )
    return labels.join(' | ') || 'unknown'
  }
  if (schema.properties) return 'object'
  if (isFilled(schema.enum)) return 'enum'
  if (isFilled(schema.oneOf)) return `oneOf (${schema.oneOf.length})`
  if (isFilled(schema.anyOf)) return `anyOf (${schema.anyOf.length})`
  return isFilled(schema.allOf) ? 'allOf' : 'unknown'
}

const isFilled = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0
