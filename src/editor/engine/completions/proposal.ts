import { type JsonObject, listOf } from '../../../base/record'
import { has } from '../schema/json-schema'
import { inferSchemaTypes } from '../schema/kinds'
import type { SchemaProperty } from '../schema/members'
import { sampleFromSchema } from '../schema/sample'

export interface CompletionProposal {
  label: string
  detail?: string
  documentation?: string
  insertText: string
  /** Inserted as well, behind the place where the user goes on writing. */
  behindCursor?: string
  /** Typed next, as the user would: a space opens the list of a choice, quotes and brackets come in pairs. */
  thenTypes?: string
  filterText: string
  sortText: string
  kind: 'property' | 'value' | 'snippet'
  deprecated: boolean
}

const textOrNothing = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined

export const shortened = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit - 3)}...` : text

/** What people write most, the most usual first, stands before what merely is allowed. */
const usual =
  `name in $ref type properties items required schema enum format summary operationId tags parameters requestBody
  responses content description title example get post put delete patch info paths components servers security
  schemas securitySchemes minimum maximum minLength maxLength pattern minItems maxItems default`.split(/\s+/)

function rankOf({ name, required }: SchemaProperty): string {
  const place = usual.indexOf(name)
  // JSON Schema's own machinery is rarely what somebody looks for.
  const group = required ? 0 : place !== -1 ? 1 : name.startsWith('$') ? 3 : 2
  return `${group}_${place === -1 ? '' : String(place).padStart(2, '0')}`
}

/** What is written for a new key. */
export type NewKey = Pick<CompletionProposal, 'insertText' | 'behindCursor' | 'thenTypes'>

/** What can be told of a key: title, kinds and format, and its author's words. */
export function aboutKey(schema: JsonObject): Pick<CompletionProposal, 'detail' | 'documentation'> {
  const kinds = inferSchemaTypes(schema).join(' | ')
  const detail = [textOrNothing(schema.title), kinds, textOrNothing(schema.format)]
    .filter(Boolean)
    .join(' · ')
  return { detail: textOrNothing(detail), documentation: textOrNothing(schema.description) }
}

export function propertyProposal(
  property: SchemaProperty,
  written: NewKey,
  filterText = property.name,
): CompletionProposal {
  const { name, schema } = property
  return {
    ...written,
    ...aboutKey(schema),
    label: name,
    filterText,
    sortText: `${rankOf(property)}_${name}`,
    kind: 'property',
    deprecated: schema.deprecated === true,
  }
}

/** What a schema's author says the value is unless somebody chooses another. */
export const statedValue = ({ const: only, default: usually, examples }: JsonObject): unknown =>
  [only, usually, listOf(examples)[0]].find((value) => value !== undefined)

/** What a new key gets at once. Digits typed behind a number would only make it longer: that one shows as ghost text. */
export function firstValue(schema: JsonObject): unknown {
  const value = statedValue(schema)
  return typeof value === 'number' && !has(schema, 'const') ? undefined : value
}

/** Whether the value is one of a few, so that a list of them helps before anything is typed. */
export function isChoice(schema: JsonObject): boolean {
  if (has(schema, 'enum')) return true
  const kinds = inferSchemaTypes(schema)
  return kinds.includes('boolean') && !kinds.includes('object')
}

/** How a language writes values, and which of the less useful ones it offers. */
interface ValueNotation {
  /** Undefined when the value can't stand here. */
  write(value: unknown): string | undefined
  /** What the list calls it, if not by the text that it inserts. */
  name?(value: unknown): string
  offersEmptyCollections: boolean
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
      if (insertText === undefined || proposals.has(insertText)) continue
      proposals.set(insertText, {
        label: shortened(label ?? notation.name?.(value) ?? insertText.trim(), 60),
        detail,
        documentation: described ? textOrNothing(schema.description) : undefined,
        insertText,
        // Nobody begins to type what was made up; who has typed the last quote is done.
        filterText: kind === 'snippet' ? '' : insertText.replace(/["']$/, ''),
        // Within a group in the author's order.
        sortText: `${group}_${String(proposals.size).padStart(4, '0')}`,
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

  const sample = sampleFromSchema(schema, root)
  if (kinds.includes('object') || kinds.includes('array')) {
    if (typeof sample === 'object' && sample !== null && Object.keys(sample).length > 0) {
      const name = textOrNothing(schema.title) ?? (kinds.includes('array') ? 'Array' : 'Object')
      const detail = Array.isArray(sample) ? 'sample from schema' : Object.keys(sample).join(', ')
      found.push({ value: sample, group: 5, detail, label: `${name} (sample)`, kind: 'snippet', described })
    }
  } else if (
    kinds.includes('string') &&
    has(schema, 'format') &&
    !has(schema, 'enum') &&
    !has(schema, 'const')
  ) {
    // A text says by its format what it looks like; others would only be offered the word "string".
    found.push({ value: sample, group: 5, detail: `${schema.format} (example)`, described })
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
