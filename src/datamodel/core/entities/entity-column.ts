/*
 * Turns one property of a schema into a table column. The property is flattened first, and nearly
 * all else is read from the resulting schema; the id of the reference then decides between a
 * foreign key and a plain column. The helpers return objects that are spread into the column, so a
 * fact that the schema lacks leaves no member behind.
 */
import { isRecord, type JsonObject, listOf } from '../../../base/record'
import { allowedValues } from '../../../openapi/reading/allowed-values'
import type { EntityColumn, JsonType } from './entity'
import { componentName, type FlattenSchema, typesOf } from './flatten-schema'
import { snakeCase } from './naming'

const jsonTypes: ReadonlySet<unknown> = new Set(['string', 'integer', 'number', 'boolean', 'object', 'array'])
const mostEnumValues = 100

export function columnFromProperty(
  name: string,
  property: unknown,
  isRequired: boolean,
  flatten: FlattenSchema,
): EntityColumn {
  // The raw property is still needed below: null may be allowed there or in the flattened schema.
  const { schema, refId } = flatten(property)
  const primaryKey = name.toLowerCase() === 'id' || schema['x-primary-key'] === true
  // A reference to an enum has a `refId` too, but no object behind it, and so stays a plain
  // column.
  const isReference = refId !== undefined && (typeOf(schema) === 'object' || isRecord(schema.properties))
  const { format, maxLength, example } = schema
  const description = textOf(schema.description)
  const listed = isRecord(schema.items) && componentName(schema.items)
  // Later spreads win: a `format` of the schema replaces the `int64` of a reference. A `maxLength`
  // of 0 is dropped, and 3.7 becomes 3.
  return {
    name,
    columnName: snakeCase(name) || name,
    jsonType: isReference ? 'integer' : typeOf(schema),
    ...(isReference && { format: 'int64' }),
    ...(typeof format === 'string' && { format }),
    ...(typeof maxLength === 'number' && maxLength >= 1 && { maxLength: Math.floor(maxLength) }),
    ...limitsOf(schema),
    primaryKey,
    nullable: !primaryKey && !(isRequired && !acceptsNull(property) && !acceptsNull(schema)),
    unique: schema.unique === true || schema['x-unique'] === true,
    ...(isReference && { refEntityId: `schema:${refId}` }),
    ...(listed && { listedEntityId: `schema:${listed}` }),
    ...enumOf(schema),
    ...(description && { description }),
    ...(example !== undefined && { example }),
    ...(schema.default !== undefined && { defaultValue: schema.default }),
  }
}

export const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' ? value.trim() || undefined : undefined

/**
 * A stated type goes first, so `['null', 'integer']` is an integer. Without one the allowed values
 * decide: 1 and 2 give `number`, 1 and 'a' give `string`, none at all give `unknown`.
 */
function typeOf(schema: JsonObject): JsonType {
  const type = typesOf(schema).find((type) => type !== 'null')
  if (jsonTypes.has(type)) return type as JsonType
  if (isRecord(schema.properties)) return 'object'
  const types = new Set(valuesOf(schema).map((value) => typeof value))
  if (types.size === 0) return 'unknown'
  const [first] = types
  return types.size === 1 && (first === 'number' || first === 'boolean') ? first : 'string'
}

/** Those that the schema leaves the choice among. That none may stand there is no value. */
const valuesOf = (schema: JsonObject): unknown[] =>
  allowedValues(schema, {})
    .map(({ value }) => value)
    .filter((value) => value !== null)

const limiting = 'pattern minLength minimum maximum exclusiveMinimum exclusiveMaximum multipleOf'.split(' ')

/**
 * Only `undefined` is left out, so a `minimum` of 0 is kept.
 */
function limitsOf(schema: JsonObject): Pick<EntityColumn, 'limits'> {
  const limits = limiting.flatMap((key) => (schema[key] === undefined ? [] : [[key, schema[key]]]))
  return limits.length > 0 ? { limits: Object.fromEntries(limits) } : {}
}

/**
 * Looks into `oneOf` and `anyOf` one level deep, so `anyOf: [{ type: 'integer' }, { type: 'null'
 * }]` accepts null.
 */
function acceptsNull(schema: unknown): boolean {
  if (!isRecord(schema)) return false
  const choices = [schema.oneOf, schema.anyOf].flatMap((members) => (Array.isArray(members) ? members : []))
  return (
    schema.nullable === true ||
    listOf(schema.enum).includes(null) ||
    [schema, ...choices.filter(isRecord)].some((part) => typesOf(part).includes('null'))
  )
}

function enumOf(schema: JsonObject): Pick<EntityColumn, 'enumValues' | 'hasMoreValues'> {
  const isPlain = (value: unknown): value is string | number | boolean =>
    ['string', 'number', 'boolean'].includes(typeof value)
  // Null is gone already, so `['a', null]` gives `['a']`. A single object or list among the values
  // drops them all. Of 101 plain values 100 are kept, and `hasMoreValues` is set.
  const values = valuesOf(schema)
  if (values.length === 0 || !values.every(isPlain)) return {}
  return {
    enumValues: values.slice(0, mostEnumValues),
    ...(values.length > mostEnumValues && { hasMoreValues: true }),
  }
}
