import { fillBraces } from '../../base/names-in-braces'
import { isRecord, type JsonObject } from '../../base/record'
import { changeSchemaType } from './change-schema-type'
import type { DesignerType } from './designer-type'
import type { Dialect } from './dialect'
import { valueToText } from './value-text'

/** The choices of the tree's type menu. */
export const schemaTreeTypes = ['string', 'number', 'integer', 'boolean', 'object', 'array', 'null'] as const
export type SchemaTreeType = (typeof schemaTreeTypes)[number]

/** A type of its own came with JSON Schema; before, null was only ever allowed besides another. */
export const typesIn = (dialect: Dialect): readonly SchemaTreeType[] =>
  dialect === 'json-schema' ? schemaTreeTypes : schemaTreeTypes.filter((type) => type !== 'null')

/** What a schema says about its type, if anything: one that is made of alternatives often says nothing. */
export function declaredType(schema: unknown): string | undefined {
  if (!isRecord(schema)) return undefined
  const { type, properties, items } = schema
  if (typeof type === 'string') return type
  if (Array.isArray(type)) return type.find((name) => typeof name === 'string' && name !== 'null')
  if (isRecord(properties)) return 'object'
  return isRecord(items) ? 'array' : undefined
}

export const primarySchemaType = (schema: unknown): string => declaredType(schema) ?? 'string'

/** @param arrayOf the words for a list of a type, with its name in braces */
export function typeSummary(schema: JsonObject, arrayOf: string): string {
  const type = primarySchemaType(schema)
  if (type === 'array' && isRecord(schema.items)) {
    return fillBraces(arrayOf, () => primarySchemaType(schema.items))
  }
  if (schema.format) return `${type} · ${schema.format}`
  return Array.isArray(schema.enum) && schema.enum.length > 0 ? 'enum' : type
}

/** What narrows the type: the values that are allowed, else the format. */
export function typeDetail(schema: JsonObject): string | undefined {
  const { enum: values, format } = schema
  if (Array.isArray(values) && values.length > 0) return values.map((value) => valueToText(value)).join(' | ')
  return typeof format === 'string' && format ? format : undefined
}

/** A reference goes: beside it, the new type would mean nothing. */
export function treeTypeChange({ $ref: _, ...schema }: JsonObject, type: DesignerType): JsonObject {
  return changeSchemaType(type, schema)
}
