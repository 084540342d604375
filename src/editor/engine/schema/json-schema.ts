import type { JsonObject } from '../../../base/record'

export type JsonSchema = JsonObject | boolean

/** True when the schema says anything about the keyword, null included. */
export const has = (schema: JsonObject, keyword: string): boolean => schema[keyword] !== undefined

export const without = (schema: JsonObject, ...keywords: string[]): JsonObject =>
  Object.fromEntries(Object.entries(schema).filter(([keyword]) => !keywords.includes(keyword)))
