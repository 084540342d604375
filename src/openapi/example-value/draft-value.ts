import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { setMember } from '../document'
import { fitNumber, numberOr } from './fit-number'
import { fitText } from './fit-text'
import type { KindReader } from './kinds'
import { numberFor } from './named-text'
import { isSampleFile, sampleFile } from './sample-files'

/** What a value is for. */
export interface Use {
  /** A server makes up itself what is read-only, and keeps to itself what is write-only. Without a side all is there. */
  side?: 'request' | 'answer' | undefined
  /** Bytes are a file: so a form can send them, where JSON has only texts. */
  hasFiles?: boolean | undefined
}

const maxDepth = 64
/**
 * Schemas that use each other many times over would else grow an example without end. Then a reader gets its upper
 * levels, which is where a request begins.
 */
const maxSchemas = 400
const upperLevels = [5, 4, 3, 2]
const maxUpperSchemas = 150

/** A first idea of a value for a schema, all its members included. Nothing where there is no schema. */
export function draftValue(
  schema: unknown,
  name: string,
  { schemaAt, baseAt, isMark }: KindReader,
  use: Use,
): unknown {
  /** The schemas around the one at hand: one that comes back is a circle. */
  const around = new Set<unknown>()
  let schemasLeft = maxSchemas
  let deepest = maxDepth

  function sampleOf(written: unknown, name: string): unknown {
    if (around.size >= maxDepth || schemasLeft <= 0) return null
    schemasLeft--
    const schema = schemaAt(written)
    if (typeof schema === 'boolean') return schema ? {} : null
    if (!isRecord(schema)) return undefined
    if (around.has(schema)) return null
    const stated = statedValue(schema)
    if (stated !== undefined) return stated
    const held = schema.contentSchema
    if (held !== undefined && /json/i.test(textOf(schema.contentMediaType)))
      return JSON.stringify(sampleOf(held, name)) ?? ''
    if (holdsBytes(schema) || (use.hasFiles && (holdsFile(schema) || saysNothing(schema))))
      return bytes(schema, name)
    around.add(schema)
    const value = around.size > deepest ? emptyValue(schema, name) : composedValue(schema, name)
    around.delete(schema)
    return value
  }

  const bytes = (schema: JsonObject, name: string) =>
    use.hasFiles ? sampleFile(schema, name) : fitText(undefined, schema, name)

  function emptyValue(schema: JsonObject, name: string): unknown {
    const type = typeOf(schema)
    if (type === 'array') return []
    return type === 'object' || type === undefined ? {} : composedValue(schema, name)
  }

  function composedValue(schema: JsonObject, name: string): unknown {
    const alternatives = [schema.oneOf, schema.anyOf].find(isFilledList)
    if (alternatives) {
      const { oneOf, anyOf, ...own } = schema
      const saysMore = alternatives.find((each) => recordOf(each).type !== 'null') ?? alternatives[0]
      const value = sampleOf(saysMore, name)
      const isShared = isRecord(value) && !isSampleFile(value) && (own.properties || own.allOf)
      return isShared ? { ...recordOf(composedValue(own, name)), ...value } : value
    }
    if (isFilledList(schema.allOf)) {
      const whole = joined(schema)
      return Object.keys(whole).length > 0 ? sampleOf(whole, name) : null
    }
    if (isFilledList(schema.prefixItems)) return schema.prefixItems.map((item) => sampleOf(item, name))
    switch (typeOf(schema)) {
      case 'string':
        return fitText(undefined, schema, name)
      case 'integer':
      case 'number':
        return fitNumber(numberFor(name), schema)
      case 'boolean':
        return true
      case 'null':
        return null
      case 'array':
        return list(schema, name)
      default:
        return object(schema)
    }
  }

  /** One schema in place of a schema and all that it builds on, which wins over what stands beside it. */
  function joined(schema: JsonObject, above: readonly unknown[] = []): JsonObject {
    const { allOf, ...own } = schema
    const parts: JsonObject = {}
    // What only tells the kind says nothing of the order of members.
    const told = listOf(allOf).toSorted((one, other) => Number(isMark(one)) - Number(isMark(other)))
    for (const written of told) {
      const part = baseAt(written, schema)
      if (!isRecord(part) || above.includes(part) || schemasLeft-- <= 0) continue
      for (const [key, value] of Object.entries(joined(part, [...above, schema])))
        setMember(parts, key, merged(key, parts[key], value))
    }
    const properties = {
      ...recordOf(parts.properties),
      ...recordOf(own.properties),
      ...recordOf(parts.properties),
    }
    return { ...own, ...parts, ...(Object.keys(properties).length > 0 && { properties }) }
  }

  function list({ items, minItems, maxItems }: JsonObject, name: string): unknown[] {
    const length =
      items === undefined ? 0 : Math.min(Math.max(1, numberOr(minItems, 0)), numberOr(maxItems, Infinity))
    const values: unknown[] = []
    while (values.length < length && schemasLeft > 0) values.push(sampleOf(items, name))
    // A list that would hold itself ends here.
    return values.every((value) => value === null) && typeOf(recordOf(schemaAt(items))) !== 'null'
      ? []
      : values
  }

  function object(schema: JsonObject): JsonObject {
    const value: JsonObject = {}
    for (const [name, member] of membersOf(schema.properties)) {
      if (schemasLeft <= 0) break
      if (!isHidden(schemaAt(member), use)) setMember(value, name, sampleOf(member, name))
    }
    for (const [pattern, member] of membersOf(schema.patternProperties).slice(0, 1)) {
      const name = fitText(undefined, { pattern }, '')
      setMember(value, name, sampleOf(member, name))
    }
    const others = schema.additionalProperties || schema.unevaluatedProperties
    if (others && Object.keys(value).length === 0) value.additionalProp = sampleOf(others, '')
    return value
  }

  let sample = sampleOf(schema, name)
  for (const levels of upperLevels) {
    if (schemasLeft > 0) break
    deepest = levels
    schemasLeft = maxUpperSchemas
    sample = sampleOf(schema, name)
  }
  return sample
}

/** Whether a member with this schema is none of the caller's, or of the server's. */
export const isHidden = (schema: unknown, { side }: Use): boolean =>
  side !== undefined && recordOf(schema)[side === 'request' ? 'readOnly' : 'writeOnly'] === true

/** Text has a type beside that of its contents, or is encoded. */
const holdsBytes = ({ type, contentMediaType, contentEncoding }: JsonObject): boolean =>
  contentMediaType !== undefined && contentEncoding === undefined && type === undefined

/** Whether a part of a form holds a file. Some name its type beside that of a text. */
export function holdsFile(schema: JsonObject): boolean {
  const { type, format, contentMediaType, contentEncoding } = schema
  if (contentEncoding !== undefined) return false
  if (type === 'file' || format === 'binary') return true
  return contentMediaType !== undefined && !/json|xml|^text\/plain/i.test(textOf(contentMediaType))
}

/** Of a part of a form that nobody describes, the standard takes bytes. */
const saysNothing = (schema: JsonObject): boolean =>
  Object.keys(schema).every((key) => ['title', 'description', 'deprecated'].includes(key))

const isFilledList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0
const membersOf = (value: unknown): [string, unknown][] => Object.entries(recordOf(value))

/** What the author of a schema gives as a value. */
export const statedValue = ({
  example,
  examples,
  const: only,
  default: usual,
  enum: choices,
}: JsonObject): unknown =>
  [example, listOf(examples)[0], only, usual, listOf(choices)[0]].find((value) => value !== undefined)

function typeOf({ type, ...said }: JsonObject): unknown {
  if (Array.isArray(type)) return type.find((name) => name !== 'null') ?? type[0]
  return type ?? Object.keys(tellingWords).find((name) => tellingWords[name]!.some((word) => word in said))
}

/** What is said of one type only tells it where nobody names it. */
const tellingWords: Record<string, string[]> = {
  object: ['properties', 'additionalProperties', 'patternProperties'],
  array: ['items', 'minItems', 'maxItems'],
  number: ['minimum', 'maximum', 'exclusiveMinimum', 'exclusiveMaximum', 'multipleOf'],
  string: ['minLength', 'maxLength', 'pattern'],
}

/** What two schemas say of the same. Names are collected, else the later one wins. */
function merged(key: string, before: unknown, value: unknown): unknown {
  switch (key) {
    case 'properties':
      return { ...recordOf(before), ...recordOf(value) }
    case 'type':
    case 'oneOf':
    case 'anyOf':
      return [...new Set([before ?? [], value].flat())]
    default:
      return value
  }
}
