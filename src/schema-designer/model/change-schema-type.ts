import { isRecord, type JsonObject } from '../../base/record'
import { cloneSchema } from './clone-schema'
import { type DesignerType, inferSchemaType, typeOfValue } from './designer-type'
import { mayBeNull } from './dialect'
import { moveKey } from './keys'
import { type Patch, patched } from './paths'
import { type CompositionKeyword, compositionKeywords, schemaListOf, setSchemaList } from './sub-schemas'

/** What another type has no use for. */
export const typeSpecificKeywords = [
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
export const valueKeywords = ['default', 'example', 'examples', 'enum', 'const']

export const without = (keywords: readonly string[]): Patch =>
  Object.fromEntries(keywords.map((keyword) => [keyword, undefined]))

/** The schema rebuilt for another type; the schema itself when it says that type already. */
export function changeSchemaType(type: DesignerType, schema?: unknown): JsonObject {
  if (!isRecord(schema) || 'type' in schema) return rebuilt(type, schema)
  const isOnlyUnsaid = type !== 'any' && inferSchemaType(schema) === type
  const changed = isOnlyUnsaid ? patched(schema, { type, ...valuesOf(schema, type) }) : rebuilt(type, schema)
  return 'type' in changed ? moveKey(changed, 'type', 0) : changed
}

function rebuilt(type: DesignerType, schema: unknown): JsonObject {
  if (isRecord(schema) && inferSchemaType(schema) === type) return schema
  const kept = patched(isRecord(schema) ? cloneSchema(schema) : {}, without(typeSpecificKeywords))
  if (type === 'any') return patched(kept, { type: undefined })
  const fitting = { ...valuesOf(kept, type), ...alternativesOf(kept, type) }
  if (type === 'null') return patched(kept, { type, ...fitting, ...without(valueKeywords) })
  const parts = { object: { properties: {} }, array: { items: { type: 'string' } } }
  return patched(kept, {
    ...fitting,
    type: Array.isArray(kept.type) && mayBeNull(kept) ? [type, 'null'] : type,
    ...(type in parts && parts[type as keyof typeof parts]),
  })
}

const isOf = (own: DesignerType, type: DesignerType): boolean =>
  own === type || (own === 'integer' && type === 'number')

/** Values of the old type would forbid all those of the new one, or be handed out as examples. */
function valuesOf(schema: JsonObject, type: DesignerType): Patch {
  const fits = (value: unknown) => isOf(typeOfValue(value), type) || (value === null && mayBeNull(schema))
  const patch: Patch = {}
  for (const keyword of valueKeywords.filter((keyword) => keyword in schema)) {
    const value = schema[keyword]
    if (keyword === 'enum' || keyword === 'examples') {
      const left = Array.isArray(value) ? value.filter(fits) : []
      // Null alone is left of a list that said nothing about the new type.
      patch[keyword] = left.some((each) => each !== null) ? left : undefined
    } else patch[keyword] = fits(value) ? value : undefined
  }
  return patch
}

/** Nothing is both a text and one of several objects. */
function alternativesOf(schema: JsonObject, type: DesignerType): Patch {
  const fits = (part: unknown) => {
    // What has a name is hardly ever anything but an object.
    const own = isRecord(part) && part.$ref ? 'object' : inferSchemaType(part)
    return own === 'any' || isOf(own, type)
  }
  const left = (keyword: CompositionKeyword) => {
    const parts = schemaListOf(schema, keyword)
    return keyword === 'allOf' && !parts.every(fits) ? [] : parts.filter(fits)
  }
  const present = compositionKeywords.filter((keyword) => keyword in schema)
  return Object.assign({}, ...present.map((keyword) => setSchemaList(keyword, left(keyword))))
}
