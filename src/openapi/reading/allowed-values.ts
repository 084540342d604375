import { type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import type { OpenApiDocument } from '../document'
import { dereference } from '../references/resolve-reference'
import { partsOf } from '../schemas/parts-of'

export interface AllowedValue {
  value: unknown
  /** What the document calls it. */
  title?: string
  description?: string
}

/**
 * The values among which a schema leaves the choice, be it by "enum", by "const", or by alternatives with one value each
 * and a word on it. None where it allows any.
 */
export function allowedValues(schema: unknown, document: OpenApiDocument): AllowedValue[] {
  for (const part of partsOf(schema, document)) {
    const alternatives = [part.oneOf, part.anyOf]
      .map(listOf)
      .map((members) => members.map((member) => ownValues(recordOf(dereference(member, document)))))
    // Where one alternative allows any value, so do all.
    const closed = alternatives.filter((members) => members.every(({ length }) => length > 0))
    const values = [ownValues(part), ...closed.map((members) => members.flat())]
    const found = values.find(({ length }) => length > 0)
    if (found) return found
  }
  return []
}

function ownValues({ enum: listed, type, title, description, ...schema }: JsonObject): AllowedValue[] {
  if (Array.isArray(listed)) return listed.map((value) => ({ value }))
  if (type === 'null') return [{ value: null }]
  if (!Object.hasOwn(schema, 'const')) return []
  return [
    {
      value: schema.const,
      ...(textOf(title) && { title: textOf(title) }),
      ...(textOf(description) && { description: textOf(description) }),
    },
  ]
}
