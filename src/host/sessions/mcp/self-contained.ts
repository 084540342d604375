import { isRecord, type JsonObject } from '../../../base/record'
import type { Schema } from '../../../openapi/document'
import { fragmentKeys, valueAt } from '../../../openapi/json-pointer'
import { type ReferenceContext, referenceContext } from '../../../openapi/references/context'

/** Schemas that refer to each other a lot would otherwise unfold without end. */
const mostNodes = 20_000

/**
 * A schema with its own references filled in: the page puts it beside others, where "#/$defs/…" leads nowhere. A
 * schema within itself becomes one that allows everything.
 */
export function selfContained(schema: Schema): Schema {
  let nodesLeft = mostNodes
  const fill = (value: unknown, context: ReferenceContext, within: readonly string[]): unknown => {
    const inside = (key: string | number, member: unknown) =>
      fill(member, referenceContext(context, String(key), member), within)
    if (context === 'literal') return value
    if (Array.isArray(value)) return value.map((item, index) => inside(index, item))
    if (!isRecord(value)) return value
    if (--nodesLeft < 0) return {}
    const fillAll = (members: JsonObject) =>
      Object.fromEntries(Object.entries(members).map(([key, member]) => [key, inside(key, member)]))
    // Elsewhere these are names that somebody has given.
    if (context !== 'schema') return fillAll(value)
    const { $ref, $defs, definitions, ...members } = value
    const filled = fillAll(members)
    if (typeof $ref !== 'string') return filled
    if (!$ref.startsWith('#') || within.includes($ref)) return {}
    const target = fill(valueAt(schema, fragmentKeys($ref.slice(1))) ?? {}, 'schema', [...within, $ref])
    return Object.keys(filled).length > 0 ? { allOf: [target, filled] } : target
  }
  return fill(schema, 'schema', ['#']) as Schema
}
