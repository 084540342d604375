/*
 * Tells which kinds of value a schema describes, from its `type` or, without one, from the other
 * keywords it uses. An empty result means that nothing is known, and `acceptsKind` then lets every
 * kind pass.
 */
import { type JsonObject, listOf } from '../../../base/record'
import { has } from './json-schema'

const kinds = ['object', 'array', 'string', 'number', 'integer', 'boolean', 'null'] as const
export type Kind = (typeof kinds)[number]

const isKind = (name: unknown): name is Kind => kinds.includes(name as Kind)

/** The kinds of value that a schema describes; none when it does not say. */
export function inferSchemaTypes(schema: JsonObject): Kind[] {
  const { type } = schema
  if (Array.isArray(type)) return type.filter(isKind)
  // A `type` that is no known kind gives an empty list; the other keywords are not consulted then.
  if (typeof type === 'string') return isKind(type) ? [type] : []
  const says = (...keywords: string[]) => keywords.some((keyword) => has(schema, keyword))
  const inferred: Kind[] = []
  if (says('properties', 'patternProperties', 'additionalProperties', 'required')) inferred.push('object')
  if (says('items', 'prefixItems')) inferred.push('array')
  // Listed values speak for themselves: `enum: [1, 'a', null]` gives integer, string and null.
  inferred.push(...listOf(schema.enum).map(kindOf))
  if (says('const')) inferred.push(kindOf(schema.const))
  if (says('format', 'pattern', 'minLength', 'maxLength')) inferred.push('string')
  if (says('minimum', 'maximum')) inferred.push('number')
  return [...new Set(inferred)]
}

export function acceptsKind(schema: JsonObject, kind: Kind): boolean {
  const inferred = inferSchemaTypes(schema)
  // A number schema takes integers, but an integer schema does not take the kind `number`.
  return (
    inferred.length === 0 || inferred.includes(kind) || (kind === 'integer' && inferred.includes('number'))
  )
}

function kindOf(value: unknown): Kind {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'number'
  return typeof value as 'object' | 'string' | 'boolean'
}
