import type { JsonObject } from '../../../base/record'
import { has, listOf } from '../schema/json-schema'
import { inferSchemaTypes } from '../schema/kinds'
import type { SchemaProperty } from '../schema/members'
import { sampleFromSchema } from '../schema/sample'

export interface CompletionProposal {
  label: string
  detail?: string
  documentation?: string
  insertText: string
  filterText: string
  sortText: string
  kind: 'property' | 'value' | 'snippet'
  deprecated: boolean
}

const textOrNothing = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined

export const shortened = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit - 3)}...` : text

export function propertyProposal(
  { name, schema, required }: SchemaProperty,
  insertText: string,
  filterText = name,
): CompletionProposal {
  const kinds = inferSchemaTypes(schema).join(' | ')
  const detail = [textOrNothing(schema.title), kinds, textOrNothing(schema.format)]
    .filter(Boolean)
    .join(' · ')
  return {
    label: name,
    detail: textOrNothing(detail),
    documentation: textOrNothing(schema.description),
    insertText,
    filterText,
    // JSON Schema's own machinery is rarely what somebody looks for.
    sortText: `${required ? 0 : /^\$(?!ref$)/.test(name) ? 2 : 1}_${name}`,
    kind: 'property',
    deprecated: schema.deprecated === true,
  }
}

/** How a language writes values, and which of the less useful ones it offers. */
interface ValueNotation {
  write(value: unknown): string
  offersEmptyCollections: boolean
  /** Whether the sample of a schema without given values is worth offering. */
  offersSample(schema: JsonObject): boolean
}

/** A value to offer. The lower the group, the higher it stands in the list. */
interface Offer {
  value: unknown
  group: number
  detail: string
  label?: string
  kind?: 'snippet'
  /** The schema describes this very value, not just its kind. */
  described?: boolean
}

/** Everything that the schemas say the value may be; each text once. */
export function valueProposals(
  schemas: JsonObject[],
  root: JsonObject,
  notation: ValueNotation,
): CompletionProposal[] {
  const proposals = new Map<string, CompletionProposal>()
  for (const schema of schemas) {
    for (const { value, group, detail, label, kind = 'value', described } of offers(schema, root, notation)) {
      const insertText = notation.write(value)
      if (proposals.has(insertText)) continue
      proposals.set(insertText, {
        label: shortened(label ?? insertText.trim(), 60),
        detail,
        documentation: described ? textOrNothing(schema.description) : undefined,
        insertText,
        filterText: insertText,
        // Quotes say nothing about the order.
        sortText: `${group}_${(label ?? insertText).replace(/^"/, '')}`,
        kind,
        deprecated: false,
      })
    }
  }
  return [...proposals.values()]
}

function offers(schema: JsonObject, root: JsonObject, notation: ValueNotation): Offer[] {
  const kinds = inferSchemaTypes(schema)
  const found: Offer[] = []
  const described = true
  if (has(schema, 'const')) found.push({ value: schema.const, group: 0, detail: 'const', described })
  for (const value of listOf(schema.enum)) found.push({ value, group: 0, detail: 'enum', described })
  if (has(schema, 'default')) found.push({ value: schema.default, group: 1, detail: 'default', described })
  for (const value of listOf(schema.examples).slice(0, 5)) {
    found.push({ value, group: 2, detail: 'example', described })
  }
  if (kinds.includes('boolean')) {
    for (const value of [true, false]) found.push({ value, group: 3, detail: 'boolean' })
  }
  if (kinds.includes('null')) found.push({ value: null, group: 4, detail: 'null' })

  const isCollection = kinds.includes('object') || kinds.includes('array')
  if (isCollection || notation.offersSample(schema)) {
    const value = sampleFromSchema(schema, root)
    const isFilled = typeof value === 'object' && value !== null && Object.keys(value).length > 0
    if (isFilled && isCollection) {
      const name = textOrNothing(schema.title) ?? (kinds.includes('array') ? 'Array' : 'Object')
      const label = `${name} (sample)`
      found.push({ value, group: 5, detail: 'sample from schema', label, kind: 'snippet', described })
    } else if (!isCollection && value !== undefined && value !== '') {
      const format = textOrNothing(schema.format)
      const detail = format ? `${format} (example)` : 'sample from schema'
      found.push({ value, group: 5, detail, described })
    }
  }
  if (notation.offersEmptyCollections) {
    if (kinds.includes('object')) {
      found.push({ value: {}, group: 6, detail: 'empty object', label: '{}', kind: 'snippet' })
    }
    if (kinds.includes('array')) {
      found.push({ value: [], group: 6, detail: 'empty array', label: '[]', kind: 'snippet' })
    }
  }
  return found
}

/** What fills an empty document. */
export function documentPreview(
  root: JsonObject,
  schemas: JsonObject[],
  write: (value: unknown) => string,
): CompletionProposal[] {
  const sample = sampleFromSchema(schemas[0] ?? root, root)
  if (sample === undefined) return []
  const title = textOrNothing(root.title)
  const insertText = write(sample)
  return [
    {
      label: title ? `${title} (preview)` : 'Document preview from schema',
      detail: 'Generated from the JSON Schema',
      insertText,
      filterText: insertText,
      sortText: '0',
      kind: 'snippet',
      deprecated: false,
    },
  ]
}
