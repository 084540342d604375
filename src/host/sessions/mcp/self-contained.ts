import { isRecord, type JsonObject } from '../../../base/record'
import type { Schema } from '../../../openapi/document'
import { type ReferenceContext, referenceContext } from '../../../openapi/references/context'
import { resolveLocalPointer } from '../../../openapi/references/local-reference'

/** Schemas that refer to each other a lot would otherwise unfold without end: one, and all of a server. */
const mostFilledIn = 20_000
const mostFilledInOfAll = 200_000

/**
 * Fills a server's schemas with what they refer to: the page puts them beside others, where "#/$defs/…" leads nowhere.
 * A schema within itself becomes one that allows everything.
 */
export function schemaFiller(): (schema: Schema) => Schema {
  let leftOfAll = mostFilledInOfAll
  return (schema) => {
    let left = mostFilledIn
    const fill = (value: unknown, context: ReferenceContext, within: readonly string[]): unknown => {
      const inside = (key: string | number, member: unknown) =>
        fill(member, referenceContext(context, String(key), member), within)
      if (context === 'literal') return value
      if (Array.isArray(value)) return value.map((item, index) => inside(index, item))
      if (!isRecord(value)) return value
      if (within.length > 1 && (--left < 0 || --leftOfAll < 0)) return {}
      const fillAll = (members: JsonObject) =>
        Object.fromEntries(Object.entries(members).map(([key, member]) => [key, inside(key, member)]))
      // Elsewhere these are names that somebody has given.
      if (context !== 'schema') return fillAll(value)
      const { $ref, $defs, definitions, ...members } = value
      const filled = fillAll(members)
      if (typeof $ref !== 'string') return filled
      if (within.includes($ref)) return {}
      const target = fill(resolveLocalPointer($ref, schema) ?? {}, 'schema', [...within, $ref])
      return Object.keys(filled).length > 0 ? { allOf: [target, filled] } : target
    }
    return fill(schema, 'schema', ['#']) as Schema
  }
}
