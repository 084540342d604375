import { plainMarkdown } from '../../base/plain-markdown'
import { isRecord, listOf } from '../../base/record'
import type { MediaType, OpenApiDocument, Parameter, Schema } from '../../openapi/document'
import { allowedValues } from '../../openapi/reading/allowed-values'
import { follow } from '../../openapi/references/resolve-reference'
import { valueText } from './value-text'

/** A parameter may describe its value by a media type instead of a schema. */
export function parameterMediaType(
  { content }: Parameter,
  document?: OpenApiDocument,
): MediaType | undefined {
  const first = isRecord(content) ? follow(Object.values(content)[0], document) : undefined
  return isRecord(first) ? first : undefined
}

export function resolveParameterSchema(parameter: Parameter, document?: OpenApiDocument): Schema | undefined {
  const written = parameter.schema ?? parameterMediaType(parameter, document)?.schema
  const schema = follow(written, document)
  return isRecord(schema) || typeof schema === 'boolean' ? schema : undefined
}

/** The types that a value may have, by all that its schema is composed of. */
export function allowedTypes(schema: unknown, document?: OpenApiDocument): ReadonlySet<unknown> {
  const types = new Set<unknown>()
  const read = new Set<unknown>()
  const add = (written: unknown) => {
    const part = follow(written, document)
    if (!isRecord(part) || read.has(part)) return
    read.add(part)
    for (const type of [part.type ?? (isRecord(part.properties) ? 'object' : [])].flat()) types.add(type)
    for (const key of ['allOf', 'oneOf', 'anyOf']) listOf(part[key]).forEach(add)
  }
  add(schema)
  return types
}

/** What a table says of the type: "string | null", "integer (int64)", "oneOf". */
export function parameterTypeLabel(parameter: Parameter, document?: OpenApiDocument): string {
  const schema = resolveParameterSchema(parameter, document)
  if (typeof schema === 'boolean') return schema ? 'any' : 'never'
  if (!schema) return 'unknown'
  const { type, format } = schema
  if (Array.isArray(type)) return type.join(' | ')
  if (type) return format ? `${type} (${format})` : String(type)
  return ['oneOf', 'anyOf', 'allOf'].find((keyword) => schema[keyword]) ?? 'unknown'
}

const mostAllowed = 12

/** In one line what a value may be and what it is for: "string · healthy, ill · Only pets in this state". */
export function parameterHint(parameter: Parameter, document?: OpenApiDocument): string {
  const type = parameterTypeLabel(parameter, document)
  const values = allowedValues(resolveParameterSchema(parameter, document), document ?? {})
  const allowed = values
    .slice(0, mostAllowed)
    .map(({ value }) => valueText(value))
    .join(', ')
  return [
    type === 'unknown' ? '' : type,
    values.length > mostAllowed ? `${allowed}, …` : allowed,
    plainMarkdown(parameter.description?.trim().split('\n', 1)[0] ?? ''),
  ]
    .filter(Boolean)
    .join(' · ')
}
