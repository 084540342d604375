import { hasBraces, onlyNameInBraces } from '../../base/names-in-braces'
import { isRecord, type JsonObject } from '../../base/record'

/** Whether a text only holds the place of a value, which may be of any kind. */
export type HoldsPlace = (text: string) => boolean

const isVariable: HoldsPlace = (text) => onlyNameInBraces(text) !== undefined

/** The plainest schema that a value satisfies. */
export function schemaOf(value: unknown, holdsPlace = isVariable): JsonObject {
  if (value === null) return { type: 'null' }
  // An empty list says nothing about its items.
  if (Array.isArray(value))
    return { type: 'array', ...(value.length > 0 && { items: schemaOfAll(value, holdsPlace) }) }
  if (isRecord(value)) {
    const properties = Object.entries(value).map(([name, member]) => [name, schemaOf(member, holdsPlace)])
    return { type: 'object', properties: Object.fromEntries(properties) }
  }
  if (typeof value === 'string' && holdsPlace(value)) return {}
  return { type: Number.isInteger(value) ? 'integer' : typeof value }
}

export const schemaOfAll = (values: readonly unknown[], holdsPlace?: HoldsPlace): JsonObject =>
  values.length > 0 ? values.map((value) => schemaOf(value, holdsPlace)).reduce(mergeSchemas) : {}

/** Of what goes out as a text anyway: a variable is one until somebody knows better. */
export const schemaOfTexts = (values: readonly unknown[]): JsonObject =>
  values.every((value) => typeof value === 'string' && hasBraces(value))
    ? { type: 'string' }
    : schemaOfAll(values)

/** A schema for whatever satisfies one of the two. */
export function mergeSchemas(one: JsonObject, other: JsonObject): JsonObject {
  const merged = { ...other, ...one }
  if (!one.type || !other.type) {
    // A file has no type.
    const isFile = one.contentMediaType && one.contentMediaType === other.contentMediaType
    return isFile ? merged : {}
  }
  const types = [...new Set([one.type, other.type].flat())].filter(
    (type, _, all) => type !== 'integer' || !all.includes('number'),
  )
  const { properties: own, items } = one
  if (isRecord(own) && isRecord(other.properties)) {
    const all = new Map(Object.entries(own) as [string, JsonObject][])
    for (const [name, schema] of Object.entries(other.properties) as [string, JsonObject][]) {
      const known = all.get(name)
      all.set(name, known ? mergeSchemas(known, schema) : schema)
    }
    merged.properties = Object.fromEntries(all)
  }
  if (isRecord(items) && isRecord(other.items)) merged.items = mergeSchemas(items, other.items)
  return { ...merged, type: types.length === 1 ? types[0] : types }
}

/** What a text from a URL or form stands for: "5" a number, "05" a text. */
export function typedValue(text: string): unknown {
  if (text === 'true' || text === 'false') return text === 'true'
  const number = Number(text)
  return text !== '' && String(number) === text && Number.isFinite(number) ? number : text
}
