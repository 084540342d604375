import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { isAnything, isSomeObject } from './basics'
import { sentFor } from './given'

// What the code leaves open of its data.

interface Resolving {
  resolved(schema: JsonObject): JsonObject
  /** The schemas are those of a request. */
  isSent?: boolean
}

export const isEmpty = (schema: unknown): boolean =>
  isRecord(schema) &&
  Object.keys(schema).every((name) =>
    /^(?:description|title|examples?|default|readOnly|writeOnly|deprecated)$/.test(name),
  )

/** `{ code, data }`: what stands there is what the answer is about, and so is all that stands alone beside a code. */
const holdsAnswer =
  /^(?:datas?|results?|payload|body|content|obj|object|response|rows|records|items|list|page|message|msg|entity)$/i
/** What may be anything is described by that, unless an answer, or each item of it, is nothing else. */
const nearest = 1

/** Whether anything in a schema is left open, also in what it refers to. */
export function holdsUnknown(
  said: unknown,
  schemas: Resolving,
  seen = new Set<unknown>(),
  depth = 0,
): boolean {
  if (!isRecord(said) || seen.has(said)) return false
  seen.add(said)
  const schema = schemas.isSent ? sentFor(said) : said
  // A request does not bring it.
  if (schemas.isSent && schema.readOnly === true) return false
  if (typeof schema.$ref === 'string') {
    const whole = schemas.resolved(schema)
    const named = schemas.isSent ? sentFor(whole) : whole
    // A type of which nothing is seen is written in a way of its own: `[TypeConverter(…)] struct CarId { … }`.
    const { properties, ...rest } = named
    const isHollow = saysOnlyObject(Object.keys(recordOf(properties)).length > 0 ? named : rest)
    return isHollow || holdsUnknown(named, schemas, seen, depth)
  }
  if (isEmpty(schema)) return !isAnything(schema) && !(depth > nearest && isSomeObject(schema))
  if (schema['x-discovery-incomplete']) return true
  const isList = schema.type === 'array' || listOf(schema.type).includes('array')
  // `-> dict`, `-> list[dict] | None`: of what an answer is about, no field is known.
  if (depth === 0 && saysSomeObject(schema)) return true
  if (isList && schema.maxItems === 0) return false
  const within = (parts: readonly unknown[], at: number) =>
    parts.some((part) => holdsUnknown(part, schemas, seen, at))
  const properties = Object.entries(recordOf(schema.properties))
  const told = properties.filter(([name]) => !saysHow.test(name))
  const isMain = (name: string) =>
    !schemas.isSent &&
    (holdsAnswer.test(name) || (told.length === 1 && told[0]![0] === name && properties[1]))
  return (
    properties.some(([name, part]) => within([part], isMain(name) ? depth : depth + 2)) ||
    within(
      ['oneOf', 'anyOf', 'allOf'].flatMap((name) => listOf(schema[name])),
      depth,
    ) ||
    within(listOf(schema.prefixItems), depth + 1) ||
    (isList && !schema.prefixItems && within([schema.items ?? {}], depth + 1)) ||
    within([schema.additionalProperties], depth + 1)
  )
}

/** Also a list of these, and one that may be null. */
export const saysSomeObject = (schema: JsonObject): boolean =>
  [schema, recordOf(schema.items), ...listOf(schema.anyOf).map(recordOf)].some(
    (one) => isSomeObject(one) || saysAnyFields(one),
  )

/** `dict[str, Any]`: neither the names nor the values are known. */
const saysAnyFields = ({ properties, additionalProperties: any }: JsonObject): boolean =>
  !properties && (any === true || (isRecord(any) && isEmpty(any)))

/** An object of any kind: mostly one whose members are read where the scan can't follow. */
export const saysOnlyObject = ({ type, properties, additionalProperties, allOf, anyOf, oneOf }: JsonObject) =>
  type === 'object' &&
  !(properties ?? allOf ?? anyOf ?? oneOf) &&
  (additionalProperties === undefined || additionalProperties === true)

/** An object without any fields, or a list of these. */
export function isHollow(schema: JsonObject, schemas: Resolving): boolean {
  const { type, items, properties, ...rest } = schemas.resolved(schema)
  if (type === 'array') return isHollow(recordOf(items), schemas)
  const isOpen = ['additionalProperties', 'allOf', 'anyOf', 'oneOf'].some((name) => name in rest)
  return type === 'object' && !isOpen && Object.keys(recordOf(properties)).length === 0
}

const saysHow =
  /^(?:code|status(?:_?code)?|msg|message|desc(?:ription)?|success|ok|error|err_?(?:msg|code)|(?:request|trace)_?id|time(?:stamp)?)$/i

/** `{ code, msg }`: what comes with it stands elsewhere. */
export const isBareEnvelope = ({ properties }: JsonObject): boolean => {
  const names = Object.keys(recordOf(properties))
  return names.length > 0 && names.every((name) => saysHow.test(name))
}
