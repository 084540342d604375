import { membersOf } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import type { Schema } from '../../openapi/document'
import type { Patch } from './paths'

export const compositionKeywords = ['allOf', 'anyOf', 'oneOf'] as const
export type CompositionKeyword = (typeof compositionKeywords)[number]

export const isSchema = (value: unknown): value is Schema => typeof value === 'boolean' || isRecord(value)

const schemasIn = (list: unknown): Schema[] => (Array.isArray(list) ? list.filter(isSchema) : [])

export const itemsOf = ({ items }: JsonObject): Schema | undefined => (isSchema(items) ? items : undefined)
export const prefixItemsOf = (schema: JsonObject): Schema[] => schemasIn(schema.prefixItems)
export const schemaListOf = (schema: JsonObject, keyword: CompositionKeyword): Schema[] =>
  schemasIn(schema[keyword])

/** The patch that sets the list; an empty one goes, with its keyword. */
export const setSchemaList = (keyword: CompositionKeyword | 'prefixItems', list: Schema[]): Patch => ({
  [keyword]: list.length > 0 ? list : undefined,
})

/** What is no schema shows as an empty one. */
export const propertiesOf = (schema: JsonObject): Map<string, Schema> =>
  new Map(
    isRecord(schema.properties)
      ? [...membersOf(schema.properties)].map(([name, value]) => [name, isSchema(value) ? value : {}])
      : [],
  )

/** A list of types that holds it already stays: the value may also be null. */
export const typeWith = ({ type }: JsonObject, wanted: string): unknown =>
  Array.isArray(type) && type.includes(wanted) ? type : wanted
