/*
 * Boils a schema down to one line of text. The cases are tried in order and the first match wins:
 * boolean schema, reference, object, array, enum, description, and last the bare type.
 */
import { fillBraces } from '../../base/names-in-braces'
import { isRecord } from '../../base/record'
import type { Schema } from '../../openapi/document'
import { inferSchemaType } from './designer-type'
import { propertiesOf } from './sub-schemas'

export type SummaryWords = Record<
  `summary${'Any' | 'None' | 'Reference' | 'Property' | 'Properties' | 'Items'}`,
  string
>

/** One line about a schema, in the words of JSON Schema and of the reader. */
export function schemaSummary(schema: Schema, words: SummaryWords): string {
  if (!isRecord(schema)) return schema ? words.summaryAny : words.summaryNone
  const { $ref, enum: values, description } = schema
  // An empty or non-string `$ref` falls through to the type.
  if (typeof $ref === 'string' && $ref) return fillBraces(words.summaryReference, () => $ref)
  const type = inferSchemaType(schema)
  const detail = (text: string) => `${type} · ${text}`
  if (type === 'object') {
    // Members that are no schemas count too, and zero takes the plural wording.
    const count = propertiesOf(schema).size
    return detail(
      count === 1 ? words.summaryProperty : fillBraces(words.summaryProperties, () => String(count)),
    )
  }
  if (type === 'array') return 'items' in schema ? detail(words.summaryItems) : type
  if (Array.isArray(values) && values.length > 0) return detail(`enum (${values.length})`)
  // A description of blanks only counts as none.
  return typeof description === 'string' && description.trim() ? detail(description.trim()) : type
}
