import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../../base/record'
import { localKeys } from '../../../openapi/references/local-reference'
import { follow, isReference } from '../../../openapi/references/resolve-reference'
import { publicPart } from '../../../openapi/secrets/document'
import { compositionOptions } from '../composition'
import { measureText, valueMeanings, valuesOf } from '../constraint-text'
import { displayValue } from '../display-value'
import {
  allowsNull,
  hasFields,
  heldSchema,
  innerSchema,
  isList,
  isNull,
  mapValueSchema,
  resolveViewSchema,
  type SchemaField,
  writtenFields,
} from '../schema-fields'
import { schemaTypeLabel } from '../schema-type'
import type { Translate } from '../viewer-messages'
import { shiftMarkdownHeadings, withClosedCode } from './foreign-markdown'
import { codeSpan, escaped } from './markdown-text'
import { sectionIds } from './section-ids'

/** More values than that are told once, under the name of their schema. */
const mostValues = 12
const deepest = 12
/** Aliases of YAML can make a small text hold more fields than anybody can read. */
const mostFields = 3000

/** What a reader can look up under its name. */
export interface SchemaSection {
  id: string
  markdown: string
}

/**
 * Writes schemas as lists of fields. What the document names is named there too, and described once, however many
 * places need it.
 */
export interface SchemaWriter {
  /**
   * What a body holds, in a few words such as "Pet[]", with a list of the fields that these don't tell.
   *
   * @param isInPlace describes even a named schema, so that nobody has to look it up
   */
  contents(schema: unknown, isInPlace: boolean): { type: string; fields: string[] }
  /** One value by its name, with what a caller has to know of it. */
  field(field: SchemaField, about?: { place?: string; description?: unknown }): string[]
  /** To be described, since somebody was referred to it. */
  mention(reference: unknown): void
  /** All that was named, in the order of the names. */
  sections(mostLength?: number): SchemaSection[]
}

export function createSchemaWriter(
  document: unknown,
  translate: Translate,
  link: (text: string, id: string) => string = (text) => text,
): SchemaWriter {
  const lastKey = (reference: string) => localKeys(document, reference)?.at(-1) ?? reference
  /** By their references, with the ids of their sections. */
  const named = new Map<string, string>()
  const ids = new Map<string, string>()
  const newId = sectionIds()
  const separate = new Map<string, boolean>()
  const types = new Map<unknown, string>()
  let fieldsLeft = mostFields

  /** The reference of what is described by itself. A name for a plain text would only send its reader away. */
  function separateReference(schema: unknown): string | undefined {
    if (!isReference(schema) || !/\/(?:schemas|definitions)\/[^/]+$/.test(schema.$ref)) return undefined
    const { $ref } = schema
    if (!separate.has($ref)) {
      const target = resolveViewSchema({ $ref }, document)
      separate.set($ref, target !== undefined && isSeparate(target))
    }
    return separate.get($ref) ? $ref : undefined
  }

  /** Whether a name says it all: that of the schema itself, or of the only one that it is made of beside null. */
  function isNamed(schema: unknown): boolean {
    if (separateReference(schema)) return true
    if (!isRecord(schema) || hasFields(schema)) return false
    const parts = [schema.allOf, schema.oneOf, schema.anyOf].flatMap(listOf).filter((part) => !isNull(part))
    return parts.length === 1 && isNamed(parts[0])
  }

  function isSeparate(schema: JsonObject): boolean {
    const members = listOf(schema.oneOf ?? schema.anyOf)
    const isPlain = (member: unknown) =>
      isRecord(member) && typeof member.type === 'string' && !['array', 'object'].includes(member.type)
    return hasFields(schema) || !members.every(isPlain) || valuesOf(schema).length > mostValues
  }

  function nameOf(reference: string): string {
    const name = lastKey(reference)
    const id = ids.get(name) ?? newId('schema', name)
    ids.set(name, id)
    named.set(reference, id)
    return link(asText(name), id)
  }

  function type(schema: unknown, depth = 0): string {
    if (!isRecord(schema) || depth > deepest) return schema === true ? 'any' : 'unknown'
    const known = types.get(schema) ?? typeAnew(schema, depth)
    types.set(schema, known)
    return known
  }

  function typeAnew(schema: JsonObject, depth: number): string {
    const reference = separateReference(schema)
    if (reference) return nameOf(reference)
    if (isReference(schema)) return type(follow(schema, document), depth + 1)
    if (typeof schema.type === 'string' && valuesOf(schema).length > 0)
      return asText(schemaTypeLabel({ type: schema.type, format: schema.format }))
    if (!hasFields(schema)) {
      const [only, ...others] = listOf(schema.allOf)
      if (only !== undefined && others.length === 0) return type(only, depth + 1)
      const members = [schema.oneOf, schema.anyOf].map(listOf).find(({ length }) => length > 0)
      if (members) {
        const types = members.map((member) => type(member, depth + 1))
        return [...new Set(allowsNull(schema) ? [...types, 'null'] : types)].join(' | ')
      }
    }
    const resolved = resolveViewSchema(schema, document) ?? schema
    if (isRecord(resolved.contentSchema)) return `string (${type(resolved.contentSchema, depth + 1)})`
    const held = isList(resolved) ? resolved.items : mapValueSchema(resolved)
    if (!isRecord(held)) return asText(schemaTypeLabel(resolved, document))
    const inner = type(held, depth + 1)
    const list = inner.includes(' | ') ? `(${inner})[]` : `${inner}[]`
    return `${isList(resolved) ? list : `map\\<${inner}>`}${allowsNull(resolved) ? ' | null' : ''}`
  }

  /** @param around those that hold it; none for what is described here although it has a name */
  function fields(schema: unknown, around: readonly unknown[] = []): string[] {
    if (around.length > 0 && isNamed(schema)) return []
    const resolved = resolveViewSchema(schema, document)
    if (!resolved || around.includes(resolved) || around.length > deepest || fieldsLeft-- <= 0) return []
    const inside = [...around, resolved]
    const held = heldSchema(resolved)
    if (held !== undefined) return fields(held, inside)
    return [
      ...writtenFields(resolved).flatMap((each) => describe(each, inside)),
      ...alternatives(resolved, inside),
    ]
  }

  /** Which one it is may be told by a field. */
  function alternatives(schema: JsonObject, around: readonly unknown[]): string[] {
    const { propertyName } = recordOf(schema.discriminator)
    const condition = (value: string) => `${code(textOf(propertyName))} = ${code(value)}: `
    const options = compositionOptions(schema, document)
    const lines = options.map(({ label, written }) => {
      const inside = fields(written, around)
      const head = propertyName ? condition(label) : inside.length > 0 ? `${asText(label)}: ` : ''
      return {
        isTold: Boolean(propertyName) || inside.length > 0,
        lines: [`- ${head}${type(written)}`, ...indented(inside)],
      }
    })
    if (!lines.some(({ isTold }) => isTold)) return []
    const told = lines.flatMap((option) => option.lines)
    return propertyName || lines.length < 2
      ? told
      : [`- ${translate('Any one of these:')}`, ...indented(told)]
  }

  function describe(
    { name, schema, required }: SchemaField,
    around: readonly unknown[],
    { place, description }: { place?: string; description?: unknown } = {},
  ): string[] {
    if (fieldsLeft <= 0) return []
    if (--fieldsLeft === 0) return ['- …']
    const resolved = resolveViewSchema(schema, document) ?? {}
    // What has a section of its own is described there.
    const own = isNamed(schema) ? recordOf(schema) : resolved
    const head = [
      `${code(name)} ${type(schema)}`,
      place,
      required && `**${translate('required')}**`,
      ...rules(own, name, !isNamed(schema)),
    ]
    return [
      ...withProse(`- ${head.filter(Boolean).join(' · ')}`, textOf(description) || textOf(own.description)),
      ...indented(isNamed(schema) ? [] : meanings(own, name)),
      ...indented(fields(schema, around)),
    ]
  }

  /** What each value stands for, a line for each, where the document says so. */
  function meanings(schema: JsonObject, name: string): string[] {
    const values = valueMeanings(innerSchema(schema, document) ?? schema, document)
    if (values.length === 0) return []
    const open = listOf(recordOf(publicPart({ enum: values.map(({ value }) => value) }, name)).enum)
    return values.flatMap(({ title, description = '' }, at) =>
      withProse(`- ${valueText(open[at])}${title ? ` ${asText(title)}` : ''}`, description),
    )
  }

  /**
   * What a value has to be like, and what it is when nobody gives one.
   *
   * @param isExplained the meanings of the values follow
   */
  function rules(schema: JsonObject, name: string, isExplained: boolean): string[] {
    const inner = innerSchema(schema, document) ?? schema
    const named = isExplained && valueMeanings(inner, document).length > 0 ? [] : valuesOf(inner)
    const hasValues = named.length > 0 || schema.default !== undefined
    const open = hasValues ? recordOf(publicPart({ enum: named, default: schema.default }, name)) : {}
    const values = listOf(open.enum)
    const { pattern, readOnly, writeOnly, deprecated } = schema
    return [
      values.length > 0 &&
        `${translate(values.length > 1 ? 'one of' : 'always')} ${values.map(valueText).join(' | ')}`,
      open.default !== undefined && `${translate('default')} ${valueText(open.default)}`,
      measureText(schema).replaceAll('\n', ', '),
      typeof pattern === 'string' && `pattern ${code(pattern)}`,
      readOnly === true && translate('read-only'),
      writeOnly === true && translate('write-only'),
      deprecated === true && translate('deprecated'),
    ].filter((rule) => typeof rule === 'string' && rule !== '') as string[]
  }

  function section(reference: string, id: string): SchemaSection {
    fieldsLeft = mostFields
    const schema = { $ref: reference }
    const resolved = resolveViewSchema(schema, document) ?? {}
    const list = fields(schema)
    const kind = list.length > 0 ? [] : [type(follow(schema, document))]
    const head = [...kind, ...rules({ ...resolved, description: undefined }, lastKey(reference), true)].join(
      ' · ',
    )
    const blocks = [
      `### ${escaped(lastKey(reference))}`,
      prose(textOf(resolved.description)),
      head,
      [...meanings(resolved, lastKey(reference)), ...list].join('\n'),
    ]
    return { id, markdown: blocks.filter(Boolean).join('\n\n') }
  }

  return {
    contents(schema, isInPlace) {
      fieldsLeft = mostFields
      const open = isInPlace ? resolveViewSchema(schema, document) : schema
      return { type: type(open), fields: isNamed(open) ? [] : fields(open) }
    },
    field(field, about) {
      fieldsLeft = mostFields
      return describe(field, [field], about)
    },
    mention(reference) {
      const separated = separateReference(reference)
      if (separated) nameOf(separated)
    },
    sections(mostLength = Number.POSITIVE_INFINITY) {
      const sections = new Map<string, SchemaSection>()
      let length = 0
      // Describing one may name others.
      for (const [reference, id] of named) {
        if (length > mostLength) break
        const described = section(reference, id)
        length += described.markdown.length
        sections.set(lastKey(reference), described)
      }
      return [...sections].sort(([one], [other]) => one.localeCompare(other)).map(([, section]) => section)
    },
  }
}

/** Most words mean nothing to Markdown, and read better as they are. */
const asText = (text: string): string => text.replace(/[\\`*<[]|(?<!\w)_|_(?!\w)/g, '\\$&')

const code = (text: string): string => (text.includes('`') ? codeSpan(text) : `\`${text}\``)

const valueText = (value: unknown): string =>
  value === '' ? '`""`' : code(displayValue(value).replace(/\s+/g, ' '))

export const indented = (lines: string[]): string[] => lines.map((line) => (line ? `  ${line}` : line))

/** Text of the document's author within a list. */
const prose = (text: string): string => shiftMarkdownHeadings(withClosedCode(text.trim()), 5)

/** A short text stands behind its line, one with an order of its own below it. */
export function withProse(line: string, text: string): string[] {
  if (!text.trim()) return [line]
  const hasBlocks = /\n\s*(?:\n|[-*+#>|]|\d+[.)]|`{3}|~{3})/.test(text.trim())
  return hasBlocks
    ? [line, '', ...indented(prose(text).split('\n'))]
    : [`${line} — ${text.trim().replace(/\s*\n\s*/g, ' ')}`]
}
