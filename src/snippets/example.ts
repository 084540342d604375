import { isRecord, type JsonObject, recordOf } from '../base/record'
import { setMember } from '../openapi/document'
import type { ReadReference } from '../openapi/references/resolve-reference'
import { formatSamples } from '../openapi/schemas/format-samples'
import type { FileValue } from './request'

const maxDepth = 64
/**
 * Schemas that use each other many times over would else grow an example without end. Then a reader gets its upper
 * levels, which is where a request begins.
 */
const maxSchemas = 400
const upperLevels = [5, 4, 3, 2]
const maxUpperSchemas = 150
const maxTextLength = 10_000

export const sampleFile: FileValue = {
  __file: true,
  name: 'file.bin',
  contentType: 'application/octet-stream',
  data: '',
}
const words =
  'lorem ipsum dolor sit amet consectetur adipiscing elit sed do eiusmod tempor incididunt ut labore dolore magna aliqua sample text value demo test '
const filler = words.repeat(Math.ceil(maxTextLength / words.length))
/** A hostile pattern can take for ever, but not with so few choices in it, and not on so short a text. */
const mostChoices = 4
const maxTestedLength = 8

/** The documented example of a parameter or a body, else one made from its schema. */
export function exampleOf(holder: JsonObject, read: ReadReference, inRequestBody = false): unknown {
  if (Object.hasOwn(holder, 'example')) return holder.example
  const named = firstExampleValue(holder.examples, read)
  return named === undefined ? synthesizeExample(holder.schema, read, inRequestBody) : named
}

function firstExampleValue(examples: unknown, read: ReadReference): unknown {
  if (!isRecord(examples)) return undefined
  for (const member of Object.values(examples)) {
    const example = read(member)
    if (!isRecord(example)) return example
    if (Object.hasOwn(example, 'value')) return example.value
  }
  return undefined
}

/** A value that the schema allows, always the same one; nothing where there is no schema. */
export function synthesizeExample(schema: unknown, read: ReadReference, inRequestBody = false): unknown {
  /** The schemas around the one at hand: one that comes back is a circle. */
  const around = new Set<unknown>()
  let schemasLeft = maxSchemas
  let deepest = maxDepth

  function sampleOf(unresolved: unknown): unknown {
    if (around.size >= maxDepth || schemasLeft <= 0) return null
    schemasLeft--
    const schema = read(unresolved)
    if (typeof schema === 'boolean') return schema ? {} : null
    if (!isRecord(schema)) return undefined
    if (around.has(schema)) return null
    const stated = statedValue(schema)
    if (stated !== undefined) return stated
    if (holdsBytes(schema)) return sampleFile
    around.add(schema)
    const value = around.size > deepest ? emptyValue(schema) : composedValue(schema)
    around.delete(schema)
    return value
  }

  function emptyValue(schema: JsonObject): unknown {
    const type = typeOf(schema)
    if (type === 'array') return []
    return type === 'object' || type === undefined ? {} : composedValue(schema)
  }

  function composedValue(schema: JsonObject): unknown {
    const alternatives = [schema.oneOf, schema.anyOf].find(isFilledList)
    if (alternatives) return sampleOf(alternatives[0])
    if (isFilledList(schema.allOf)) {
      const merged = mergeAllOf(schema, schema.allOf, read)
      return merged ? sampleOf(merged) : null
    }
    if (isFilledList(schema.prefixItems)) return schema.prefixItems.map(sampleOf)
    switch (typeOf(schema)) {
      case 'string':
        return schema.format === 'binary'
          ? sampleFile
          : (formatSamples.get(schema.format) ?? sampleText(schema))
      case 'integer':
        return sampleNumber(schema, Math.ceil)
      case 'number':
        return sampleNumber(schema, (minimum) => minimum)
      case 'boolean':
        return true
      case 'null':
        return null
      case 'array':
        return list(schema)
      default:
        return object(schema)
    }
  }

  function list({ items, minItems, maxItems }: JsonObject): unknown[] {
    const length =
      items === undefined ? 0 : Math.min(Math.max(1, numberOr(minItems, 0)), numberOr(maxItems, Infinity))
    const values: unknown[] = []
    while (values.length < length && schemasLeft > 0) values.push(sampleOf(items))
    return values
  }

  function object(schema: JsonObject): JsonObject {
    const value: JsonObject = {}
    for (const [name, member] of membersOf(schema.properties)) {
      if (schemasLeft <= 0) break
      const { readOnly } = inRequestBody ? recordOf(read(member)) : {}
      if (!readOnly) setMember(value, name, sampleOf(member))
    }
    for (const [pattern, member] of membersOf(schema.patternProperties).slice(0, 1)) {
      value[`_pattern_${pattern.replace(/[^a-z\d]/gi, '_')}`] = sampleOf(member)
    }
    const others = schema.additionalProperties || schema.unevaluatedProperties
    if (others && Object.keys(value).length === 0) value.additionalProp = sampleOf(others)
    return value
  }

  let sample = sampleOf(schema)
  for (const levels of upperLevels) {
    if (schemasLeft > 0) break
    deepest = levels
    schemasLeft = maxUpperSchemas
    sample = sampleOf(schema)
  }
  return sample
}

/** Text has a type beside that of its contents, or is encoded. */
const holdsBytes = ({ type, contentMediaType, contentEncoding }: JsonObject): boolean =>
  contentMediaType !== undefined && contentEncoding === undefined && type === undefined

const isFilledList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0
const numberOr = (value: unknown, otherwise: number): number =>
  typeof value === 'number' ? value : otherwise
const membersOf = (value: unknown): [string, unknown][] => Object.entries(recordOf(value))

/** What the author of a schema gives as a value. */
export const statedValue = ({
  example,
  examples,
  const: only,
  default: usual,
  enum: choices,
}: JsonObject): unknown =>
  [
    example,
    isFilledList(examples) ? examples[0] : undefined,
    only,
    usual,
    isFilledList(choices) ? choices[0] : undefined,
  ].find((value) => value !== undefined)

const typeOf = ({ type }: JsonObject): unknown =>
  Array.isArray(type) ? (type.find((name) => name !== 'null') ?? type[0]) : type

function sampleText({ minLength, maxLength, pattern }: JsonObject): string {
  const longest = Math.min(numberOr(maxLength, Infinity), maxTextLength)
  const text = filler.slice(0, Math.min(Math.max(2, numberOr(minLength, 0)), longest))
  if (typeof pattern !== 'string' || pattern.split(/[*+?{|]/).length > mostChoices + 1) return text
  const samples = ['test', 'abc', 'sample', 'value_01', ...(text.length > maxTestedLength ? [] : [text, 'A'])]
  try {
    const expected = new RegExp(pattern)
    const fitting = samples.find((sample) => expected.test(sample))
    return fitting?.slice(0, longest) ?? text
  } catch {
    return text
  }
}

function sampleNumber(
  { minimum, maximum, multipleOf }: JsonObject,
  round: (minimum: number) => number,
): number {
  const lowest = round(numberOr(minimum, 0))
  const step = numberOr(multipleOf, 0)
  const value = step > 0 ? Math.ceil(lowest / step) * step : lowest
  return Math.min(value, numberOr(maximum, Infinity))
}

/**
 * One schema in place of a schema and the members of its "allOf", which win over what stands beside them.
 * Nothing when one of them allows no value, or none says anything.
 */
function mergeAllOf(schema: JsonObject, members: unknown[], read: ReadReference): JsonObject | undefined {
  const merged: JsonObject = {}
  for (const unresolved of members) {
    const member = read(unresolved)
    if (member === false) return undefined
    for (const [key, value] of membersOf(member)) setMember(merged, key, joined(key, merged[key], value))
  }
  const { allOf, ...own } = schema
  const properties = {
    ...recordOf(merged.properties),
    ...recordOf(own.properties),
    ...recordOf(merged.properties),
  }
  const all = { ...own, ...merged, ...(Object.keys(properties).length > 0 && { properties }) }
  return Object.keys(all).length > 0 ? all : undefined
}

function joined(key: string, before: unknown, value: unknown): unknown {
  switch (key) {
    case 'properties':
      return { ...recordOf(before), ...recordOf(value) }
    case 'type':
    case 'allOf':
    case 'oneOf':
    case 'anyOf':
      // Each once: schemas that name themselves twice would double with every level.
      return [...new Set([before ?? [], value].flat())]
    default:
      return value
  }
}
