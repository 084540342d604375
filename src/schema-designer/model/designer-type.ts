/*
 * Reduces a schema or a plain value to one designer type. A declared type wins over hints from
 * object and array keywords, and those win over const and the first enum value. What stays
 * undecided, or has an unknown type name, becomes 'any'.
 */
import { isRecord } from '../../base/record'

export const designerTypes = [
  'any',
  'string',
  'number',
  'integer',
  'boolean',
  'array',
  'object',
  'null',
] as const
export type DesignerType = (typeof designerTypes)[number]

export const asDesignerType = (type: unknown): DesignerType =>
  designerTypes.find((known) => known === type) ?? 'any'

const objectKeywords = ['properties', 'additionalProperties', 'patternProperties', 'required']
const arrayKeywords = ['items', 'prefixItems', 'contains']

/** The type that a schema is about, from whatever it says. */
export function inferSchemaType(schema: unknown): DesignerType {
  if (!isRecord(schema)) return 'any'
  const { type, enum: values } = schema
  const has = (keyword: string) => Object.hasOwn(schema, keyword)
  if (Array.isArray(type)) {
    // A value that may also be null is still about its other type.
    const [first = 'null', ...more] = type.filter((name) => name !== 'null')
    // ['string', 'null'] gives 'string', ['null'] gives 'null', and ['string', 'number'] gives
    // 'any', as no single type covers both.
    return more.length === 0 ? asDesignerType(first) : 'any'
  }
  if (typeof type === 'string') return asDesignerType(type)
  // Object keywords are asked first, so an untyped schema with both properties and items counts as
  // an object.
  if (objectKeywords.some(has)) return 'object'
  if (arrayKeywords.some(has)) return 'array'
  const value = schema.const
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return typeOfValue(value)
  return Array.isArray(values) && values.length > 0 ? typeOfValue(values[0]) : 'any'
}

export function typeOfValue(value: unknown): DesignerType {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  // JavaScript does not tell 2.0 from 2, so both are 'integer'; 2.5 is 'number'.
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'number'
  return asDesignerType(typeof value)
}
