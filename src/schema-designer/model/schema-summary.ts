import { isRecord } from '../../base/record'
import type { Schema } from '../../openapi/document'
import { inferSchemaType } from './designer-type'
import { propertiesOf } from './sub-schemas'

/** One line about a schema, in the words of JSON Schema. */
export function schemaSummary(schema: Schema): string {
  if (!isRecord(schema)) return schema ? 'Any value' : 'No values allowed'
  const { $ref, enum: values, description } = schema
  if (typeof $ref === 'string' && $ref) return `Reference: ${$ref}`
  const type = inferSchemaType(schema)
  const detail = (text: string) => `${type} · ${text}`
  if (type === 'object') {
    const count = propertiesOf(schema).size
    return detail(count === 1 ? '1 property' : `${count} properties`)
  }
  if (type === 'array') return 'items' in schema ? detail('typed items') : type
  if (Array.isArray(values) && values.length > 0) return detail(`enum (${values.length})`)
  return typeof description === 'string' && description.trim() ? detail(description.trim()) : type
}
