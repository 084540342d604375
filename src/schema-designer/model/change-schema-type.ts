import { isRecord, type JsonObject } from '../../base/record'
import { cloneSchema } from './clone-schema'
import { type DesignerType, inferSchemaType } from './designer-type'
import { mayBeNull } from './dialect'
import { patched } from './paths'

/** What another type has no use for. */
const typeSpecificKeywords = [
  'format',
  'minLength',
  'maxLength',
  'pattern',
  'minimum',
  'maximum',
  'exclusiveMinimum',
  'exclusiveMaximum',
  'multipleOf',
  'items',
  'prefixItems',
  'minItems',
  'maxItems',
  'uniqueItems',
  'contains',
  'minContains',
  'maxContains',
  'unevaluatedItems',
  'properties',
  'required',
  'additionalProperties',
  'minProperties',
  'maxProperties',
  'patternProperties',
  'propertyNames',
  'dependentRequired',
  'dependentSchemas',
  'unevaluatedProperties',
  'contentEncoding',
  'contentMediaType',
  'discriminator',
]
const valueKeywords = ['default', 'example', 'examples', 'enum', 'const']

const without = (keywords: string[]): JsonObject =>
  Object.fromEntries(keywords.map((keyword) => [keyword, undefined]))

/** The schema rebuilt for another type; the schema itself when it has that type already. */
export function changeSchemaType(type: DesignerType, schema?: unknown): JsonObject {
  if (isRecord(schema) && inferSchemaType(schema) === type) return schema
  const kept = patched(isRecord(schema) ? cloneSchema(schema) : {}, without(typeSpecificKeywords))
  if (type === 'any') return patched(kept, { type: undefined })
  if (type === 'null') return patched(kept, { type, ...without(valueKeywords) })
  const parts = { object: { properties: {} }, array: { items: { type: 'string' } } }
  return patched(kept, {
    type: Array.isArray(kept.type) && mayBeNull(kept) ? [type, 'null'] : type,
    ...(type in parts && parts[type as keyof typeof parts]),
  })
}
