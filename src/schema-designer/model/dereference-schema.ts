/*
 * Inlines local references by walking a schema depth first and rebuilding it on the way. Lists are
 * mapped, plain objects have only their subschemas visited, and an object with a reference gives
 * way to its visited target. The visit count is shared by the whole walk, while depth and the
 * chain of open references belong to one branch.
 */
import { fromMembers, membersOf } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import type { Schema } from '../../openapi/document'
import { resolveLocalPointer } from '../../openapi/references/local-reference'
import { besideReference } from '../../openapi/references/resolve-reference'

const mostVisits = 20_000
const deepest = 128

const mapsOfSchemas = new Set(['properties', 'patternProperties', '$defs', 'definitions', 'dependentSchemas'])
const schemaKeywords = new Set([
  'allOf',
  'anyOf',
  'oneOf',
  'prefixItems',
  'items',
  'contains',
  'not',
  'if',
  'then',
  'else',
  'additionalProperties',
  'unevaluatedProperties',
  'unevaluatedItems',
  'propertyNames',
])

/** A copy with every local reference replaced by what it points at. Fails where that would never end, or be too much. */
export function dereferenceSchema(schema: Schema, root: unknown = schema, maxDepth = 64): Schema {
  // Anything not finite counts as 64; other limits are floored and held between 0 and 128, so 2.9
  // gives 2 and -3 gives 0.
  const limit = Number.isFinite(maxDepth) ? Math.max(0, Math.min(Math.floor(maxDepth), deepest)) : 64
  let visits = 0

  function visit(value: unknown, depth: number, chain: readonly string[]): unknown {
    if (++visits > mostVisits) throw new RangeError('Schema reference node budget exceeded')
    if (depth > limit) throw new RangeError('Schema reference depth exceeded')
    const inner = (child: unknown) => visit(child, depth + 1, chain)
    if (Array.isArray(value)) return value.map(inner)
    if (!isRecord(value)) return value
    if (typeof value.$ref !== 'string') return withSchemas(value, inner)

    const { $ref } = value
    // The chain holds just the references open on this branch: two siblings may both point at A,
    // but a target that leads back to itself throws here before recursing.
    if (chain.includes($ref)) throw new Error(`Recursive reference cannot be generated: ${$ref}`)
    const target = resolveLocalPointer($ref, root)
    if (target === undefined) throw new Error(`Unresolved local reference: ${$ref}`)
    const inlined = visit(target, depth + 1, [...chain, $ref])
    const others = besideReference(value, root)
    return Object.keys(others).length > 0 ? { allOf: [inlined, inner(others)] } : inlined
  }
  return visit(schema, 0, []) as Schema
}

/** The object with `change` made to each schema right in it; examples and the like are no schemas. */
function withSchemas(schema: JsonObject, change: (schema: unknown) => unknown): JsonObject {
  const changed = [...membersOf(schema)].map(([key, value]): [string, unknown] => {
    // Keys in such a map are names, not keywords, so a property called "items" is visited like its
    // neighbours. The map itself costs neither depth nor a visit.
    if (mapsOfSchemas.has(key) && isRecord(value)) {
      return [key, fromMembers([...membersOf(value)].map(([name, child]) => [name, change(child)]))]
    }
    return [key, schemaKeywords.has(key) ? change(value) : value]
  })
  return fromMembers(changed)
}
