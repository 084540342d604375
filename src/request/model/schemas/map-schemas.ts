import { isRecord, type JsonObject } from '../../../base/record'

const maps = new Set(['properties', 'patternProperties', '$defs', 'definitions', 'dependentSchemas'])
const lists = new Set(['allOf', 'anyOf', 'oneOf', 'prefixItems'])
const schemas = new Set([
  'items',
  'contains',
  'additionalProperties',
  'unevaluatedProperties',
  'unevaluatedItems',
  'not',
  'if',
  'then',
  'else',
  'propertyNames',
])

/** A copy with `change` made to each schema right in it. Examples and the like are no schemas. */
export const mapInnerSchemas = (schema: JsonObject, change: (inner: unknown) => unknown): JsonObject =>
  Object.fromEntries(
    Object.entries(schema).map(([key, value]) => {
      if (maps.has(key) && isRecord(value)) {
        return [key, Object.fromEntries(Object.entries(value).map(([name, each]) => [name, change(each)]))]
      }
      if (lists.has(key) && Array.isArray(value)) return [key, value.map(change)]
      return [key, schemas.has(key) ? change(value) : value]
    }),
  )

/** A copy with `change` made to the schema and all in it, inner ones first. */
export const changeSchemas = (schema: unknown, change: (schema: JsonObject) => JsonObject): unknown =>
  isRecord(schema) ? change(mapInnerSchemas(schema, (inner) => changeSchemas(inner, change))) : schema
