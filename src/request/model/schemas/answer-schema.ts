import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../../base/record'
import { type OpenApiDocument, ownMember, type Schema } from '../../../openapi/document'
import { kindReader } from '../../../openapi/example-value/kinds'
import { valueAt } from '../../../openapi/json-pointer'
import { localKeys } from '../../../openapi/references/local-reference'
import { addressIn, dynamicNames, homeAround, keysFrom } from '../../../openapi/references/named-places'
import { besideReference, dereference, readerOf } from '../../../openapi/references/resolve-reference'
import { withNumericBounds } from '../../../openapi/schemas/numeric-bounds'
import { mapInnerSchemas } from './map-schemas'

export interface AnswerSchema {
  schema: Schema
  /** What it refers to without anybody here knowing what stands there: this part is not checked. */
  missing: string[]
}

/** A schema, and what its references mean there. */
interface Part {
  value: unknown
  /** The address that holds around it. */
  home: string
  /** What schemas on the way to it have put in the place of its open parts, by the names of these. */
  filled: Filled
}
type Filled = ReadonlyMap<string, Omit<Part, 'filled'>>

/**
 * A schema for checking what a server answers, or what it is sent. What it refers to stands in its "$defs", each once: so
 * schemas that hold themselves are checked all the way down.
 */
export function answerSchema(
  written: unknown,
  document: OpenApiDocument,
  side: 'answer' | 'request' = 'answer',
): AnswerSchema {
  const definitions = new Map<string, Part & { name: string }>()
  const missing = new Set<string>()
  const { markOf } = kindReader(document, readerOf(document))
  const numbers = new Map<unknown, number>()
  const numberOf = (value: unknown): number => {
    if (!numbers.has(value)) numbers.set(value, numbers.size)
    return numbers.get(value)!
  }
  const partAt = (keys: readonly string[]) => ({
    value: valueAt(document, keys),
    home: homeAround(document, keys),
  })

  /** The reference to a part as it stands in the new schema. */
  function redirected({ value, home, filled }: Part): JsonObject {
    const fillings = [...filled].map(([name, part]) => `${name} ${numberOf(part.value)}`).sort()
    const id = JSON.stringify([numberOf(value), home, fillings])
    const known = definitions.get(id) ?? { name: String(definitions.size), value, home, filled }
    definitions.set(id, known)
    return { $ref: `#/$defs/${known.name}` }
  }
  function referred(reference: unknown, isOpen: boolean, { home, filled }: Omit<Part, 'value'>): JsonObject {
    if (typeof reference !== 'string') return {}
    if (isOfJsonSchema(reference)) return { $ref: reference }
    const keys = keysFrom(document, reference, home) ?? localKeys(document, reference)
    const part = keys && partAt(keys)
    if (part?.value === undefined) {
      missing.add(reference)
      return {}
    }
    const name = ownMember(part.value, '$dynamicAnchor')
    const isNamed = isOpen && typeof name === 'string' && reference.endsWith(`#${name}`)
    return redirected({ ...((isNamed && filled.get(name)) || part), filled })
  }
  function visit(value: unknown, around: Omit<Part, 'value'>): unknown {
    if (!isRecord(value)) return value
    const place = placeWithin(value, around)
    const isReference = typeof value.$ref === 'string'
    const said = isReference ? besideReference(value, document) : value
    const { nullable, $ref: _, $dynamicRef, ...members } = rulesOf(said)
    const own = withoutHidden(members, document, side)
    const plain = withNumericBounds(mapInnerSchemas(own, (inner) => visit(inner, place)))
    for (const key of ['anyOf', 'oneOf']) {
      const alternatives = plain[key]
      if (!Array.isArray(alternatives) || alternatives.length < 2) continue
      plain[key] = alternatives.map((each, at) => {
        const alternative = (members[key] as unknown[])[at]
        const told = markOf(alternative, members.discriminator)
        return behindMark(each, { ...marksOf(alternative, document, []), ...recordOf(told?.properties) })
      })
    }
    Object.assign(plain, referred(value.$ref, false, place))
    if ($dynamicRef !== undefined) plain.allOf = [...listOf(plain.allOf), referred($dynamicRef, true, place)]
    return nullable === true ? { anyOf: [plain, { type: 'null' }] } : plain
  }

  /** A schema may have an address of its own, and may fill the open parts of those that it builds on. */
  function placeWithin(
    schema: JsonObject,
    { home: outer, filled }: Omit<Part, 'value'>,
  ): Omit<Part, 'value'> {
    const { $id, $defs } = schema
    const home = typeof $id === 'string' ? (addressIn(outer, $id) ?? outer) : outer
    const named = home === outer ? [] : [...dynamicNames(document, home)]
    // Many documents give no schema an address, and mean the same.
    const own = Object.values(recordOf($defs)).flatMap((value): [string, Omit<Part, 'filled'>][] => {
      const name = ownMember(value, '$dynamicAnchor')
      const isOwn = typeof name === 'string' && ownMember(value, '$id') === undefined
      return isOwn ? [[name, { value, home }]] : []
    })
    if (named.length + own.length === 0) return { home, filled }
    const parts = named.map(([name, keys]) => [name, partAt(keys)] as const)
    return { home, filled: new Map([...parts, ...own, ...filled]) }
  }

  const schema = visit(written, { home: homeAround(document, ['paths']), filled: new Map() })
  const $defs: JsonObject = {}
  // A map hands out what joins it meanwhile, too.
  for (const part of definitions.values()) $defs[part.name] = visit(part.value, part)
  return {
    schema: isRecord(schema) ? { ...schema, $defs } : ((schema ?? true) as Schema),
    missing: [...missing],
  }
}

/** That of JSON Schema itself, which each validator knows. */
const isOfJsonSchema = (reference: string): boolean => reference.startsWith('https://json-schema.org/')

/** These would change what references mean; and in examples, too, an "$id" would be taken for a schema's. */
const noRules = new Set([
  ...['$id', '$schema', '$anchor', '$dynamicAnchor', '$defs', 'definitions', '$comment'],
  ...['default', 'example', 'examples'],
])

const rulesOf = (schema: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(schema).filter(([name]) => !noRules.has(name) && !name.startsWith('x-')))

/**
 * Nobody gets back what a server keeps to itself, though it may be required in a request; and nobody has to send what the
 * server makes up.
 */
function withoutHidden(schema: JsonObject, document: JsonObject, side: 'answer' | 'request'): JsonObject {
  const properties = recordOf(schema.properties)
  const isHidden = (name: unknown, mark: string) =>
    recordOf(dereference(ownMember(properties, textOf(name)), document))[mark] === true
  const kept = Object.entries(properties).map(([name, member]) => [
    name,
    side === 'answer' && isHidden(name, 'writeOnly') ? false : member,
  ])
  const mark = side === 'answer' ? 'writeOnly' : 'readOnly'
  return {
    ...schema,
    ...(isRecord(schema.properties) && { properties: Object.fromEntries(kept) }),
    ...(Array.isArray(schema.required) && {
      required: [...new Set(schema.required)].filter((name) => !isHidden(name, mark)),
    }),
  }
}

/**
 * An alternative that is looked into only where the members that mark it, such as "type", have its values. Of 30 kinds of
 * a node that holds such nodes, each would else be tried at each level, and no check would ever end.
 */
function behindMark(alternative: unknown, properties: JsonObject): unknown {
  if (Object.keys(properties).length === 0) return alternative
  // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
  return { if: { properties }, then: alternative, else: false }
}

/** The members of an object for which a schema allows named values only. */
function marksOf(written: unknown, document: JsonObject, above: readonly unknown[]): JsonObject {
  const schema = dereference(written, document)
  if (!isRecord(schema) || schema.nullable === true || above.includes(written)) return {}
  const inherited = listOf(schema.allOf).map((each) => marksOf(each, document, [...above, written]))
  const own = Object.entries(recordOf(schema.properties)).flatMap(([name, member]) => {
    const { const: only, enum: values, nullable } = recordOf(dereference(member, document))
    const allowed = only === undefined ? values : [only]
    return Array.isArray(allowed) && nullable !== true ? [[name, { enum: allowed }]] : []
  })
  return Object.assign({}, ...inherited, Object.fromEntries(own))
}
