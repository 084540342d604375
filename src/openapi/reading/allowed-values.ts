import { type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../document'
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
  if (Array.isArray(listed)) {
    const [names, texts] = [schema['x-enum-varnames'], schema['x-enum-descriptions']]
    return listed.map((value, place) => ({
      value,
      ...said('title', wordOn(names, value, place)),
      ...said('description', wordOn(texts, value, place)),
    }))
  }
  if (type === 'null') return [{ value: null }]
  if (!Object.hasOwn(schema, 'const')) return []
  return [{ value: schema.const, ...said('title', title), ...said('description', description) }]
}

const said = (name: 'title' | 'description', text: unknown) => textOf(text) && { [name]: textOf(text) }

/** Of an "enum", which has no room for words, many documents tell them beside it: in the same order, or by value. */
function wordOn(words: unknown, value: unknown, place: number): unknown {
  if (Array.isArray(words)) return words[place]
  return typeof value === 'object' ? undefined : ownMember(words, String(value))
}
